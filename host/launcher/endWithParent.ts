// Runs first in every program that the launcher starts: none of them outlives it, however it ended.
process.once("disconnect", () => process.kill(process.pid, "SIGTERM"));
