import type { GatewayMessage, GatewayPayload } from "#protocol/gateway.ts";

/** "ready" means signed in, subscribed and caught up. */
export type GatewayStatus = "idle" | "connecting" | "ready";

export interface GatewayError {
  code?: string;
  message: string;
  details?: unknown;
}

/** What every request resolves to. Requests never reject. */
export type GatewayResult =
  | { ok: true; type: string; requestId: string; payload: GatewayPayload }
  | {
      ok: false;
      type: string;
      requestId: string;
      error: GatewayError & { code: string };
      payload?: GatewayPayload;
    };

export interface GatewayRequestOptions {
  threadId?: string;
  traceId?: string;
  organizationId?: string;
  sessionId?: string;
  tableId?: string;
  instanceId?: string;
  timeoutMs?: number;
}

/** As whom the client signs in. */
export interface GatewayAuthContext {
  token: string;
  organizationId?: string;
  organizationIds?: string[];
  deviceCredential?: string;
  device?: GatewayPayload;
}

export type GatewayListener = (message: GatewayMessage) => void;

export interface GatewayClientOptions {
  role: string;
  capabilities: string[];
  /** The device's id; derived from the role while it isn't known. */
  deviceId?: string | (() => string | null);
  wsBaseUrl: string;
  connectTimeoutMs: number;
  requestTimeoutMs: number;
  idleTimeoutMs: number;
  healthCheckIntervalMs: number;
  outboundPingIntervalMs: number;
  reconnectMinDelayMs: number;
  reconnectMaxDelayMs: number;
  reconnectFactor: number;
  /** The largest message that is sent whole; larger ones go in fragments. 0 for no limit. */
  maxOutboundMessageBytes: number;
  catchupBufferLimitPerTopic: number;
  /** How often the token is checked again; 0 for never. */
  tokenRevalidateIntervalMs: number;
  emitTicks: boolean;
  WebSocketImpl?: WebSocketConstructor;
  initialTopics?: string[];
  /** How long the window has been loading what topics tell of. What happened meanwhile is told once it is connected. */
  loadingMs?(): number;
  /** Who is signed in now; null when nobody is. */
  getAuth(): GatewayAuthContext | null;
  /**
   * Renews a token that the server calls expired. Null when only signing in again helps; throws when it
   * couldn't find out (no network), which is tried again later.
   */
  refreshAuth?(): Promise<GatewayAuthContext | null>;
  onEvent?(message: GatewayMessage): void;
  onStatusChange?(status: GatewayStatus): void;
  onReady?(info: { reconnected: boolean }): void;
  onReconnecting?(attempt: number, delayMs: number): void;
  onError?(error: GatewayError): void;
  onReplayGap?(error: GatewayError): void;
  /** A catch-up broke off and the connection with it. It comes back when somebody asks for it. */
  onCatchupFailed?(error: GatewayError): void;
  onAuthFailed?(error: GatewayError): void;
  onOrganizationAccessDenied?(error: GatewayError): void;
  onDisconnect?(): void;
  /** The organisations that the server knows this user in. */
  onOrganizationsChange?(organizationIds: string[]): void;
}

/** The part of the platform's websocket that the client uses. */
export interface WebSocketLike {
  readonly readyState: number;
  binaryType: string;
  send(data: string): void;
  close(code?: number, reason?: string): void;
  addEventListener(type: string, listener: (event: never) => void): void;
  removeEventListener(type: string, listener: (event: never) => void): void;
}

export type WebSocketConstructor = new (url: string) => WebSocketLike;
