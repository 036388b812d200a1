/*
 * Gives the few lines around a match, from a cache that the caller owns and empties. Files are
 * read through the host and kept whole, so further matches in one need no new reading; a failure
 * is kept, too.
 */
import { norvane } from "#src/bridge/host.ts";

export interface ContextLine {
  lineNumber: number;
  text: string;
  isMatch: boolean;
}

/** The lines of each file, or that it can't be read. */
export type ContextCache = Map<string, readonly string[] | "unavailable">;

const RADIUS = 4;
const MOST_BYTES = 2_000_000;

/** The lines around a match; nothing where they can't be had. */
export async function loadMatchContext(
  file: string,
  line: number,
  cache: ContextCache,
  radius = RADIUS,
): Promise<ContextLine[] | undefined> {
  // Written as a negation so that NaN is refused as well.
  if (!file || !(line >= 1)) return undefined;
  const lines = cache.get(file) ?? (await readLines(file));
  cache.set(file, lines);
  if (lines === "unavailable" || line > lines.length) return undefined;
  const first = Math.max(1, line - radius);
  return lines.slice(first - 1, line + radius).map((text, index) => {
    const lineNumber = first + index;
    return { lineNumber, text, isMatch: lineNumber === line };
  });
}

async function readLines(file: string): Promise<readonly string[] | "unavailable"> {
  try {
    const answer = await norvane()?.fileSystem?.readFilePreview?.(file, { maxBytes: MOST_BYTES });
    return answer?.success && answer.content !== undefined ? answer.content.split(/\r?\n/) : "unavailable";
  } catch {
    return "unavailable";
  }
}
