/*
 * Wraps checkpoint operations so that each first looks up the named folder in `grants` for the
 * page's owner. With a place found, the operation runs on that place's own path; without one, it
 * answers `NOT_ALLOWED` and never starts.
 */
import type { CheckpointOperations, CheckpointResult } from "#protocol/host/checkpoint.ts";
import { NOT_ALLOWED } from "./fileSystem.ts";
import type { Grants, Owner } from "./grants.ts";
import { written } from "./written.ts";

type Operation = (folder: string, ...rest: unknown[]) => Promise<CheckpointResult>;

/** Checkpoints read and overwrite whole folders. Each of their operations names the folder first. */
export function onlyWhereAllowed(
  checkpoints: CheckpointOperations,
  grants: Grants,
  ownerOfPage: () => Promise<Owner>,
): CheckpointOperations {
  const guard =
    (run: Operation): Operation =>
    async (folder, ...rest) => {
      const place = await grants.find(await ownerOfPage(), folder);
      return place ? run(place.path, ...rest) : { success: false, error: NOT_ALLOWED };
    };
  // Only own enumerable properties are wrapped here; methods on a prototype would be lost.
  const guarded = Object.entries(checkpoints).map(([name, run]) => [name, guard(run as Operation)]);
  const allowed = Object.fromEntries(guarded) as CheckpointOperations;
  return {
    ...allowed,
    async restore(folder, commitHash, paths) {
      // Looked up here for `written`, which runs after the restore whatever its result says; the
      // guard inside `allowed.restore` looks it up again for itself.
      const place = await grants.find(await ownerOfPage(), folder);
      const restored = await allowed.restore(folder, commitHash, paths);
      if (place) written(place.path, paths ?? [""]);
      return restored;
    },
  };
}
