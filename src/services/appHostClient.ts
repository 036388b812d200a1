/*
 * Gives an embedded app its access to the workbench: ids, token, toasts, navigation and HTTP
 * requests, all served from one private context. That context comes either straight from the
 * caller or from the bridge object on the page, which can also report later changes. A request
 * fetches the token, builds the address, hands both to the context's transport, and then strips
 * the envelope from the answer or throws. Updates are written into the context before the
 * listeners hear of them, so a listener that asks the client already gets the new values. Once
 * destroyed, a client refuses requests and ignores updates.
 */
import type { AppHostBridge } from "#protocol/host/appHost.ts";
import { norvane } from "#src/bridge/host.ts";
import { isRecord } from "#src/bridge/values.ts";
import { createLogger } from "./log.ts";

const log = createLogger("AppHostClient");

/** What an app sees of the workbench around it. */
export interface AppHostContext {
  appId: string;
  spaceId: string | null;
  organizationId: string | null;
  baseApiUrl: string;
  getAccessToken(): Promise<string | null | undefined>;
  showToast?(message: string, options?: unknown): void;
  navigate?(target: string): void;
  httpTransport?(request: TransportRequest): Promise<TransportAnswer>;
}

export interface TransportRequest {
  url: string;
  method: string;
  headers: Record<string, string>;
  body?: string;
}

export interface TransportAnswer {
  status: number;
  data: unknown;
}

export type AppHostContextUpdate = Partial<Pick<AppHostContext, "spaceId" | "organizationId" | "baseApiUrl">>;

export interface AppHostRequest {
  /** Below the API base. */
  endpoint: string;
  method: string;
  params?: Record<string, unknown>;
  headers?: Record<string, string>;
  body?: unknown;
  /** 200 unless given. */
  expectedStatus?: number | number[];
  /** Answers the body as it came, with its envelope. */
  rawResponse?: boolean;
}

export class AppHostClient {
  readonly #context: AppHostContext;
  readonly #listeners = new Set<(update: AppHostContextUpdate) => void>();
  #stopHostUpdates: (() => void) | undefined;
  #destroyed = false;

  private constructor(context: AppHostContext) {
    // A shallow copy, because updates are written into this object and must not show up in the one
    // the caller passed.
    this.#context = { ...context };
  }

  /** For an app that is part of the workbench. */
  static fromContext(context: AppHostContext): AppHostClient {
    return new AppHostClient(context);
  }

  /** For an app's page inside a view that the host manages; it follows the workbench's changes. */
  static fromHostBridge(): AppHostClient {
    const host = (norvane() as { appHost?: AppHostBridge } | undefined)?.appHost;
    if (!host)
      throw new Error(
        "[AppHostClient] appHost bridge not found. The app must be loaded inside a view managed by the host.",
      );
    const client = new AppHostClient({
      appId: host.appId ?? "",
      spaceId: host.spaceId ?? host.projectId ?? null,
      organizationId: host.organizationId ?? null,
      baseApiUrl: host.baseApiUrl ?? "",
      // Asks the host anew at each call, so no token is kept here that could go stale.
      getAccessToken: async () => host.getAccessToken?.(),
      showToast: host.showToast,
      navigate: host.navigate,
      httpTransport: host.httpTransport,
    });
    // Kept for `destroy`, which ends the subscription with it; undefined where the host reports no
    // changes.
    client.#stopHostUpdates = host.onContextUpdate?.((update) => client.pushContextUpdate(update));
    return client;
  }

  /**
   * These are arrow functions in fields, so an app can pass them around on their own without
   * losing `this`.
   */
  getAppId = (): string => this.#context.appId;
  getSpaceId = (): string | null => this.#context.spaceId;
  getProjectId = (): string | null => this.#context.spaceId;
  getOrganizationId = (): string | null => this.#context.organizationId;
  getBaseApiUrl = (): string => this.#context.baseApiUrl;
  getAccessToken = () => this.#context.getAccessToken();
  showToast = (message: string, options?: unknown): void => this.#context.showToast?.(message, options);
  navigate = (target: string): void => this.#context.navigate?.(target);
  isDestroyed = (): boolean => this.#destroyed;

