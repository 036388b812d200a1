import { BILLING_EVENT } from "#protocol/api/billing.ts";
import { LLM_EVENT } from "#protocol/api/llm.ts";
import { onAttention } from "#src/accounts/connectionRecovery.ts";
import { setLocalAgentRuns } from "#src/accounts/contextSwitchGuard.ts";
import { norvane } from "#src/bridge/host.ts";
import { getGateway } from "#src/realtime/gateway.ts";
import { setOpenSession } from "#src/realtime/presence.ts";
import { accounts, onOrganizationChange } from "#src/services/accountsPort.ts";
import { createLogger } from "#src/services/log.ts";
import { guardAgentsAtWork } from "./run/closingGuard.ts";
import { IS_PLAN_OFFERED } from "./deviceModels.ts";
import { followGateway } from "./run/gatewayFollower.ts";
import { followCodeRoots, hydrateShownCodeRoots } from "./sessionCodeRoots.ts";
import { getSessionController } from "./sessionController.ts";
import { onSessionInView, sessionInView } from "./sessionInView.ts";
import { followSessionShares } from "./sessionShares.ts";
import { hearRun } from "./sessionStreams.ts";
import { conversationsWithSubagents } from "./subagents.ts";
import { recoverStaleCurrentSession } from "./run/staleSession.ts";
import { followGatewayOutages } from "./run/suspension.ts";
import { refreshMemberLimitFlag, useBillingStore } from "./useBillingStore.ts";
import { useChatStore } from "./useChatStore.ts";
import { useModelStore } from "./useModelStore.ts";

const log = createLogger("Chat");

/** Makes this room ready. Called once, when the window starts. */
export function start(): void {
  void hearAgentsAtWork();
  followGateway();
  followGatewayOutages();
  followOrganization();
  followCodeRoots();
  followSessionShares();
  getGateway().on(LLM_EVENT.CHANGED, ({ organization_id }) => {
    const { loadedOrganizationId, refreshModelsIfStale } = useModelStore.getState();
    if (organization_id === loadedOrganizationId) void refreshModelsIfStale({ force: true });
  });
  if (IS_PLAN_OFFERED)
    norvane()?.openaiCodex?.onStatusChanged?.(
      () => void useModelStore.getState().refreshModelsIfStale({ force: true }),
    );
  getGateway().on(BILLING_EVENT.MEMBER_LIMIT, ({ organization_id }) => {
    if (organization_id === accounts().organizationId()) void refreshMemberLimitFlag(organization_id);
  });
  guardAgentsAtWork();
  setLocalAgentRuns({ listBusySessionIds, abort: stopRun });
  onAttention(() => {
    void recoverStaleCurrentSession();
    // somebody may have connected or removed one meanwhile, in another window or on another device
    void useModelStore.getState().refreshModelsIfStale();
    void hydrateShownCodeRoots();
  });
  setOpenSession({ id: sessionInView, onChange: onSessionInView });
}

async function hearAgentsAtWork(): Promise<void> {
  const sessionIds = await listBusySessionIds().catch((error) => {
    log.warn("nobody says which agents are at work:", error);
    return [];
  });
  for (const sessionId of sessionIds) void hearRun(sessionId);
}

async function listBusySessionIds(): Promise<string[]> {
  const state = await norvane()?.agentEngine?.getState?.();
  return state?.busySessions?.map(({ sessionId }) => sessionId) ?? [];
}

/** Stops a session's run, with the subagents that it has left at work. */
async function stopRun(sessionId: string): Promise<boolean> {
  const { localHit } = await getSessionController(sessionId).cancelActiveRun();
  if (!conversationsWithSubagents().includes(sessionId)) return localHit;
  return (await norvane()?.agentEngine?.abortRun?.(sessionId, { entirely: true }))?.localHit === true;
}

/** Each organisation comes with its own models. A session of the last one is not open any more. */
function followOrganization(): void {
  const loadModels = () => {
    if (!current) return;
    void useModelStore.getState().loadModels(current);
    void refreshMemberLimitFlag(current);
  };
  let current = accounts().organizationId();
  loadModels();
  onOrganizationChange(() => {
    const next = accounts().organizationId();
    if (next === current) return;
    current = next;
    useChatStore.setState({ currentSessionId: null });
    useBillingStore.getState().setMemberLimitReached(false);
    loadModels();
  });
}
