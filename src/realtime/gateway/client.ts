import { GATEWAY_MESSAGE, type GatewayMessage, type GatewayPayload } from "#protocol/gateway.ts";
import type { GatewayEvents } from "#protocol/gatewayEvents.ts";
import type { Unsubscribe } from "#protocol/host/envelope.ts";
import { strings } from "#src/bridge/values.ts";
import { loadAgain } from "#src/services/loadAgain.ts";
import { createLogger } from "#src/services/log.ts";
import { CLIENT_DEFAULTS } from "./constants.ts";
import type { GatewayEngine } from "./engine.ts";
import { ListenerList } from "./listeners.ts";
import { notReadyResult } from "./results.ts";
import type { GatewayClientOptions, GatewayListener, GatewayRequestOptions, GatewayResult } from "./types.ts";

const log = createLogger("WsGatewayClient");

/** Holds a topic for callers that don't say who they are. */
const ANY_HOLDER = "";

type Defaulted = keyof typeof CLIENT_DEFAULTS | "role" | "capabilities" | "wsBaseUrl";
type GivenOptions = Omit<GatewayClientOptions, Defaulted> & Partial<Pick<GatewayClientOptions, Defaulted>>;

/**
 * The gateway as the window sees it. Listeners may come at any time; the engine behind it all loads with the
 * first connection, so that a window in which nobody is signed in does without.
 */
export class WsGatewayClient {
  private readonly options: GatewayClientOptions;
  /** The listeners of everything, and of single topics. */
  private readonly listeners = new ListenerList();
  private readonly listenersByType = new ListenerList();
  private readonly reconnectedHandlers = new Set<() => void>();
  private engine: GatewayEngine | undefined;
  private loading: Promise<GatewayEngine | undefined> | undefined;
  private initialLastEventId: string | undefined;

  constructor(given: GivenOptions) {
    const options = { ...CLIENT_DEFAULTS, role: "", capabilities: [], wsBaseUrl: "", ...given };
    this.options = {
      ...options,
      onEvent: (message) => this.tell(message),
      onReady: (info) => {
        options.onReady?.(info);
        if (info.reconnected) this.tellReconnected();
      },
    };
  }

  /** Takes effect with the next message, or where it concerns the connection with the next one. */
  configure(changes: Pick<Partial<GatewayClientOptions>, "capabilities">): void {
    Object.assign(this.options, changes);
  }

  // ---- The connection

  /** Connects; true once the client is ready, false when it can't connect now. */
  async connect(): Promise<boolean> {
    return (await this.start())?.connect() ?? false;
  }

  /** Ends the connection until somebody asks for it again. Topics and positions stay, so nothing is missed. */
  close(): void {
    this.engine?.close();
  }

  async forceReconnect(): Promise<boolean> {
    return (await this.start())?.forceReconnect() ?? false;
  }

  /** Forgets the signed-in user with everything that was theirs. */
  reset(): void {
    this.engine?.reset();
  }

  isConnected(): boolean {
    return this.engine?.isConnected() ?? false;
  }

  hasCapability(name: string): boolean {
    return this.engine?.hasCapability(name) ?? false;
  }

  getOrganizationIds(): string[] {
    return this.engine?.getOrganizationIds() ?? [];
  }

  getPrimaryOrganizationId(): string | undefined {
    return this.engine?.getPrimaryOrganizationId();
  }

  // ---- Requests and topics

  /** Sends a request. Never rejects: a failure is a result, too. */
  async request(
    type: string,
    payload: GatewayPayload = {},
    options: GatewayRequestOptions = {},
  ): Promise<GatewayResult> {
    if (type === GATEWAY_MESSAGE.UNSUBSCRIBE) return this.unsubscribe(strings(payload["topics"]));
    return (await this.start())?.request(type, payload, options) ?? notReadyResult();
  }

  /**
   * Resolves once the topics are subscribed and caught up. Two holders of one topic don't end each other's
   * subscription; the same holder may subscribe again at any time.
   */
  async subscribe(topics: string[], context?: GatewayPayload, holder = ANY_HOLDER): Promise<GatewayResult> {
    return (await this.start())?.subscribe(topics, context, holder) ?? notReadyResult();
  }

  async unsubscribe(topics: string[], holder = ANY_HOLDER): Promise<GatewayResult> {
    return this.engine?.unsubscribe(topics, holder) ?? notReadyResult();
  }

  /** Replays what the connection missed since the cursor, by default since the newest event it has seen. */
  async sendResume(cursor?: string): Promise<GatewayResult> {
    return this.engine?.sendResume(cursor) ?? notReadyResult();
  }

  /** Sets from where the first connection catches up: the owner may have kept it since the window was last open. */
  setInitialLastEventId(id: string): void {
    this.initialLastEventId = id;
    this.engine?.setInitialLastEventId(id);
  }

  // ---- Listeners

  /** `gateway.on(ORGANIZATION_EVENT.UPDATED, (payload) => …)`; returns the function that ends it. */
  on<Type extends keyof GatewayEvents>(
    type: Type,
    listener: (payload: GatewayEvents[Type], message: GatewayMessage) => void,
  ): Unsubscribe {
    const hear = (message: GatewayMessage) =>
      listener((message.payload ?? {}) as unknown as GatewayEvents[Type], message);
    this.listenersByType.add(hear, type);
    return () => this.listenersByType.remove(hear, type);
  }

  /** Adds a listener. With a topic, it hears that one alone. */
  addListener(listener: GatewayListener, topic?: string): void {
    this.listeners.add(listener, topic);
  }

  removeListener(listener: GatewayListener, topic?: string): void {
    this.listeners.remove(listener, topic);
  }

  /** Runs each time the client is ready again after an interruption. */
  onReconnectedEvent(handler: () => void): void {
    this.reconnectedHandlers.add(handler);
  }

  offReconnectedEvent(handler: () => void): void {
    this.reconnectedHandlers.delete(handler);
  }

  private tell(message: GatewayMessage): void {
    this.listeners.notify(message);
    if (message._topic !== undefined) this.listeners.notify(message, message._topic);
    this.listenersByType.notify(message, message.type);
  }

  private tellReconnected(): void {
    for (const handler of this.reconnectedHandlers) {
      try {
        handler();
      } catch (error) {
        log.error("reconnected handler failed:", error);
      }
    }
  }

  /** Starts a connection; nothing while nobody is signed in: then there is none to work on. */
  private async start(): Promise<GatewayEngine | undefined> {
    if (this.engine) return this.engine;
    if (!this.options.getAuth()) return undefined;
    this.loading ??= this.load().catch((error: unknown) => {
      log.error("the gateway did not load:", error);
      this.loading = undefined;
      return undefined;
    });
    return this.loading;
  }

  private async load(): Promise<GatewayEngine> {
    const { GatewayEngine } = await loadAgain(() => import("./engine.ts"));
    this.engine = new GatewayEngine(this.options);
    if (this.initialLastEventId) this.engine.setInitialLastEventId(this.initialLastEventId);
    return this.engine;
  }
}
