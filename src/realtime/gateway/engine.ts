/*
 * Joins sign-in, request channel, connection, event ledger and topic subscriptions into one
 * engine. A request first follows the current sign-in, then waits for a ready connection and goes
 * out through the channel. A frame is parsed, noted as a sign of life and offered to the
 * subscriptions' recovery; otherwise receive lets the ledger decide, settles a waiting request or
 * acts on the type, and tells the owner. The parts reach each other through functions, because
 * they depend on one another in a circle and a reset replaces some of them.
 */
import { GATEWAY_MESSAGE, type GatewayMessage, type GatewayPayload } from "#protocol/gateway.ts";
import { isRecord, text } from "#src/bridge/values.ts";
import { delay } from "#src/services/flow.ts";
import { createLogger } from "#src/services/log.ts";
import { GatewayConnection } from "./connection.ts";
import type { ConnectionLink } from "./connectionLink.ts";
import { DAMAGED_FRAMES, KEPT_PLACE_MS, LOADING_MS, RESUME_HINT_SPREAD_MS } from "./constants.ts";
import { RecentIds } from "./eventIds.ts";
import { EventLedger } from "./eventLedger.ts";
import { resumeFrom } from "./globalResume.ts";
import { readError } from "./pendingRequests.ts";
import { isStaleTimestamp } from "./refusals.ts";
import { RequestChannel } from "./requestChannel.ts";
import { notReadyResult } from "./results.ts";
import { SignIn } from "./signIn.ts";
import { readFrame } from "./socket.ts";
import { TopicSubscriptions } from "./topicSubscriptions.ts";
import type { GatewayClientOptions, GatewayError, GatewayRequestOptions, GatewayResult } from "./types.ts";

const log = createLogger("WsGatewayClient");

const UNREADABLE: GatewayError = { message: "WS message parse failed" };

/**
 * What works behind the client: requests with their answers, topics with their events. The connection below
 * comes and goes; each event still arrives once, and a topic's events in order.
 */
export class GatewayEngine {
  /**
   * The client keeps and changes this same object, so it is read afresh wherever it is needed and
   * not copied.
   */
  private readonly options: GatewayClientOptions;
  /**
   * Field initializers run before the constructor's body, when the options aren't set yet; hence a
   * function.
   */
  private readonly signIn = new SignIn(() => this.options);
  private readonly channel: RequestChannel;
  private readonly connection: GatewayConnection;
  private readonly link: ConnectionLink;
  /**
   * Set by startWithInitialTopics and always replaced together with the subscriptions, which hold
   * on to their ledger.
   */
  private ledger!: EventLedger;
  private subscriptions!: TopicSubscriptions;
  /**
   * Outlives single connections, since the same damaged frame may come again on the next one.
   */
  private readonly damaged = new RecentIds(DAMAGED_FRAMES);

  constructor(options: GatewayClientOptions) {
    this.options = options;
    // The order matters: the connection is given the channel, the link the connection, and the
    // subscriptions the link. The channel looks up the connection only when it is used.
    this.channel = this.createChannel();
    this.connection = this.createConnection();
    this.link = this.createLink();
    this.startWithInitialTopics();
  }

  // ---- The connection

  async connect(): Promise<boolean> {
    await this.followSignIn();
    return this.connection.ensureReady();
  }

  close(): void {
    // Requests and subscriptions that still wait end with this code, by way of onEnd.
    this.connection.disconnect("WS_CLOSED", "ws closed");
  }

  forceReconnect(): Promise<boolean> {
    this.close();
    // Lets a refused sign-in be tried once more, which connect alone wouldn't do.
    this.signIn.failed = false;
    return this.connect();
  }

  reset(): void {
    // Closing comes first, so that the old user's subscriptions are told of the end before they
    // are replaced. The new ledger has no cursor, so nothing of theirs is asked for again.
    this.close();
    this.connection.reset();
    this.signIn.forget();
    this.startWithInitialTopics();
  }

