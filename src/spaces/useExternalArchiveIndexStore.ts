import { create } from "zustand";
import { norvane } from "#src/bridge/host.ts";
import { createLogger } from "#src/services/log.ts";

const log = createLogger("ExternalArchives");

/** Conversations from other programs that lie on this computer; readers load the list again on a change. */
export const useExternalArchiveIndexStore = create<{ version: number; bump(): void }>()((set) => ({
  version: 0,
  bump: () => set(({ version }) => ({ version: version + 1 })),
}));

/** Removes what was imported on this machine for a workspace that is deleted. Never fails. */
export async function clearExternalArchivesForWorkspace(workspace: {
  organizationId: string;
  workspaceId: string;
}): Promise<void> {
  try {
    const answer = await norvane()?.import?.deleteArchivesForWorkspace?.(workspace);
    if (answer?.deleted) useExternalArchiveIndexStore.getState().bump();
  } catch (error) {
    log.warn("what was imported for a deleted workspace stays", error);
  }
}
