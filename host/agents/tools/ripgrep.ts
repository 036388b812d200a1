import { createInterface } from "node:readline";
import { errorCode, messageOf } from "../../core/failure.ts";
import type { Place } from "../../files/grants.ts";
import { runRipgrep } from "../../files/ripgrep.ts";
import { PASSED_OVER } from "../../core/guarded.ts";
import { SEARCH_LIMIT_MS } from "./constants.ts";
import { ToolFailure } from "./failure.ts";

/**
 * Searches a folder and tells `onLine` each line of the answer. It passes over keys and passwords, which are
 * read only by their name. Answers whether it was cut short.
 */
export async function search(
  place: Place,
  args: string[],
  onLine: (line: string) => void,
  signal: AbortSignal,
): Promise<{ isCut: boolean }> {
  const globs = PASSED_OVER.flatMap((name) => ["--iglob", `!${name}`]);
  return runRipgrep(place, {
    args: ["--hidden", "--no-require-git", ...globs, ...args],
    signal,
    limitMs: SEARCH_LIMIT_MS,
    read: (output) => createInterface({ input: output }).on("line", onLine),
  }).catch((error) => {
    if (errorCode(error) !== "INVALID_SEARCH") throw error;
    throw new ToolFailure("invalid_param_format", messageOf(error));
  });
}
