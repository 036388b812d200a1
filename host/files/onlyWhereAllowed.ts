import type { CheckpointOperations, CheckpointResult } from "#protocol/host/checkpoint.ts";
import { NOT_ALLOWED } from "./fileSystem.ts";
import type { Grants, Owner } from "./grants.ts";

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
  const guarded = Object.entries(checkpoints).map(([name, run]) => [name, guard(run as Operation)]);
  return Object.fromEntries(guarded) as CheckpointOperations;
}
