import { create } from "zustand";
import { changeOnly } from "#src/services/changeOnly.ts";
import { registerResetAction } from "#src/services/resets.ts";

/**
 * idle: nothing was ever connected. recovering: the network is back, the connection not yet. disconnected: lost,
 * with no attempt planned; reconnecting: with one.
 */
export type ConnectionPhase =
  | "idle"
  | "connecting"
  | "connected"
  | "recovering"
  | "disconnected"
  | "reconnecting"
  | "auth-failed";

interface ConnectionValues {
  phase: ConnectionPhase;
  networkOnline: boolean;
  /** The number of the attempt that comes next; 0 while connected. */
  reconnectAttempt: number;
  reconnectDelayMs: number;
  /** Whether the workbench is moving away from an organisation that it can no longer reach. */
  organizationAccessRecoveryInFlight: boolean;
  organizationAccessBlocked: boolean;
  organizationAccessBlockedId: string | null;
  organizationAccessBlockedName: string | null;
  /** Chat sessions whose stream waits for the connection. */
  suspendedSessionIds: readonly string[];
  /** Messages that the last synchronisation after a reconnect brought. */
  lastSyncCount: number;
}

interface ConnectionState extends ConnectionValues {
  setConnecting(): void;
  setConnected(): void;
  setDisconnected(): void;
  setReconnecting(attempt: number, delayMs: number): void;
  setAuthFailed(): void;
  setNetworkOnline(online: boolean): void;
  setOrganizationAccessRecoveryInFlight(inFlight: boolean): void;
  setOrganizationAccessBlocked(organizationId: string, name: string): void;
  clearOrganizationAccessState(): void;
  setSessionsSuspended(sessionIds: readonly string[], suspended: boolean): void;
  setLastSyncCount(count: number): void;
}

const ORGANIZATION_REACHABLE = {
  organizationAccessRecoveryInFlight: false,
  organizationAccessBlocked: false,
  organizationAccessBlockedId: null,
  organizationAccessBlockedName: null,
};

const INITIAL: ConnectionValues = {
  phase: "idle",
  networkOnline: globalThis.navigator?.onLine !== false,
  reconnectAttempt: 0,
  reconnectDelayMs: 0,
  ...ORGANIZATION_REACHABLE,
  suspendedSessionIds: [],
  lastSyncCount: 0,
};

/** What the window knows about its connections, written by whoever learns of it. */
export const useConnectionStateStore = create<ConnectionState>()((set) => {
  const change = (patch: Partial<ConnectionValues>) => set((state) => changeOnly(state, patch));
  return {
    ...INITIAL,
    setConnecting: () => set((state) => (state.phase === "idle" ? { phase: "connecting" } : state)),
    setConnected: () => change({ phase: "connected", reconnectAttempt: 0, reconnectDelayMs: 0 }),
    setDisconnected: () => change({ phase: "disconnected" }),
    setReconnecting: (reconnectAttempt, reconnectDelayMs) =>
      change({ phase: "reconnecting", reconnectAttempt, reconnectDelayMs }),
    setAuthFailed: () => change({ phase: "auth-failed" }),
    setNetworkOnline: (networkOnline) =>
      set((state) => {
        const isBack = networkOnline && !state.networkOnline && state.phase !== "connected";
        return changeOnly(state, { networkOnline, ...(isBack && { phase: "recovering" as const }) });
      }),
    setOrganizationAccessRecoveryInFlight: (organizationAccessRecoveryInFlight) =>
      change({ organizationAccessRecoveryInFlight }),
    setOrganizationAccessBlocked: (organizationAccessBlockedId, organizationAccessBlockedName) =>
      change({
        organizationAccessBlocked: true,
        organizationAccessBlockedId,
        organizationAccessBlockedName,
      }),
    clearOrganizationAccessState: () => change(ORGANIZATION_REACHABLE),
    setSessionsSuspended: (sessionIds, suspended) =>
      set((state) => {
        const known = state.suspendedSessionIds;
        const next = suspended
          ? [...new Set([...known, ...sessionIds])]
          : known.filter((id) => !sessionIds.includes(id));
        return next.length === known.length ? state : { suspendedSessionIds: next };
      }),
    setLastSyncCount: (lastSyncCount) => change({ lastSyncCount }),
  };
});

registerResetAction("connection-state", "reset", () => {
  const { networkOnline } = useConnectionStateStore.getState();
  useConnectionStateStore.setState({ ...INITIAL, networkOnline });
});
