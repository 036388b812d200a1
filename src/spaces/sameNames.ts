import { normalizeSlashPath } from "#src/services/paths.ts";
import type { SpaceRecord } from "./useSpaceStore.ts";

type Named = Pick<SpaceRecord, "id" | "name" | "working_dir">;

/**
 * What tells a workspace apart from those that are called the same, as folders in two places often are: the last part of
 * its path that no other one has, if there is any. Nothing for a name of its own.
 */
export function folderToTellApart(
  { id, name, working_dir }: Named,
  all: readonly Named[],
): string | undefined {
  const others = all.filter((other) => other.id !== id && other.name === name).map(stepsOf);
  if (others.length === 0) return undefined;
  const own = stepsOf({ working_dir });
  return own.find((step, at) => others.every((steps) => steps[at] !== step)) ?? own[0];
}

/** The folder itself first. */
const stepsOf = ({ working_dir = "" }: Pick<Named, "working_dir">) =>
  normalizeSlashPath(working_dir).split("/").toReversed();
