import { join } from "node:path";
import type { HostTurnState } from "#protocol/host/agentEngine.ts";
import type { DevicePermissions } from "#protocol/host/desktop.ts";
import type { HostOperations } from "#protocol/host/operations.ts";
import { attempt } from "../core/failure.ts";
import { removeFolder } from "../core/files.ts";
import { safeName } from "../files/safeName.ts";

/** What the next turn will need to know. */
interface EngineContext {
  identity: { reason: string; organizationId?: string } | null;
  turn: HostTurnState;
  approvalModes: Map<string, string>;
  /** Unknown until a page tells them: every tool asks for confirmation then. */
  devicePermissions: DevicePermissions | null;
}

/**
 * What the pages tell the agent engine. No engine runs in this host yet: what it will need for its next turn is
 * kept, and whatever would take a running one is answered as not done.
 */
export function createAgentEngine(folder: string) {
  const context: EngineContext = {
    identity: null,
    turn: {},
    approvalModes: new Map(),
    devicePermissions: null,
  };

  const refused = { success: false as const, error: "No agent can run on this computer yet." };
  const unknown = { ...refused, status: "not_found" as const };
  const operations: HostOperations["agentEngine"] = {
    startRun: async () => refused,
    watchSession: async () => refused,
    unwatchSession: async () => refused,
    getState: async (request) =>
      request?.sessionId ? { sessionId: "", busy: false } : { busy: false, busySessions: [] },
    abortRun: async () => ({
      localHit: false,
      remoteRequested: false,
      remoteAccepted: false,
      remotePublished: false,
    }),
    promoteRun: async () => ({
      promoted: false,
      error: refused.error,
      abortedActive: false,
      queuedRunIds: [],
    }),
    cancelQueuedRun: async () => ({ cancelled: false, error: refused.error, queuedRunIds: [] }),
    resolveApproval: async () => unknown,
    answerInteraction: async () => unknown,
    cancelInteraction: async () => unknown,
    setSessionModelParamOverrides: async () => refused,
    setSessionContext: async () => refused,
    readTranscript: async () => ({ exists: false, messages: [] }),
    retryTool: async () => refused,
    async initCapabilityIdentity(identity) {
      Object.assign(context, { identity, turn: {} });
      return { success: true };
    },
    async upsertHostTurnState(state) {
      Object.assign(context.turn, state);
      return { success: true };
    },
    async notifyApprovalModeChanged({ sessionId, approvalMode }) {
      context.approvalModes.set(sessionId, approvalMode);
      return { success: true, applied: false };
    },
    executeModeSwitch: async () => ({ success: false }),
    notifyModeSwitched: async () => ({ success: false }),
    // nothing is cached without an engine
    invalidateAgentConfigCache: async () => ({ success: true }),

    resetAccountSync: ({ userId, organizationId }) =>
      attempt(async () => ({
        clearedFiles: await removeFolder(join(folder, safeName(userId), safeName(organizationId))),
      })),
  };

  return {
    operations,
    async setDevicePermissions(permissions: DevicePermissions | null) {
      context.devicePermissions = permissions;
      return { success: true };
    },
  };
}
