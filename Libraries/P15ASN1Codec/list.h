// The doubly linked lists of a card record. Records link to each other by `next` and `previous`.
#pragma once

template <class Record>
void AppendToList(Record*& head, Record* record) {
    Record* last = head;
    while (last && last->next)
        last = last->next;
    record->previous = last;
    record->next = nullptr;
    (last ? last->next : head) = record;
}

template <class Record>
void TakeFromList(Record*& head, Record* record) {
    (record->previous ? record->previous->next : head) = record->next;
    if (record->next)
        record->next->previous = record->previous;
    record->next = record->previous = nullptr;
}
