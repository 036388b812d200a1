import { norvane } from "#src/bridge/host.ts";
import { createHostState } from "./hostState.ts";

interface ActiveSpace {
  spaceId: string | null;
  organizationId: string | null;
  workingDir?: string | null;
}

/** The space and organisation in which the user works: the host's agents and folders follow. */
export const hostSpace = createHostState<ActiveSpace>("the active space", async (active) => {
  const { spaceId, organizationId, workingDir = null } = active;
  const host = norvane();
  await host?.space?.setActive?.(spaceId, organizationId, workingDir);
  if (spaceId) await host?.workspace?.notifyPathsChanged?.({ spaceId, workingDir });
});
