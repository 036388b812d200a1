import type { ConfirmedAutomation, HostTurnState } from "#protocol/host/agentEngine.ts";
import { norvane } from "./host.ts";

/** Tells the agent engine what the next turn works with. False when it did not take it. */
export async function upsertHostTurnState(state: HostTurnState): Promise<boolean> {
  try {
    return (await norvane()?.agentEngine?.upsertHostTurnState?.(state))?.success === true;
  } catch {
    return false;
  }
}

/** `applied` says whether a running turn already follows the new mode. */
export async function notifyApprovalModeChanged(change: {
  sessionId: string;
  approvalMode: string;
}): Promise<{ success: boolean; applied?: boolean }> {
  const operation = norvane()?.agentEngine?.notifyApprovalModeChanged;
  if (!operation) return { success: false };
  try {
    const reply = await operation(change);
    return { success: reply.success === true, applied: reply.applied };
  } catch {
    return { success: false };
  }
}

/** Settles when agents at work go by what has changed. */
export async function invalidateAgentConfigCache(): Promise<void> {
  await norvane()
    ?.agentEngine?.invalidateAgentConfigCache?.()
    .catch(() => undefined);
}

/** Whether an automation follows these words on this computer without asking at each step. */
export async function isAutomationConfirmed(automation: ConfirmedAutomation): Promise<boolean> {
  return (
    (
      await norvane()
        ?.agentEngine?.isAutomationConfirmed?.(automation)
        .catch(() => undefined)
    )?.isConfirmed === true
  );
}

/**
 * Confirms an automation whose words the person has read and wants on this computer. False when the host did not take
 * it.
 */
export async function confirmAutomation(automation: ConfirmedAutomation): Promise<boolean> {
  return (
    (
      await norvane()
        ?.agentEngine?.confirmAutomation?.(automation)
        .catch(() => undefined)
    )?.success === true
  );
}
