import { join } from "node:path";
import type { LeftReason, RewindFile } from "#protocol/agent/timeline.ts";
import { planTakeBack, standingSteps } from "#protocol/takeBack.ts";
import { isSameFile, type Kept } from "../../checkpoints/contents.ts";
import type { FileStep, StepChange } from "./steps.ts";

/** What going back does to one file. */
export interface PlannedFile {
  folder: string;
  /** Relative to the folder, with "/". */
  path: string;
  /** As it is. */
  now: Kept | null;
  to: Kept | null;
  /** It stays as it is. */
  reason?: LeftReason;
  /** Nobody knows whether the agent or the person has changed it. */
  mayBeOwn?: true;
}

export interface FilesNow {
  /** By whole path. */
  now(file: string): Kept | null;
  isKept(folder: string, blob: string): boolean;
  /** Whether the folder still counts. */
  isOpen(folder: string): boolean;
  /** An editor has words of it that aren't saved. */
  isUnsaved(file: string): boolean;
  /** The person wants it to stay. */
  isLeftOut(file: string): boolean;
}

/**
 * What becomes of the files that these steps changed, given in their order: each goes back to before the first of them
 * when it is exactly as one of them left it. What is already so isn't named.
 */
export function planRewind(steps: readonly FileStep[], files: FilesNow): PlannedFile[] {
  return [...Map.groupBy(steps, ({ folder }) => folder)].flatMap(([folder, own]) => {
    const changes = own.flatMap((step) => step.changes);
    const planned = [...Map.groupBy(changes, ({ path }) => path)].flatMap(([path, each]) =>
      planFile(folder, path, each, files),
    );
    // nobody knows which files: so the folder is named
    const isUnknown = own.some((step) => step.isUnknown);
    const unknown: PlannedFile = { folder, path: "", now: null, to: null, reason: "not_kept" };
    return isUnknown ? [...planned, unknown] : planned;
  });
}

function planFile(
  folder: string,
  path: string,
  changes: readonly StepChange[],
  files: FilesNow,
): PlannedFile[] {
  const file = join(folder, path);
  const now = files.now(file);
  const to = changes[0]!.before;
  const stays = (reason: LeftReason): PlannedFile[] => [{ folder, path, now, to, reason }];
  const fixed = changes.find(({ reason }) => reason)?.reason;
  if (!files.isOpen(folder)) return stays("not_allowed");
  if (fixed) return stays(fixed);
  if (files.isUnsaved(file)) return stays("changed_since");
  if (isSameFile(now, to)) return [];
  const standing = standingSteps(changes, now, isSameFile);
  const planned = planTakeBack(standing, now, isSameFile);
  if ("reason" in planned) return stays(planned.reason);
  if (to && !files.isKept(folder, to.blob)) return stays("not_kept");
  if (files.isLeftOut(file)) return stays("left_out");
  return [{ folder, path, now, to, ...(standing.some(({ mayBeOwn }) => mayBeOwn) && { mayBeOwn: true }) }];
}

/** As the dialog names it. */
export const describePlanned = ({ folder, path, now, to, reason, mayBeOwn }: PlannedFile): RewindFile => ({
  folder,
  path: join(folder, path),
  change: to === null ? "removed" : now === null ? "created" : "restored",
  ...(reason && { reason }),
  ...(mayBeOwn && { mayBeOwn }),
});
