import {
  GATEWAY_MESSAGE,
  type GatewayEnvelope,
  type GatewayMessage,
  type GatewayPayload,
} from "#protocol/gateway.ts";
import { delay } from "#src/services/flow.ts";
import { createLogger } from "#src/services/log.ts";
import { GatewayConnection } from "./connection.ts";
import type { ConnectionLink } from "./connectionLink.ts";
import { CLIENT_DEFAULTS, RESUME_HINT_SPREAD_MS } from "./constants.ts";
import { EventLedger } from "./eventLedger.ts";
import { resumeFrom } from "./globalResume.ts";
import { ListenerList } from "./listeners.ts";
import { readError } from "./pendingRequests.ts";
import { isStaleTimestamp } from "./refusals.ts";
import { RequestChannel } from "./requestChannel.ts";
import { SignIn } from "./signIn.ts";
import { readFrame } from "./socket.ts";
import { notReadyResult, TopicSubscriptions } from "./topicSubscriptions.ts";
import type {
  GatewayClientOptions,
  GatewayError,
  GatewayListener,
  GatewayRequestOptions,
  GatewayResult,
} from "./types.ts";
import { isRecord, strings, text } from "./values.ts";

const log = createLogger("WsGatewayClient");

/** Holds a topic for callers that don't say who they are. */
const ANY_HOLDER = "";

type Defaulted = keyof typeof CLIENT_DEFAULTS | "role" | "capabilities" | "wsBaseUrl";
type GivenOptions = Omit<GatewayClientOptions, Defaulted> & Partial<Pick<GatewayClientOptions, Defaulted>>;

/**
 * The gateway as the window sees it: requests with their answers, topics with their events. The connection
 * below comes and goes; each event still arrives once, and a topic's events in order.
 */
export class WsGatewayClient {
  private readonly options: GatewayClientOptions;
  private readonly signIn = new SignIn(() => this.options);
  private readonly channel: RequestChannel;
  private readonly connection: GatewayConnection;
  private readonly link: ConnectionLink;
  private readonly listeners = new ListenerList();
  private readonly reconnectedHandlers = new Set<() => void>();
  private ledger!: EventLedger;
  private subscriptions!: TopicSubscriptions;

  constructor(options: GivenOptions) {
    this.options = { ...CLIENT_DEFAULTS, role: "", capabilities: [], wsBaseUrl: "", ...options };
    this.channel = this.createChannel();
    this.connection = this.createConnection();
    this.link = this.createLink();
    this.startWithInitialTopics();
  }

  /** Takes effect with the next message, or where it concerns the connection with the next one. */
  configure(changes: Partial<GatewayClientOptions>): void {
    Object.assign(this.options, changes);
  }

  // ---- The connection

  /** True once the client is ready, false when it can't connect now. */
  connect(): Promise<boolean> {
    this.signIn.update();
    return this.connection.ensureReady();
  }

  /** Ends the connection until somebody asks for it again. Topics and positions stay, so nothing is missed. */
  close(): void {
    this.connection.disconnect("WS_CLOSED", "ws closed");
  }

  forceReconnect(): Promise<boolean> {
    this.close();
    this.signIn.failed = false;
    return this.connect();
  }

  /** Forgets the signed-in user with everything that was theirs. */
  reset(): void {
    this.close();
    this.connection.reset();
    this.signIn.forget();
    this.startWithInitialTopics();
  }

  isConnected(): boolean {
    return this.connection.status === "ready";
  }

  hasCapability(name: string): boolean {
    return this.channel.capabilities.has(name);
  }

  getOrganizationIds(): string[] {
    return this.signIn.context?.organizationIds ?? [];
  }

  getPrimaryOrganizationId(): string | undefined {
    return this.signIn.context?.organizationId;
  }

  /** Runs each time the client is ready again after an interruption. */
  onReconnectedEvent(handler: () => void): void {
    this.reconnectedHandlers.add(handler);
  }

