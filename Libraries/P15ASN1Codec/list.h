// The doubly linked lists of a card record. Records link to each other by `next` and `previous`;
// the first one's `previous` is the last, so that long lists grow quickly.
#pragma once

template <class Record>
void AppendToList(Record*& head, Record* record) {
    record->next = nullptr;
    record->previous = head ? head->previous : record;
    (head ? head->previous->next : head) = record;
    head->previous = record;
}

template <class Record>
void TakeFromList(Record*& head, Record* record) {
    (record == head ? head : record->previous->next) = record->next;
    if (Record* const next = record->next ? record->next : head)
        next->previous = record->previous;
    record->next = record->previous = nullptr;
}
