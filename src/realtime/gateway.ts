import { GATEWAY_ERROR, GATEWAY_LIMIT, GATEWAY_TOPIC } from "#protocol/gateway.ts";
import type { Unsubscribe } from "#protocol/host/envelope.ts";
import { isRecord, strings } from "#src/bridge/values.ts";
import { accounts, onOrganizationChange } from "#src/services/accountsPort.ts";
import { apiService, requestForcedLogout } from "#src/services/api.ts";
import i18n, { loadTexts } from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { getRuntimeConfig } from "#src/services/runtimeEndpointConfig.ts";
import { useConnectionStateStore } from "./connectionState.ts";
import { backoffDelay } from "./gateway/backoff.ts";
import { WsGatewayClient } from "./gateway/client.ts";
import type { GatewayAuthContext, GatewayError } from "./gateway/types.ts";
import { useGatewayStatusStore } from "./gatewayStatus.ts";

export { WsGatewayClient };
export type {
  GatewayError,
  GatewayListener,
  GatewayRequestOptions,
  GatewayResult,
  GatewayStatus,
} from "./gateway/types.ts";

/** What the rooms above add to the window's connection. Whatever is left out keeps its value. */
export interface GatewaySettings {
  /** What the client can do, told to the server at the sign-in. */
  capabilities: string[];
  getAccessToken(): string | null;
  /** Renews the token. Null when only signing in again helps; throws when it couldn't find out. */
  renewAccessToken(): Promise<string | null>;
  getOrganizationId(): string | null;
  getDeviceId(): string | null;
  /** Leads the workbench out of an organisation that the server refuses. */
  recoverOrganization(organizationId: string): void;
  onError(error: GatewayError): void;
}

const log = createLogger("Gateway");

const settings: GatewaySettings = {
  capabilities: [],
  getAccessToken: () => apiService.authToken,
  renewAccessToken: () => apiService.refreshAccessTokenWithLock(),
  getOrganizationId: () => accounts().organizationId(),
  getDeviceId: () => accounts().deviceId(),
  recoverOrganization: () => undefined,
  onError: () => undefined,
};

/** A server that broke a catch-up off gets more time than one that was only out of reach. */
const CATCHUP_RETRY = { reconnectMinDelayMs: 2_000, reconnectMaxDelayMs: 60_000, reconnectFactor: 2 };

type GapListener = (topics: readonly string[]) => void;
const gapListeners = new Set<GapListener>();

let gateway: WsGatewayClient | undefined;
let failedCatchups = 0;
let catchupRetry: ReturnType<typeof setTimeout> | undefined;

/** The window's one gateway client. It connects as soon as somebody is signed in. */
export function getGateway(): WsGatewayClient {
  if (gateway) return gateway;
  gateway = createGateway();
  onOrganizationChange(reconnectGateway);
  reconnectGateway();
  return gateway;
}

export function configureGateway(changes: Partial<GatewaySettings>): void {
  Object.assign(settings, changes);
  gateway?.configure({ capabilities: settings.capabilities });
}

/**
 * Told which topics missed more than the server keeps: what they show must be loaded anew. Whoever subscribes a
 * topic hears it there already.
 */
export function onReplayGap(listener: GapListener): Unsubscribe {
  gapListeners.add(listener);
  return () => gapListeners.delete(listener);
}

/**
 * Connects the gateway unless it is connected; then it only shows the server the present token. Never fails: when
 * there is no way now, it goes on trying.
 */
export function reconnectGateway(): void {
  getGateway()
    .connect()
    .catch((error: unknown) => log.error("connecting failed:", error));
}

const connectionState = () => useConnectionStateStore.getState();

function createGateway(): WsGatewayClient {
  return new WsGatewayClient({
    role: "electron",
    capabilities: settings.capabilities,
    wsBaseUrl: getRuntimeConfig().wsBaseUrl,
    deviceId: () => settings.getDeviceId(),
    maxOutboundMessageBytes: GATEWAY_LIMIT.MESSAGE_BYTES,
    initialTopics: [GATEWAY_TOPIC.ACCOUNT],
    loadingMs: () => performance.now() - apiService.signedInAt,
    getAuth: () => signInWith(settings.getAccessToken()),
    refreshAuth: async () => signInWith(await settings.renewAccessToken()),
    onStatusChange: (status) => {
      useGatewayStatusStore.setState({ status });
      if (status === "connecting") connectionState().setConnecting();
    },
    onOrganizationsChange: (organizationIds) => useGatewayStatusStore.setState({ organizationIds }),
    onReady: () => {
      failedCatchups = 0;
      connectionState().setConnected();
    },
    onReconnecting: (attempt, delayMs) => connectionState().setReconnecting(attempt, delayMs),
    onDisconnect: () => connectionState().setDisconnected(),
    onCatchupFailed: retryCatchup,
    onReplayGap: tellGap,
    onError: handleError,
    onAuthFailed: handleRefusedSignIn,
    onOrganizationAccessDenied: handleRefusedOrganization,
  });
}

function signInWith(token: string | null): GatewayAuthContext | null {
  if (!token) return null;
  const organizationId = settings.getOrganizationId();
  return { token, ...(organizationId && { organizationId }) };
}

function tellGap({ details }: GatewayError): void {
  const topics = strings(isRecord(details) && details["topics"]);
  for (const listener of gapListeners) listener(topics);
}

function handleError(error: GatewayError): void {
  if (error.code === GATEWAY_ERROR.ORGANIZATION_ACCESS_DENIED) handleRefusedOrganization(error);
  else settings.onError(error);
}

function handleRefusedSignIn(error: GatewayError): void {
  // who is signing out right now hears the server's goodbye, too
  if (!settings.getAccessToken()) return;
  log.error("sign-in refused, signing out: %s (%s)", error.message, error.code);
  connectionState().setAuthFailed();
  requestForcedLogout(error.code === GATEWAY_ERROR.SESSION_REVOKED ? "session_revoked" : "ws_auth_failed");
}

async function handleRefusedOrganization(error: GatewayError): Promise<void> {
  log.warn("organization access denied:", error.message);
  connectionState().setDisconnected();
  const organizationId = settings.getOrganizationId();
  if (organizationId) return settings.recoverOrganization(organizationId);
  // the name stays, and this may come before any screen has asked for these texts
  await loadTexts(["organization"]);
  connectionState().setOrganizationAccessBlocked("unknown", i18n.t("organization:unnamed", "组织"));
}

function retryCatchup(): void {
  const delayMs = backoffDelay(failedCatchups++, CATCHUP_RETRY);
  connectionState().setReconnecting(failedCatchups, delayMs);
  clearTimeout(catchupRetry);
  catchupRetry = setTimeout(reconnectGateway, delayMs);
}

registerResetAction("gateway", "reset", () => {
  clearTimeout(catchupRetry);
  gateway?.reset();
  useGatewayStatusStore.setState({ organizationIds: null });
});