  offReconnectedEvent(handler: () => void): void {
    this.reconnectedHandlers.delete(handler);
  }

  // ---- Requests

  async request(
    type: string,
    payload: GatewayPayload = {},
    options: GatewayRequestOptions = {},
  ): Promise<GatewayResult> {
    if (type === GATEWAY_MESSAGE.UNSUBSCRIBE) return this.unsubscribe(strings(payload["topics"]));
    this.signIn.update();
    if (this.signIn.changeKey() && this.connection.status !== "idle")
      this.connection.disconnect("WS_AUTH_CHANGED", "auth context changed, connection reset");
    if (!(await this.connection.ensureReady())) return notReadyResult();

    const first = await this.channel.send(type, payload, options);
    if (!isStaleTimestamp(first)) return first;
    log.info("retrying request with fresh envelope after stale ts rejection: type=%s", type);
    return this.channel.send(type, payload, options);
  }

  buildEnvelope(
    type: string,
    requestId: string,
    payload: GatewayPayload,
    options?: GatewayRequestOptions,
  ): GatewayEnvelope {
    return this.channel.buildEnvelope(type, requestId, payload, options);
  }

  sendEnvelope(envelope: GatewayEnvelope): Promise<GatewayResult> {
    return this.channel.sendEnvelope(envelope);
  }

  // ---- Topics and events

  /**
   * Resolves once the topics are subscribed and caught up. Two holders of one topic don't end each other's
   * subscription; the same holder may subscribe again at any time.
   */
  subscribe(topics: string[], context?: GatewayPayload, holder = ANY_HOLDER): Promise<GatewayResult> {
    return this.subscriptions.subscribe(topics, holder, context);
  }

  unsubscribe(topics: string[], holder = ANY_HOLDER): Promise<GatewayResult> {
    return this.subscriptions.unsubscribe(topics, holder);
  }

  /** With a topic, the listener hears that topic alone. */
  addListener(listener: GatewayListener, topic?: string): void {
    this.listeners.add(listener, topic);
  }

  removeListener(listener: GatewayListener, topic?: string): void {
    this.listeners.remove(listener, topic);
  }

  /** Replays what the connection missed since the cursor, by default since the newest event it has seen. */
  async sendResume(cursor = this.ledger.lastEventId): Promise<GatewayResult> {
    if (!this.isConnected()) return notReadyResult();
    if (cursor === undefined)
      return { ok: true, type: GATEWAY_MESSAGE.RESUME_OK, requestId: "", payload: { replayed: 0 } };
    return resumeFrom(this.link, cursor);
  }

  /** The application has dealt with an event that waited for it. */
  acknowledgeApplicationEvent(eventId: string, topic: string): void {
    if (!this.ledger.acknowledge(eventId, topic) || !this.isConnected()) return;
    void this.channel.send(GATEWAY_MESSAGE.ACKNOWLEDGE, { topic, event_id: eventId });
  }

  /** Where to resume a connection without topics; kept by the owner over a reload of the page. */
  setInitialLastEventId(id: string): void {
    this.ledger.lastEventId = id;
  }

  getLastEventId(): string | undefined {
    return this.ledger.lastEventId;
  }

  // ---- What arrives

  /** Takes one frame. Catch-up must see an event before it counts as taken in, so the order matters. */
  handleMessage(frame: unknown): void {
    const message = this.parse(frame);
    if (!message) return;
    const { health } = this.connection;
    health.noteInbound();
    if (health.takePong(message)) return this.connection.resetBackoffIfStable();
    if (!this.subscriptions.takes(message)) this.receive(message);
  }

  private parse(frame: unknown): GatewayMessage | undefined {
    const json = readFrame(frame);
    if (json === undefined) return undefined;
    try {
      const message: unknown = JSON.parse(json);
      if (isRecord(message) && text(message["type"])) return message as unknown as GatewayMessage;
    } catch {
      // reported like every other frame that is no message
    }
    this.report({ message: "WS message parse failed" });
    return undefined;
  }

