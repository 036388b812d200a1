/*
 * Lists the files below a place from ripgrep's output as it streams in, and stops the search early
 * once enough names have come. Names stay raw bytes until the end, as a part may stop in the
 * middle of a letter.
 */
import { nameFromBytes } from "#protocol/diskNames.ts";
import type { FileList } from "#protocol/host/files.ts";
import { REMADE_FOLDERS } from "../checkpoints/repository.ts";
import { HostFailure } from "../core/failure.ts";
import type { Place } from "./grants.ts";
import { runRipgrep } from "./ripgrep.ts";

const MAX_FILES = 200_000;
const LIMIT_MS = 30_000;

/** A person finds all their files, also what git ignores, but neither packages nor git's own. */
export const ALL_FILES = [
  "--hidden",
  "--no-ignore",
  ...[".git", ...REMADE_FOLDERS].flatMap((name) => ["--glob", `!${name}`]),
];

export async function listFiles(place: Place, args: string[], signal: AbortSignal): Promise<FileList> {
  const enough = new AbortController();
  const parts: Buffer[] = [];
  let count = 0;
  const { isCut } = await runRipgrep(place, {
    args: ["--files", "--null", "--path-separator", "/", ...args],
    signal: AbortSignal.any([signal, enough.signal]),
    limitMs: LIMIT_MS,
    read: (output) =>
      output.on("data", (part: Buffer) => {
        if (enough.signal.aborted) return;
        parts.push(part);
        // Counts the zero bytes that end the names, so a name split over two parts counts once.
        for (let at = part.indexOf(0); at >= 0; at = part.indexOf(0, at + 1)) count++;
        if (count >= MAX_FILES) enough.abort();
      }),
  });
  // Asks only the caller's signal: a list that was stopped at MAX_FILES is still an answer.
  if (signal.aborted) throw new HostFailure("ABORTED", "Nobody waits for this any more.");
  const names = Buffer.concat(parts);
  // what was cut off in the middle of a name
  return { files: nameFromBytes(names.subarray(0, Math.max(0, names.lastIndexOf(0)))), isCut };
}
