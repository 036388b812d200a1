import { join } from "node:path";
import type { AgentEngineOperations, HostTurnState } from "#protocol/host/agentEngine.ts";
import type { DevicePermissions } from "#protocol/host/desktop.ts";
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

  const operations: AgentEngineOperations = {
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
