import { onOrganizationSelected } from "./organizationStore.ts";
import { norvane, onHostBack } from "#src/bridge/host.ts";
import { createLogger } from "#src/services/log.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { resetHostTurnPush } from "#src/services/hostTurnPush.ts";

const log = createLogger("CapabilityIdentity");

/** For whom the host's agents act changes with the account and with the organisation. */
export function followCapabilityIdentity(): void {
  let organizationId: string | null = null;

  registerResetAction("capability-identity", "reset", () => {
    organizationId = null;
    return initialise("logout");
  });
  onOrganizationSelected((selectedId) => {
    if (!selectedId || selectedId === organizationId) return;
    organizationId = selectedId;
    void initialise("organization-switch", selectedId);
  });
  onHostBack(({ isNew }) => {
    if (isNew && organizationId) void initialise("host-restart", organizationId);
  });
}

async function initialise(reason: string, organizationId?: string): Promise<void> {
  resetHostTurnPush();
  try {
    await norvane()?.agentEngine?.initCapabilityIdentity?.({
      reason,
      ...(organizationId && { organizationId }),
    });
  } catch (error) {
    log.warn("init IPC failed", reason, error);
  }
}
