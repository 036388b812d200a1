import type { Doc } from "yjs";
import type { ForceCloseMessage } from "#protocol/collab.ts";
import type { CollabPeer, CollabUser } from "./presence.ts";
import { CollabConnectionStatus, CollabStatus } from "../collabStatus.ts";

export interface CollabProviderOptions {
  /** Websocket address of the collaboration endpoint. */
  serverUrl: string;
  /** The document's key on the server, and of its copy on this machine. */
  documentName: string;
  token: string;
  user: CollabUser;
  /** Whether to keep a copy on this machine; so unless it is false. */
  enableIndexedDB?: boolean | undefined;
  /** A renewed token is wanted, through `updateToken`. */
  onTokenRefreshRequired?: (() => void) | undefined;
  onServerShutdown?: (() => void) | undefined;
  onStoreFailed?: ((message: string) => void) | undefined;
}

/** How a shared document stands. Replaced on every change, never mutated. */
export interface CollabProviderState {
  status: CollabStatus;
  connectionStatus: CollabConnectionStatus;
  /** A code such as "missing_collab_token", or the server's own words. */
  lastError: string | null;
  /** Another one after a reload: whoever shows the document follows it here. */
  ydoc: Doc;
  /** Counts the connections that were built anew, each with its own presence of the others. */
  providerGeneration: number;
  /** Whether the local copy has loaded, or there is none to wait for. */
  isCacheReady: boolean;
  hasCachedContent: boolean;
  idbError?: string | undefined;
  /** Whether the server said within the last seconds that it stops. */
  serverShutdown: boolean;
  readOnly: boolean;
  /** Whether changes made here wait for the server, or did a moment ago: for "saving…" and "saved". */
  hasUnsyncedEdits: boolean;
  storeFailed: boolean;
  forceCloseMessage?: ForceCloseMessage | undefined;
  /** How often in a row the connection was found stuck. */
  watchdogTriggerCount: number;
  /** Whether the document was away for long, and nobody has taken note of it yet. */
  longOfflineDetected: boolean;
  /** Changes with the people and their selections; `subscribeAwareness` also tells how they move about. */
  peers: readonly CollabPeer[];
}

export function initialState(ydoc: Doc, providerGeneration: number): CollabProviderState {
  return {
    status: CollabStatus.INITIAL,
    connectionStatus: CollabConnectionStatus.CONNECTING,
    lastError: null,
    ydoc,
    providerGeneration,
    isCacheReady: false,
    hasCachedContent: false,
    serverShutdown: false,
    readOnly: false,
    hasUnsyncedEdits: false,
    storeFailed: false,
    watchdogTriggerCount: 0,
    longOfflineDetected: false,
    peers: [],
  };
}

export const MISSING_URL = "missing_collab_server_url";
export const MISSING_TOKEN = "missing_collab_token";
export const AUTH_FAILED = "auth_failed";
export const PERMISSION_DENIED = "permission_denied";
export const INIT_FAILED = "collab_provider_init_failed:";

/** Errors that another attempt on its own would only meet again. */
export function isNonRetryableCollabError(lastError: string | null | undefined): boolean {
  if (!lastError) return false;
  return [MISSING_URL, MISSING_TOKEN, AUTH_FAILED].includes(lastError) || lastError.startsWith(INIT_FAILED);
}
