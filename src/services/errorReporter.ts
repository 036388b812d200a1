import {
  CLIENT_ERRORS,
  type ClientContext,
  type ClientErrorEvent,
  type ReportErrorsRequest,
} from "#protocol/api/clientErrors.ts";
import { norvane } from "#src/bridge/host.ts";
import { apiService } from "./api.ts";
import { API_CONFIG, joinApiUrl } from "./apiConfig.ts";
import { buildEnvironment } from "./buildEnvironment.ts";
import { getDeviceFingerprint } from "./deviceIdentity.ts";
import { followPage, getBreadcrumbsSnapshot } from "./errors/breadcrumbs.ts";
import { readClientContext } from "./errors/clientContext.ts";
import { fingerprintOf, isNoise, locationOf, type Occurrence, occurrenceOf } from "./errors/occurrence.ts";
import { redactDeep } from "./errors/redactDeep.ts";
import { registerResetAction } from "./resets.ts";
import { watchAccount } from "./watchAccount.ts";

/**
 * Collects the page's unexpected errors and sends them in batches to the backend; what cannot be sent waits in
 * local storage. It never fails to its callers and never reports itself.
 */

export { addErrorBreadcrumb, getBreadcrumbsSnapshot } from "./errors/breadcrumbs.ts";

const QUEUE_LENGTH = 100;
const FLUSH_INTERVAL_MS = 30_000;
/** A burst of one error gives one report in this time. */
const REPEAT_WINDOW_MS = 10_000;
const REMEMBERED_ERRORS = 200;
/**
 * How long to wait for the installation's name: by then the host has given it, and the first screen needs the bridge
 * more.
 */
const DEVICE_ID_DELAY_MS = 2_000;
/** A page that is asked whether it may go has gone by then, or stays. */
const LEAVING_MS = 1_000;
const STORED_QUEUE_KEY = "__norvane_error_queue";

const sessionId = Math.random().toString(36).slice(2) + Date.now().toString(36);
const lastAccepted = new Map<string, number>();
let pending: ClientErrorEvent[] = [];
let context = readClientContext(buildEnvironment.BUILD_APP_VERSION);
let deviceId = "";
let isStarted = false;
let isLeaving = false;

export function initErrorReporter(): void {
  if (isStarted) return;
  isStarted = true;

  setTimeout(() => (deviceId = getDeviceFingerprint() ?? ""), DEVICE_ID_DELAY_MS);
  void completeContext();
  followPage();
  // an outside error service, where one is set, hears of uncaught errors instead
  if (!buildEnvironment.BUILD_ERROR_REPORTING_KEY) captureUncaughtErrors();

  setInterval(() => void flushErrors(), FLUSH_INTERVAL_MS);
  document.addEventListener("visibilitychange", () => {
    if (document.visibilityState !== "hidden") return;
    // a page that goes is hidden, too: it would take along what it has just kept
    if (isLeaving) keepPending();
    else void flushErrors();
  });
  window.addEventListener("beforeunload", () => {
    keepPending();
    isLeaving = true;
    setTimeout(() => (isLeaving = false), LEAVING_MS);
  });
}

// reports tell what their user clicked: they must not go out in the name of the next
registerResetAction("error-reports", "reset", () => {
  pending = [];
  takeStored();
});

/** Reports an error. Only the level "fatal" has an effect of its own: it is sent at once. */
export function reportError(error: unknown, extra: Record<string, unknown> = {}, level = "error"): void {
  record(occurrenceOf(error, typeof error === "string" ? "ManualReport" : "Error"), extra, level);
}

/** Sends what is pending and what earlier runs left behind. */
export async function flushErrors(): Promise<void> {
  const batch = [...takeStored(), ...pending];
  // swapped out before any wait: what is recorded meanwhile belongs to the next flush
  pending = [];
  if (batch.length === 0) return;
  const isSameAccount = watchAccount();
  try {
    const token = await apiService.ensureAccessToken();
    if (isSameAccount()) await send(batch, token);
  } catch {
    if (isSameAccount()) store([...takeStored(), ...batch]);
  }
}

