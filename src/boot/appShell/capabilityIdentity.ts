/*
 * Tells the host's agent engine for which organisation it acts, once at the start and again on
 * each change or reset. The last announced id is kept in the closure, so a repeated notice is not
 * sent twice.
 */
import { norvane } from "#src/bridge/host.ts";
import { accounts, onOrganizationChange } from "#src/services/accountsPort.ts";
import { createLogger } from "#src/services/log.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { resetHostTurnPush } from "#src/spaces/hostTurnPush.ts";

const log = createLogger("CapabilityIdentity");

/** For whom the host's agents act changes with the account and with the organisation. */
export function followCapabilityIdentity(): void {
  let organizationId: string | null = null;

  registerResetAction("capability-identity", "reset", () => {
    // Cleared so that signing in again to the same organisation counts as a change and is
    // announced.
    organizationId = null;
    return initialise("logout");
  });
  const follow = () => {
    const next = accounts().organizationId();
    // Having no organisation is not announced here; that is left to the reset above.
    if (!next || next === organizationId) return;
    organizationId = next;
    void initialise("organization-switch", next);
  };
  onOrganizationChange(follow);
  follow();
}

async function initialise(reason: string, organizationId?: string): Promise<void> {
  // Done before the host is asked, and thus also when the call then fails or no host is there.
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
