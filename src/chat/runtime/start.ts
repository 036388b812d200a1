import { onAttention } from "#src/accounts/connectionRecovery.ts";
import { setLocalAgentRuns } from "#src/accounts/contextSwitchGuard.ts";
import { norvane } from "#src/bridge/host.ts";
import { setOpenSession } from "#src/realtime/presence.ts";
import { accounts, onOrganizationChange } from "#src/services/accountsPort.ts";
import { followGateway } from "./gatewayFollower.ts";
import { getStreamingSessionIds, projectionOf } from "./runState.ts";
import { getSessionController } from "./sessionController.ts";
import { recoverStaleCurrentSession } from "./staleSession.ts";
import { followGatewayOutages } from "./suspension.ts";
import { useChatStore } from "./useChatStore.ts";

/** Once a window. */
export function start(): void {
  followGateway();
  followGatewayOutages();
  followOrganization();
  askBeforeClosing();
  setLocalAgentRuns({ listBusySessionIds, abort: stopRun });
  onAttention(() => void recoverStaleCurrentSession());
  setOpenSession({
    id: () => useChatStore.getState().currentSessionId,
    onChange: (listener) =>
      useChatStore.subscribe((state, before) => {
        if (state.currentSessionId !== before.currentSessionId) listener();
      }),
  });
}

/** With the last window Norvane ends, and its agents with it. */
function askBeforeClosing(): void {
  window.addEventListener("beforeunload", (event) => {
    if (getStreamingSessionIds().some((id) => projectionOf(id)?.runtimeBusy)) event.preventDefault();
  });
}

async function listBusySessionIds(): Promise<string[]> {
  const state = await norvane()?.agentEngine?.getState?.();
  return state?.busySessions?.map(({ sessionId }) => sessionId) ?? [];
}

const stopRun = async (sessionId: string) =>
  (await getSessionController(sessionId).cancelActiveRun()).localHit;

/** A chat session belongs to its organisation: in another one it is not open any more. */
function followOrganization(): void {
  let current = accounts().organizationId();
  onOrganizationChange(() => {
    const next = accounts().organizationId();
    if (next === current) return;
    current = next;
    useChatStore.setState({ currentSessionId: null });
  });
}
