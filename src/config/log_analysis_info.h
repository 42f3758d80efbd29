#pragma once

// Finds the directory with the data of the installation and makes it known (see config/installation.h): in the
// working directory, which is the program's own, then where the file LogAnalysisInfoDirLoc points, then at the usual
// places of a system installation. Does nothing when the directory is known, for example from "-laid".
void LocateLogAnalysisInfo();
