/*
 * Names a curve by its numeric object identifier, with spaces for dots, or by an empty string if
 * it has none.
 */
#include "openssl_support.h"

#include <openssl/objects.h>

#include <algorithm>

std::string crypto::CurveOid(const EC_GROUP* curve) {
    const int nid = EC_GROUP_get_curve_name(curve);
    char text[80] = "";
    if (nid != NID_undef)
        OBJ_obj2txt(text, sizeof text, OBJ_nid2obj(nid), 1);
    std::string oid = text;
    std::replace(oid.begin(), oid.end(), '.', ' ');
    return oid;
}