  isConnected(): boolean {
    // An open socket isn't enough: during sign-in and catch-up this is still false.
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

  // ---- Requests

  async request(
    type: string,
    payload: GatewayPayload,
    options: GatewayRequestOptions,
  ): Promise<GatewayResult> {
    // Comes before sending, so that the request goes out under the current sign-in and not the one
    // the connection started with.
    await this.followSignIn();
    if (!(await this.connection.ensureReady())) return notReadyResult();

    const first = await this.channel.send(type, payload, options);
    // Only this refusal is retried, and once: the second answer is returned, whatever it says.
    if (!isStaleTimestamp(first)) return first;
    log.info("retrying request with fresh envelope after stale ts rejection: type=%s", type);
    // perhaps it isn't the message that is old: after this the server goes by the clock as it was set
    this.connection.health.probe();
    return this.channel.send(type, payload, options);
  }

  private async followSignIn(): Promise<void> {
    this.signIn.update();
    // While a connection is still being made nothing is shown here; onReady calls this again for a
    // token that changed meanwhile.
    if (this.isConnected() && this.signIn.isRenewed) await this.connection.renewSignIn();
  }

  // ---- Topics and events

  subscribe(topics: string[], context: GatewayPayload | undefined, holder: string): Promise<GatewayResult> {
    return this.subscriptions.subscribe(topics, holder, context);
  }

  unsubscribe(topics: string[], holder: string): Promise<GatewayResult> {
    return this.subscriptions.unsubscribe(topics, holder);
  }

  async sendResume(cursor = this.ledger.newest): Promise<GatewayResult> {
    if (!this.isConnected()) return notReadyResult();
    // Nothing has been seen yet, so there is nothing to miss: it counts as a success without
    // asking the server.
    if (cursor === undefined)
      return { ok: true, type: GATEWAY_MESSAGE.RESUME_OK, requestId: "", payload: { replayed: 0 } };
    return resumeFrom(this.link, cursor);
  }

  setInitialLastEventId(id: string): void {
    // A place kept here also stops beginWhereLoadingBegan from putting the start of loading in its
    // stead.
    this.ledger.newest = this.ledger.keptPlace = id;
  }

  // ---- What arrives

  /** Takes one frame. Catch-up must see an event before it counts as taken in, so the order matters. */
  handleMessage(frame: unknown): void {
    const message = this.parse(frame);
    if (!message) return;
    const { health } = this.connection;
    // Every readable message counts as a sign of life, not just answers to pings.
    health.noteInbound();
    if (health.takePong(message)) return this.connection.maybeResetReconnectBackoff();
    // What recovery holds back returns through the link straight to receive, without passing this
    // check again.
    if (!this.subscriptions.routeSubscriptionRecoveryEvent(message)) this.receive(message);
  }

  private parse(frame: unknown): GatewayMessage | undefined {
    const json = readFrame(frame);
    if (json === undefined) return undefined;
    try {
      const message = readMessage(JSON.parse(json));
      // Valid JSON that is no message is only reported. Broken JSON also costs the connection,
      // because what it held can't be known.
      if (!message) this.report(UNREADABLE);
      return message;
    } catch {
      this.report(UNREADABLE);
      this.fetchAgain(json);
      return undefined;
    }
  }

  /** A damaged frame may have held an event: the next connection brings it again. What comes damaged twice is left out. */
  private fetchAgain(frame: string): void {
    // The whole text is compared, so two different damaged frames each cause one new connection.
    if (this.damaged.has(frame)) return;
    this.damaged.add(frame);
    this.connection.lose("unreadable frame");
  }

  private receive(message: GatewayMessage): void {
    // What the ledger turns down goes no further, not even to a waiting request.
    if (!this.ledger.takeIn(message)) return;
    // Stands after the ledger, so that it sees ticks even when the owner doesn't want them.
    if (message.type === GATEWAY_MESSAGE.TICK && !this.options.emitTicks) return;
    // An answer belongs to whoever asked and isn't told to listeners.
    if (this.channel.pending.settle(message)) return;
    switch (message.type) {
      case GATEWAY_MESSAGE.RESUME_HINT:
        // The hint ends here, while the types below are acted on and then told to the owner as
        // well.
        return void this.followResumeHint();
      case GATEWAY_MESSAGE.AUTH_REVOKE:
        this.connection.refuse(revocationError(message.payload));
        break;
      case GATEWAY_MESSAGE.MEMBERSHIP_CHANGED:
        this.signIn.applyMembershipChange(message.payload);
        break;
      case GATEWAY_MESSAGE.TOPIC_ENDED:
        if (message._topic) this.subscriptions.drop(message._topic);
        break;
      case GATEWAY_MESSAGE.ERROR:
        // An error that answers a request has been settled above, so only those that belong to
        // none arrive here.
        this.report(readError(message.payload));
        break;
    }
    this.options.onEvent?.(message);
  }

  private async followResumeHint(): Promise<void> {
    if (this.ledger.newest === undefined) return;
    // Between 0 and just under 2000 ms: a random 0.25 waits 500 ms. The cursor is read afterwards,
    // so events that arrive during the wait aren't asked for again.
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
    // They have a holder of their own, so that other holders' unsubscribing doesn't end them.
    // Nothing is sent until a connection is prepared.
    this.subscriptions.want(this.options.initialTopics ?? [], "initial");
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
      // The subscriptions are looked up at each call, because a reset puts new ones in their
      // place.
      onStart: () => this.subscriptions.startConnection(),
      prepare: () => this.bringUpToDate(),
      onReady: (info) => {
        // Not awaited: should the new token be refused, this replaces the very connection that is
        // just being announced.
        void this.followSignIn();
        this.subscriptions.scheduleSubscriptionReconciliation();
        this.forgetKeptPlaceLater(this.ledger);
        this.options.onReady?.(info);
      },
      onEnd: (code, message) => {
        // Both get the same code, so that whoever waited can tell a deliberate close from a lost
        // link.
        this.subscriptions.endConnection(code, message);
        this.channel.pending.failAll(code, message);
      },
      report: (error) => this.report(error),
      topicCounts: () => this.subscriptions.counts(),
    });
  }

  /**
   * The ledger is handed in, so that a timer from before a reset clears the old ledger's place and
   * not the new one's.
   */
  private forgetKeptPlaceLater(ledger: EventLedger): void {
    setTimeout(() => (ledger.keptPlace = undefined), KEPT_PLACE_MS);
  }

  private async bringUpToDate(): Promise<boolean> {
    this.beginWhereLoadingBegan();
    const cursor = this.ledger.newest;
    // With topics wanted, their reconciliation does the catching up, and its answer decides
    // whether the connection goes on.
    if (this.subscriptions.desired.size > 0) return this.subscriptions.reconcileSubscriptions();
    // The outcome isn't looked at: if the link broke meanwhile, connectSocket notices by itself.
    if (cursor !== undefined) await resumeFrom(this.link, cursor);
    return true;
  }

  /** Screens load while the first connection is made. Later ones know better where they stopped. */
  private beginWhereLoadingBegan(): void {
    const { ledger, signIn, options } = this;
    // Applies only while nothing has been received and no place was set: a known position is
    // better than a guess by time.
    if (!options.loadingMs || ledger.keptPlace !== undefined || !ledger.isEmpty) return;
    ledger.keptPlace = signIn.loadingSince;
    setTimeout(() => (ledger.keptPlace = undefined), LOADING_MS);
  }

  private createLink(): ConnectionLink {
    // The link is made once and outlives resets, so it holds only the connection, which stays the
    // same, and asks the engine for the rest.
    const { connection } = this;
    return {
      options: () => this.options,
      epoch: () => connection.epoch,
      isOpen: (epoch) => connection.isOpen(epoch),
      isReady: () => this.isConnected(),
      send: (type, payload) => this.channel.send(type, payload),
      receive: (message) => this.receive(message),
      onInLine: () => connection.maybeResetReconnectBackoff(),
      report: (error) => this.report(error),
      abandon: (error) => {
        // Disconnecting comes before the callbacks, so that an owner who asks for a connection in
        // onCatchupFailed isn't cut off again.
        connection.disconnect(error.code, error.message, 1011);
        this.report(error);
        this.options.onCatchupFailed?.(error);
      },
    };
  }
}

/**
 * Only the type is indispensable. Other fields of the wrong kind are removed and the message still
 * counts, so later code can rely on a field being right or absent.
 */
function readMessage(content: unknown): GatewayMessage | undefined {
  if (!isRecord(content) || !text(content["type"])) return undefined;
  for (const field of ["request_id", "event_id", "_topic"])
    if (content[field] !== undefined && !text(content[field])) delete content[field];
  if (content["payload"] !== undefined && !isRecord(content["payload"])) delete content["payload"];
  return content as unknown as GatewayMessage;
}

/**
 * Each part has its own fallback, so a revocation without any payload still yields a code and a
 * message.
 */
function revocationError(payload: GatewayPayload = {}): GatewayError {
  return {
    code: text(payload["code"]) ?? "WS_AUTH_REVOKED",
    message: text(payload["message"]) ?? "Authentication revoked by server",
    details: payload["details"],
  };
}
