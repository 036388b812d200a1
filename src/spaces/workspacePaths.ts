/*
 * Passes a space's folder from the store to the host, if there is one; a failure is only logged,
 * so callers carry on.
 */
import { norvane } from "#src/bridge/host.ts";
import { createLogger } from "#src/services/log.ts";
import { useSpaceStore } from "./useSpaceStore.ts";

const log = createLogger("Space");

/** Tells the host in which folder a space works. */
export async function notifyWorkspacePathsForSpace(spaceId: string): Promise<void> {
  // Read at call time, so the store must already hold the new folder.
  const space = useSpaceStore.getState().spaces.find(({ id }) => id === spaceId);
  if (!space) return;
  try {
    await norvane()?.workspace?.notifyPathsChanged?.({ spaceId, workingDir: space.working_dir ?? null });
  } catch (error) {
    log.warn("notifyPathsChanged failed:", error);
  }
}
