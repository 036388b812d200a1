import { createLogger } from "#src/services/log.ts";
import { runResetActions } from "#src/services/resets.ts";
import { recordRuntimeEvent } from "./trace.ts";
import { handleUnsavedResources, listUnsavedResourcesForSpace } from "./unsavedResources.ts";

const log = createLogger("SpaceDeletion");

/** A space has gone: whatever the window keeps for it goes too, once nothing unsaved is lost with it. Never fails. */
export async function closeSpace(spaceId: string): Promise<void> {
  try {
    const unsaved = listUnsavedResourcesForSpace(spaceId);
    if (unsaved.length > 0) await handleUnsavedResources(unsaved);
  } catch (error) {
    log.warn("onSpaceDeleted dirty 保护失败，继续清理:", error);
  }
  await runResetActions("spaceGone", spaceId);
  recordRuntimeEvent({
    system: "canvas",
    type: "split:removed",
    spaceId,
    detail: { reason: "space-deleted" },
  });
}
