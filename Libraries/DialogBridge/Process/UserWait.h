// Tells who has called this library that it waits for the user, which may take long.
#pragma once

namespace VC {

// Replaces the one before, which isn't called any more when this returns; null for none. It is
// called in the thread that waits, and must neither throw nor come back here.
void SetUserWaitListener(void (*listener)());

// To be called before each wait for the user.
void AnnounceUserWait();

} // namespace VC
