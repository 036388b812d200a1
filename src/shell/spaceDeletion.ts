import { runResetActions } from "#src/services/resets.ts";
import { recordRuntimeEvent } from "./trace.ts";
import { listUnsavedResourcesForSpace, saveResource } from "./unsavedResources.ts";

/** Spaces whose unsaved work the person has discarded with them. */
const discarded = new Set<string>();

/** Deletes a space with its unsaved work: nothing of that gets saved meanwhile, and until the space is closed here. */
export async function discardWithSpace(spaceId: string, remove: () => Promise<unknown>): Promise<void> {
  discarded.add(spaceId);
  try {
    await remove();
  } catch (error) {
    discarded.delete(spaceId);
    throw error;
  }
}

/** A space has gone: whatever the window keeps for it goes too, once nothing unsaved is lost with it. Never fails. */
export async function closeSpace(spaceId: string): Promise<void> {
  if (!discarded.has(spaceId)) await Promise.all(listUnsavedResourcesForSpace(spaceId).map(saveResource));
  await runResetActions("spaceGone", spaceId);
  // a project may come back from the trash, with new work in it
  discarded.delete(spaceId);
  recordRuntimeEvent({
    system: "canvas",
    type: "split:removed",
    spaceId,
    detail: { reason: "space-deleted" },
  });
}