export const getRecentErrorsSnapshot = (): ClientErrorEvent[] => [...pending];

export const getClientContextSnapshot = (): ClientContext & { session_id: string; device_id: string } => ({
  session_id: sessionId,
  device_id: deviceId,
  ...context,
});

function captureUncaughtErrors(): void {
  window.addEventListener("error", ({ error, message, filename, lineno, colno }) => {
    const { type, stack } = occurrenceOf(error);
    record({ type, message, stack: stack || `at ${filename || "unknown"}:${lineno || 0}:${colno || 0}` });
  });
  window.addEventListener("unhandledrejection", ({ reason }) => {
    if (reason) record(occurrenceOf(reason, "UnhandledPromiseRejection"));
  });
}

function record(occurrence: Occurrence, extra: Record<string, unknown> = {}, level = "error"): void {
  if (isNoise(occurrence.message) || isRepeat(fingerprintOf(occurrence))) return;
  pending = [...pending, eventOf(occurrence, extra, level)].slice(-QUEUE_LENGTH);
  if (level === "fatal") void flushErrors();
}

/** A repeat does not renew the time, so a lasting error is reported once a window. */
function isRepeat(fingerprint: string): boolean {
  const now = Date.now();
  const isRecent = (time = -Infinity) => now - time < REPEAT_WINDOW_MS;
  if (isRecent(lastAccepted.get(fingerprint))) return true;

  lastAccepted.set(fingerprint, now);
  if (lastAccepted.size > REMEMBERED_ERRORS)
    for (const [key, time] of lastAccepted) if (!isRecent(time)) lastAccepted.delete(key);
  return false;
}

function eventOf(
  { type, message, stack }: Occurrence,
  extra: Record<string, unknown>,
  level: string,
): ClientErrorEvent {
  const redacted = redactDeep({ message, stack, extra }) as {
    message: string;
    stack: string;
    extra: Record<string, unknown>;
  };
  return {
    error_type: type.slice(0, 128),
    message: redacted.message.slice(0, 4096),
    stack_trace: redacted.stack.slice(0, 16_384),
    level,
    source: "renderer",
    ...locationOf(redacted.stack),
    breadcrumbs: getBreadcrumbsSnapshot(),
    ...context,
    extra: { session_id: sessionId, device_id: deviceId, ...redacted.extra },
    occurred_at: new Date().toISOString(),
  };
}

async function completeContext(): Promise<void> {
  if (context.app_version) return;
  const version = await norvane()
    ?.updater?.getAppVersion?.()
    .catch(() => "");
  context = { ...context, app_version: version ?? "" };
}

/** A closing page gets no answer from the host any more: the next start sends what was left. */
function keepPending(): void {
  if (pending.length === 0) return;
  store([...takeStored(), ...pending]);
  pending = [];
}

/** Sends errors to the backend. Any answer counts as delivered. */
async function send(events: ClientErrorEvent[], token: string | null): Promise<void> {
  const request = {
    url: joinApiUrl(API_CONFIG.baseURL, token ? CLIENT_ERRORS.REPORT : CLIENT_ERRORS.REPORT_ANONYMOUS),
    method: "POST",
    headers: {
      "Content-Type": "application/json",
      ...(token && { Authorization: `Bearer ${token}` }),
    },
    body: JSON.stringify({ events } satisfies ReportErrorsRequest),
  };
  const throughHost = norvane()?.apiRequest;
  if (throughHost) await throughHost(request);
  else await fetch(request.url, { ...request, keepalive: true });
}

function takeStored(): ClientErrorEvent[] {
  try {
    const text = localStorage.getItem(STORED_QUEUE_KEY);
    localStorage.removeItem(STORED_QUEUE_KEY);
    const events = JSON.parse(text ?? "[]");
    return Array.isArray(events) ? events : [];
  } catch {
    return [];
  }
}

function store(events: ClientErrorEvent[]): void {
  try {
    localStorage.setItem(STORED_QUEUE_KEY, JSON.stringify(events.slice(-QUEUE_LENGTH)));
  } catch {
    // storage is full or refused: these reports are lost
  }
}
