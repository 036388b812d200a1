/*
 * Keeps one organisation id in a closure that three events share: a reset forgets it, a selection
 * replaces it, and a new host is told it again. Each of them ends in the same call to the host,
 * whose failure is only logged.
 */
import { norvane, onHostBack } from "#src/bridge/host.ts";
import { repeatHostTurnState, resetHostTurnPush } from "#src/services/hostTurnPush.ts";
import { createLogger } from "#src/services/log.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { onOrganizationSelected } from "./organizationStore.ts";

const log = createLogger("CapabilityIdentity");

/** Tells the host for whom its agents act, which changes with the account and with the organisation. */
export function followCapabilityIdentity(): void {
  let organizationId: string | null = null;

  registerResetAction("capability-identity", "reset", () => {
    // Forgotten, so that choosing the same organisation after the next sign-in is not taken for a
    // repetition.
    organizationId = null;
    resetHostTurnPush();
    return initialise("logout");
  });
  onOrganizationSelected((selectedId) => {
    if (!selectedId || selectedId === organizationId) return;
    organizationId = selectedId;
    resetHostTurnPush();
    void initialise("organization-switch", selectedId);
  });
  onHostBack(async ({ isNew }) => {
    if (!isNew || !organizationId) return;
    // The identity goes first, then the turn state. As a failure is caught inside, the second step
    // still follows.
    await initialise("host-restart", organizationId);
    repeatHostTurnState();
  });
}

async function initialise(reason: string, organizationId?: string): Promise<void> {
  try {
    await norvane()?.agentEngine?.initCapabilityIdentity?.({
      reason,
      ...(organizationId && { organizationId }),
    });
  } catch (error) {
    log.warn("init IPC failed", reason, error);
  }
}
