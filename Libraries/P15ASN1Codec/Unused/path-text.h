// Paths and identifiers of a card as hexadecimal texts, put together and compared.
//
// Results are 0 or a negative number of errors.h.
#pragma once

#include "P15ASN1Codec/pkcs15.h"

extern "C" {

// A leading "I" or "i" makes it a file identifier.
int cc_format_path(const char* text, P15Path* path);
int cc_append_file_id(P15Path* path, unsigned fileId);
int cc_concatenate_path(P15Path* out, const P15Path* first, const P15Path* second);
int cc_append_path(P15Path* path, const P15Path* second);
int cc_path_print(char* out, std::size_t size, const P15Path* path);
// A text that the next call in the same thread overwrites.
const char* cc_print_path(const P15Path* path);
// 1 when the octets are the same.
int cc_compare_path(const P15Path* a, const P15Path* b);
int cc_compare_path_prefix(const P15Path* prefix, const P15Path* path);

int cc_pkcs15_compare_id(const P15Id* a, const P15Id* b);
// The length is set only on success; in the second also on errors.
int cc_pkcs15_format_id(const char* text, P15Id* id);
int cc_pkcs15_hex_string_to_id(const char* text, P15Id* id);
// A text that the next call in the same thread overwrites.
const char* cc_pkcs15_print_id(const P15Id* id);
}
