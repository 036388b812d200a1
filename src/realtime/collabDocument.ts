import { useEffect, useEffectEvent, useMemo, useState, useSyncExternalStore } from "react";
import type { Doc } from "yjs";
import type { ForceCloseMessage } from "#protocol/collab.ts";
import { colorFromSeed } from "#src/ui/avatar.tsx";
import { followDisconnectLimit } from "./collab/disconnectLimit.ts";
import type { CollabPeer } from "./collab/presence.ts";
import type { CollabProvider } from "./collab/provider.ts";
import type { CollabProviderOptions } from "./collab/state.ts";
import { CollabConnectionStatus, CollabStatus, isOnline } from "./collab/status.ts";
import { type CollabSyncReason, resolveCollabSyncMode } from "./collab/syncMode.ts";
import { CollabView } from "./collab/view.ts";

/**
 * What editors of collaborative documents use. It brings the document library with it: only screens that load
 * late may import this.
 */

export { type CopyContent, holdsUnsentEdits } from "./collab/cache.ts";
export { followDisconnectLimit } from "./collab/disconnectLimit.ts";
export { type CollabLease, acquireSharedCollabProvider } from "./collab/registry.ts";
export { type CollabSyncInput, type CollabSyncMode, resolveCollabSyncMode } from "./collab/syncMode.ts";

export interface SharedCollab {
  provider: CollabProvider | null;
  status: CollabStatus;
  connectionStatus: CollabConnectionStatus;
  isOnline: boolean;
  /** Another one after a reload. */
  ydoc: Doc | null;
  /** Another one when the connection was built anew: what hangs on it, such as the carets of others, starts over. */
  providerGeneration: number;
  readOnly: boolean;
  canEdit: boolean;
  storeFailed: boolean;
  peers: readonly CollabPeer[];
  syncMode: "collab" | "legacy";
  syncModeReason: CollabSyncReason | null;
  forceCloseMessage: ForceCloseMessage | undefined;
  /** For "saving…" and "saved", and for what the user is told when the document was closed. */
  hasUnsyncedEdits: boolean;
  /** Live collaboration has been away for too long, though the backend answers. */
  disconnectTimedOut: boolean;
  longOfflineDetected: boolean;
  acknowledgeLongOffline(): void;
  setAwareness(field: string, value: unknown): void;
  /** For the user who doesn't want to wait for the next attempt. */
  manualReconnect(): void;
  /** For the button over a document that the server closed. */
  reload(): void;
}

/** Opens a document together with everybody else who has it open. Without options it waits for them. */
export function useSharedCollab(options: CollabProviderOptions | null | undefined): SharedCollab {
  const { provider, state } = useView(options);
  const { status, connectionStatus, forceCloseMessage, readOnly, ydoc } = state ?? NOT_OPEN;
  const disconnectTimedOut = useDisconnectLimit(provider);
  const sync = resolveCollabSyncMode({
    providerConfigured: Boolean(options),
    status,
    forceCloseCode: forceCloseMessage?.code,
    disconnectTimedOut,
    watchdogTriggerCount: state?.watchdogTriggerCount,
  });

  return {
    provider,
    status,
    connectionStatus,
    isOnline: isOnline(status),
    ydoc,
    providerGeneration: state?.providerGeneration ?? 0,
    readOnly,
    canEdit: provider !== null && !readOnly && status !== CollabStatus.FORCE_CLOSED,
    storeFailed: state?.storeFailed ?? false,
    peers: state?.peers ?? NOBODY,
    syncMode: sync.mode,
    syncModeReason: sync.mode === "legacy" ? sync.reason : null,
    forceCloseMessage,
    hasUnsyncedEdits: state?.hasUnsyncedEdits ?? false,
    disconnectTimedOut,
    longOfflineDetected: state?.longOfflineDetected ?? false,
    ...useActions(provider),
  };
}

/** Who else is there, up to the last movement. `peers` of the hook above changes far less often. */
export function useAwarenessPeers(provider: CollabProvider | null): readonly CollabPeer[] {
  return useSyncExternalStore(provider?.subscribeAwareness ?? neverChanges, provider?.getPeers ?? nobody);
}

/** The colour in which others see this person's marks: that of their avatar. */
export const collabUserColor = (userId: string): string => colorFromSeed(userId);

function useView(options: CollabProviderOptions | null | undefined) {
  const key = options ? JSON.stringify([options.serverUrl, options.documentName, options.user.id]) : null;
  const [view] = useState(() => new CollabView());
  const show = useEffectEvent((key: string) => view.show(key, options!));
  useEffect(() => (key ? show(key) : undefined), [key]);
  useEffect(() => {
    if (options) view.update(options);
  }, [view, options]);

  const state = useSyncExternalStore(view.subscribe, () => view.stateOf(key));
  return { state, provider: view.providerOf(key) };
}

function useDisconnectLimit(provider: CollabProvider | null): boolean {
  const [isOver, setIsOver] = useState(false);
  useEffect(() => {
    if (!provider) return;
    const end = followDisconnectLimit(provider, setIsOver);
    return () => {
      end();
      setIsOver(false);
    };
  }, [provider]);
  return isOver;
}

function useActions(provider: CollabProvider | null) {
  return useMemo(
    () => ({
      acknowledgeLongOffline: () => provider?.acknowledgeLongOffline(),
      setAwareness: (field: string, value: unknown) => provider?.setAwarenessField(field, value),
      manualReconnect: () => void provider?.recoverConnection("manual"),
      reload: () => provider?.reload(),
    }),
    [provider],
  );
}

const NOBODY: readonly CollabPeer[] = [];
const nobody = () => NOBODY;

const NOT_OPEN = {
  status: CollabStatus.INITIAL,
  connectionStatus: CollabConnectionStatus.CONNECTING,
  forceCloseMessage: undefined,
  readOnly: false,
  ydoc: null,
} as const;

const neverChanges = () => () => undefined;