  async request<Result = unknown>(options: AppHostRequest): Promise<Result> {
    const { httpTransport } = this.#context;
    if (this.#destroyed) throw new Error("[AppHostClient] Client has been destroyed");
    if (!httpTransport)
      throw new Error(
        "[AppHostClient] httpTransport not available. Ensure the host injected httpTransport into AppHostContext.",
      );

    const { method, body, expectedStatus = 200, rawResponse } = options;
    // The comparison is case-sensitive, so methods are expected in capitals. A body given with GET
    // or DELETE is left out.
    const sendsBody = method !== "GET" && method !== "DELETE";
    const token = await this.getAccessToken();
    // The caller's headers are spread last and replace ours of the same spelling. Without a token
    // there is no Authorization header at all. A body of null is sent as the text "null"; only
    // undefined means no body.
    const answer = await httpTransport({
      url: this.#urlOf(options),
      method,
      headers: {
        ...(token && { Authorization: `Bearer ${token}` }),
        ...(sendsBody && { "Content-Type": "application/json" }),
        ...options.headers,
      },
      ...(sendsBody && body !== undefined && { body: JSON.stringify(body) }),
    });
    // A given status replaces 200 instead of adding to it: with 201 expected, an answer of 200 is
    // refused.
    if (![expectedStatus].flat().includes(answer.status)) throw refusal(answer);
    return (rawResponse ? answer.data : unwrapAppHostEnvelope(answer.data)) as Result;
  }

  /**
   * The base "/api/" with the endpoint "tasks" and the params { page: 2, tag: null } gives
   * "/api/tasks?page=2": one closing slash goes, a leading one is added, and null or undefined
   * params are dropped.
   */
  #urlOf({ endpoint, params = {} }: AppHostRequest): string {
    const given = Object.entries(params).filter(([, value]) => value != null);
    const query = new URLSearchParams(given.map(([name, value]) => [name, String(value)])).toString();
    const path = endpoint.startsWith("/") ? endpoint : `/${endpoint}`;
    return this.#context.baseApiUrl.replace(/\/$/, "") + path + (query && `?${query}`);
  }

  onContextUpdate(listener: (update: AppHostContextUpdate) => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  /** Takes over what the update names, also where it names nothing any more. */
  pushContextUpdate(update: AppHostContextUpdate): void {
    if (this.#destroyed) return;
    // Null is a value here and clears the field, while undefined leaves the old one. Nothing
    // outside these three fields is copied, so an update can't exchange the transport or the app's
    // id.
    for (const field of ["spaceId", "organizationId", "baseApiUrl"] as const)
      if (update[field] !== undefined) Object.assign(this.#context, { [field]: update[field] });
    for (const listener of this.#listeners) {
      // Caught for each listener, so that one failure doesn't keep the others from hearing of the
      // change.
      try {
        listener(update);
      } catch (error) {
        log.warn("a listener of context updates failed:", error);
      }
    }
  }

  destroy(): void {
    if (this.#destroyed) return;
    // Requests look at this flag only when they start; one that is already past the check runs to
    // its end.
    this.#destroyed = true;
    this.#listeners.clear();
    this.#stopHostUpdates?.();
  }
}

const ENVELOPE_KEYS = ["success", "data", "message", "detail", "code"];
/** Fields that accompany an envelope without being its content. */
const ENVELOPE_EXTRAS = ["error_code", "trace_id", "request_id", "timestamp"];

/**
 * A body with none of the envelope's keys passes through untouched. Otherwise { success: true,
 * data: 5 } gives 5, and a body with neither data nor success: true throws.
 */
function unwrapAppHostEnvelope(body: unknown): unknown {
  if (!isRecord(body) || !ENVELOPE_KEYS.some((key) => key in body)) return body;
  const failure = () => new Error(textOf(body.message) || textOf(body.detail) || "API request failed");
  if (body.success === false) throw failure();
  if (body.data != null) return body.data;
  if (body.success !== true) throw failure();
  // A success without data can carry its content beside the envelope's keys: { success: true,
  // items: [] } comes back whole, whereas { success: true, trace_id: "t" } holds nothing of its
  // own and gives {}.
  const own = [...ENVELOPE_KEYS, ...ENVELOPE_EXTRAS];
  return Object.keys(body).some((key) => !own.includes(key)) ? body : {};
}

/**
 * Texts that are empty or no strings are passed over, so a 404 with the detail "" reads "HTTP
 * 404". The fields attached to the error let callers decide by status or code instead of by
 * message.
 */
function refusal({ status, data }: TransportAnswer): Error {
  const body = isRecord(data) ? data : {};
  const message = textOf(body.message) || textOf(body.detail) || `HTTP ${status}`;
  return Object.assign(new Error(message), {
    status,
    statusCode: status,
    detail: body.detail,
    ...(typeof body.code === "string" && { code: body.code }),
    ...("data" in body && { data: body.data }),
  });
}

const textOf = (value: unknown): string => (typeof value === "string" ? value : "");
