import { basename } from "node:path";
import type { FileChange, Kept } from "../../checkpoints/contents.ts";

/** What git calls a file without content: nothing by which it would be known again. */
const EMPTY = "e69de29bb2d1d6434b8b29ae775ad8c2e48c5391";

/** A mark by which a file is known again at another place. */
export const contentOf = (file: Kept | null): string | undefined =>
  file && file.blob !== EMPTY ? file.blob : undefined;

/** Files of one folder that only moved: their former paths, by their new ones. */
export function movesIn(changes: readonly (FileChange & { reason?: string })[]): ReadonlyMap<string, string> {
  const whole = changes.filter(({ reason }) => !reason);
  const gone = Map.groupBy(
    whole.filter(({ after }) => after === null),
    ({ before }) => contentOf(before),
  );
  const moves = new Map<string, string>();
  for (const { path, after } of whole.filter(({ before }) => before === null)) {
    const alike = contentOf(after) ? (gone.get(contentOf(after)) ?? []) : [];
    const known = alike.find((each) => basename(each.path) === basename(path)) ?? alike[0];
    if (!known) continue;
    alike.splice(alike.indexOf(known), 1);
    moves.set(path, known.path);
  }
  return moves;
}
