/*
 * Holds the explicit instantiation that the header's extern template relies on.
 */
#include "SmartCardUtility/SRC/CardUnit/SCUKestrelVx.h"

template class SCU::SCUKestrelVx<SCU::SCUKestrelV2Internal>;
