#pragma once

// What a process does that makes pages for the server: its standard input is the channel to the server. Returns when
// the server has closed that.
void RunPageWorker();
