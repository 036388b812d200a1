// Runs first in every program that the launcher starts: none of them outlives it, however it ended.
import { enableCompileCache } from "node:module";
import { COMPILE_CACHE } from "#machine/compileCache.ts";

process.once("disconnect", () => process.kill(process.pid, "SIGTERM"));

// from the second start on they answer sooner
enableCompileCache(COMPILE_CACHE);