  private receive(message: GatewayMessage): void {
    if (!this.ledger.takeIn(message)) return;
    if (message.type === GATEWAY_MESSAGE.TICK && !this.options.emitTicks) return;
    if (this.channel.pending.settle(message)) return;
    switch (message.type) {
      case GATEWAY_MESSAGE.RESUME_HINT:
        return void this.followResumeHint();
      case GATEWAY_MESSAGE.AUTH_REVOKE:
        this.connection.refuse(revocationError(message.payload));
        break;
      case GATEWAY_MESSAGE.MEMBERSHIP_CHANGED:
        this.signIn.applyMembershipChange(message.payload);
        this.subscriptions.drop(strings(message.payload?.["pruned_topics"]));
        break;
      case GATEWAY_MESSAGE.ERROR:
        this.report(readError(message.payload));
        break;
    }
    this.options.onEvent?.(message);
    this.listeners.notify(message);
  }

  private async followResumeHint(): Promise<void> {
    if (this.ledger.lastEventId === undefined) return;
    await delay(Math.random() * RESUME_HINT_SPREAD_MS);
    await this.sendResume();
  }

  private report(error: GatewayError): void {
    log.warn("%s (code=%s)", error.message, error.code ?? "none");
    this.options.onError?.(error);
  }

  // ---- How the parts hang together

  private startWithInitialTopics(): void {
    this.ledger = new EventLedger();
    this.subscriptions = new TopicSubscriptions(this.link, this.ledger);
    this.subscriptions.want(this.options.initialTopics ?? [], ANY_HOLDER);
  }

  private createChannel(): RequestChannel {
    return new RequestChannel({
      options: () => this.options,
      socket: () => this.connection.socket,
      signIn: this.signIn,
      onSent: () => this.connection.health.noteOutbound(),
    });
  }

  private createConnection(): GatewayConnection {
    return new GatewayConnection({
      options: () => this.options,
      signIn: this.signIn,
      channel: this.channel,
      onFrame: (frame) => this.handleMessage(frame),
      onStart: () => this.subscriptions.startConnection(),
      prepare: () => this.bringUpToDate(),
      onReady: ({ reconnected }) => this.handleReady(reconnected),
      onEnd: (code, message) => {
        this.subscriptions.endConnection(code, message);
        this.channel.pending.failAll(code, message);
      },
      report: (error) => this.report(error),
      topicCounts: () => this.subscriptions.counts(),
    });
  }

  private async bringUpToDate(): Promise<boolean> {
    const cursor = this.ledger.lastEventId;
    if (this.subscriptions.desired.size > 0) return this.subscriptions.bringInLine();
    if (cursor !== undefined) await resumeFrom(this.link, cursor);
    return true;
  }

  private handleReady(reconnected: boolean): void {
    this.subscriptions.retryLater();
    this.options.onReady?.({ reconnected });
    if (!reconnected) return;
    for (const handler of this.reconnectedHandlers) {
      try {
        handler();
      } catch (error) {
        log.error("reconnected handler failed:", error);
      }
    }
  }

  private createLink(): ConnectionLink {
    const { connection } = this;
    return {
      options: () => this.options,
      epoch: () => connection.epoch,
      isOpen: (epoch) => connection.isOpen(epoch),
      isReady: () => this.isConnected(),
      send: (type, payload) => this.channel.send(type, payload),
      receive: (message) => this.receive(message),
      onInLine: () => connection.resetBackoffIfStable(),
      report: (error) => this.report(error),
      abandon: (error) => {
        connection.disconnect(error.code, error.message, 1011);
        this.report(error);
        this.options.onCatchupFailed?.(error);
      },
    };
  }
}

function revocationError(payload: GatewayPayload = {}): GatewayError {
  return {
    code: text(payload["code"]) ?? "WS_AUTH_REVOKED",
    message: text(payload["message"]) ?? "Authentication revoked by server",
    details: payload["details"],
  };
}
