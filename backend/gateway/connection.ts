import { randomUUID } from "node:crypto";
import {
  GATEWAY_CAPABILITY,
  GATEWAY_CLOSE,
  GATEWAY_ERROR,
  GATEWAY_LIMIT,
  GATEWAY_MESSAGE,
  GATEWAY_TOPIC,
  GATEWAY_VERSION,
  type AuthOkPayload,
  type GatewayEnvelope,
  type GatewayPayload,
  type SubscribeOkPayload,
} from "#protocol/gateway.ts";
import type { WebSocket } from "ws";
import { z } from "zod";
import { readAccessToken } from "../core/accessToken.ts";
import type { Backend } from "../core/backend.ts";
import { ApiFailure } from "../core/failure.ts";
import type { Identity } from "../core/session.ts";
import { SECOND } from "../core/time.ts";
import { toEventId, toPosition, type EventLog } from "./eventLog.ts";
import { organizationStream, userStream, type Hub } from "./hub.ts";
import { AUTH_TIME, MESSAGE_AGE, OUTBOUND_BYTES, SILENCE_TIME } from "./limits.ts";
import { createRateLimit } from "./rateLimit.ts";
import { createReassembly } from "./reassembly.ts";
import { Refusal } from "./refusal.ts";
import { replayAll, replayTopics, type HeardTopic } from "./replay.ts";

const record = z.record(z.string(), z.unknown());
const topic = z.string().min(1).max(200);
const envelope = z.looseObject({
  v: z.literal(GATEWAY_VERSION),
  type: z.string().min(1).max(100),
  request_id: z.string().min(1).max(200),
  ts: z.number(),
  payload: record,
});
const payloads = {
  auth: z.object({ access_token: z.string(), organization_id: z.string().optional() }),
  subscribe: z.object({ topics: z.array(topic).min(1), contexts: z.record(topic, record).optional() }),
  unsubscribe: z.object({ topics: z.array(topic) }),
  resume: z.union([
    z.object({ cursors: z.record(topic, z.string()) }),
    z.object({ cursor: z.string() }),
  ]),
  acknowledge: z.object({ event_id: z.string() }),
};

interface SignedIn {
  who: Identity;
  /** When the token runs out. */
  until: number;
}

interface Subscription extends HeardTopic {
  context: GatewayPayload | undefined;
}

/** One window's socket: who is behind it, what it hears, and how it is answered. */
export class Connection {
  readonly id = randomUUID();
  private readonly backend: Backend;
  private readonly log: EventLog;
  private readonly hub: Hub;
  private readonly socket: WebSocket;
  private readonly openedAt: number;
  private readonly mayAsk: () => boolean;
  private readonly reassemble: (payload: unknown) => string | undefined;
  private readonly topics = new Map<string, Subscription>();
  private signedIn: SignedIn | undefined;
  private heardAt: number;
  /** Client's clock minus ours, as it was at the sign-in. */
  private clockDifference = 0;

  constructor(backend: Backend, log: EventLog, hub: Hub, socket: WebSocket) {
    this.backend = backend;
    this.log = log;
    this.hub = hub;
    this.socket = socket;
    this.openedAt = this.heardAt = backend.now();
    this.mayAsk = createRateLimit(backend.now);
    this.reassemble = createReassembly(backend.now);
  }

  get userId(): string | undefined {
    return this.signedIn?.who.userId;
  }

  get sessionId(): string | undefined {
    return this.signedIn?.who.sessionId;
  }

  /** Sends one message. A client that can't keep up is let go: it comes back and catches up. */
  send(text: string): void {
    if (this.socket.readyState !== this.socket.OPEN) return;
    if (this.socket.bufferedAmount > OUTBOUND_BYTES) this.socket.terminate();
    else this.socket.send(text);
  }

  close(code: number, reason: string): void {
    this.socket.close(code, reason);
  }

  /** Takes one frame. Whatever is wrong with it is answered; the connection lives on. */
  async receive(data: Buffer): Promise<void> {
    this.heardAt = this.backend.now();
    // read from the text, because a refused message isn't parsed
    const requestId = /"request_id":"([^"\\]{1,200})"/.exec(data.toString("utf8", 0, 2_000))?.[1];
    try {
      if (!this.mayAsk()) throw new Refusal(GATEWAY_ERROR.RATE_LIMITED, "too many messages");
      if (data.length > GATEWAY_LIMIT.MESSAGE_BYTES)
        throw new Refusal(GATEWAY_ERROR.MESSAGE_TOO_LARGE, "the message is too large for one frame");
      await this.handle(data.toString("utf8"));
    } catch (error) {
      this.refuse(requestId, error);
    }
  }

  /** Ends what has no right to stay: nobody signed in, the token ran out, or nobody is there any more. */
  check(): void {
    const now = this.backend.now();
    if (this.heardAt < now - SILENCE_TIME) this.socket.terminate();
    else if (this.signedIn ? this.signedIn.until <= now : this.openedAt < now - AUTH_TIME)
      this.close(GATEWAY_CLOSE.TOKEN_EXPIRED, this.signedIn ? "token expired" : "not signed in");
  }

  /** The user belongs to other organisations now. Answers the topics that this ended. */
  reviewRights(): string[] {
    if (!this.signedIn) return [];
    this.hear(GATEWAY_TOPIC.ACCOUNT, undefined);
    const ended = [...this.topics].filter(([name, { context }]) => !this.mayHear(name, context));
    for (const [name] of ended) this.leave(name);
    return ended.map(([name]) => name);
  }

  /** The socket is gone. */
  end(): void {
    for (const name of [...this.topics.keys()]) this.leave(name);
    if (this.signedIn) this.backend.gateway.connectionEnded(this.id);
    this.signedIn = undefined;
  }

  private async handle(text: string, isWhole = false): Promise<void> {
    const message = readEnvelope(text);
    if (message.type === GATEWAY_MESSAGE.FRAGMENT && !isWhole) return this.handleFragment(message);
    if (message.type === GATEWAY_MESSAGE.AUTH) return this.authenticate(message);
    if (message.type === GATEWAY_MESSAGE.PING) return this.answer(message, GATEWAY_MESSAGE.PONG, {});
    const { who, until } = this.signedIn ?? {};
    if (!who || !until) throw new Refusal(GATEWAY_ERROR.UNAUTHENTICATED, "sign in first");
    if (until <= this.backend.now()) return this.check();
    this.checkAge(message);

    const { payload } = message;
    switch (message.type) {
      case GATEWAY_MESSAGE.SUBSCRIBE:
        return this.succeed(message, this.subscribe(payloads.subscribe.parse(payload)));
      case GATEWAY_MESSAGE.UNSUBSCRIBE:
        return this.succeed(message, this.unsubscribe(payloads.unsubscribe.parse(payload).topics));
      case GATEWAY_MESSAGE.RESUME:
        return this.succeed(message, this.resume(who, payloads.resume.parse(payload)));
      case GATEWAY_MESSAGE.ACKNOWLEDGE:
        return this.succeed(message, this.acknowledge(who, payloads.acknowledge.parse(payload).event_id));
      default:
        return this.handOver(who, message);
    }
  }

  private async handleFragment({ payload, request_id }: GatewayEnvelope): Promise<void> {
    let text: string | undefined;
    try {
      text = this.reassemble(payload);
    } catch (error) {
      const reason = error instanceof z.ZodError ? "a piece of a message is malformed" : String(error);
      throw new Refusal(GATEWAY_ERROR.FRAGMENT_INVALID, reason, { request_id });
    }
    if (text === undefined) return;
    // from here on the whole message is answered, not its last piece
    const whole = readEnvelope(text);
    try {
      await this.handle(text, true);
    } catch (error) {
      this.refuse(whole.request_id, error);
    }
  }

  private authenticate(message: GatewayEnvelope): void {
    const { access_token, organization_id } = payloads.auth.parse(message.payload);
    const signedIn = this.identify(access_token);
    if (this.userId !== undefined && this.userId !== signedIn.who.userId)
      throw new Refusal(GATEWAY_ERROR.UNAUTHENTICATED, "somebody else is signed in on this connection");
    const organizationIds = this.backend.sessions.organizationsOf(signedIn.who.userId);
    if (organization_id && !organizationIds.includes(organization_id))
      throw new Refusal(GATEWAY_ERROR.ORGANIZATION_ACCESS_DENIED, "organization access denied");

    this.signedIn = signedIn;
    this.clockDifference = message.ts * SECOND - this.backend.now();
    this.hear(GATEWAY_TOPIC.ACCOUNT, undefined);
    this.answer(message, GATEWAY_MESSAGE.AUTH_OK, {
      organization_ids: organizationIds,
      organization_id: organization_id ?? organizationIds[0] ?? null,
      transport_capabilities: [GATEWAY_CAPABILITY.FRAGMENTS],
    } satisfies AuthOkPayload);
  }

  private identify(token: string): SignedIn {
    const { sessions, secrets } = this.backend;
    try {
      const who = sessions.signedIn({ header: () => `Bearer ${token}` });
      return { who, until: (readAccessToken(secrets, token)?.exp ?? 0) * SECOND };
    } catch (error) {
      if (!(error instanceof ApiFailure)) throw error;
      const code =
        error.code === "TOKEN_EXPIRED"
          ? GATEWAY_ERROR.TOKEN_EXPIRED
          : error.code === "SESSION_REVOKED"
            ? GATEWAY_ERROR.SESSION_REVOKED
            : GATEWAY_ERROR.UNAUTHENTICATED;
      throw new Refusal(code, error.messageIn("en"));
    }
  }

  /** All of the topics or none, so that the client knows what a refusal leaves it with. */
  private subscribe({ topics, contexts = {} }: z.infer<typeof payloads.subscribe>): SubscribeOkPayload {
    const refused = topics.filter((name) => !this.mayHear(name, contexts[name]));
    if (refused.length > 0)
      throw new Refusal(GATEWAY_ERROR.PERMISSION_DENIED, "these topics are not yours to hear", {
        topics: refused,
      });
    const added = topics.filter((name) => !this.topics.has(name));
    const room = GATEWAY_LIMIT.TOPICS - this.topics.size;
    if (added.length > room)
      throw new Refusal(GATEWAY_ERROR.TOO_MANY_TOPICS, "too many topics on one connection", {
        topics: added.slice(room),
      });
    const boundaries = topics.map((name) => [name, toEventId(this.hear(name, contexts[name]))] as const);
    return { topics, boundary_cursors: Object.fromEntries(boundaries) };
  }

  private unsubscribe(topics: string[]): GatewayPayload {
    for (const name of topics) if (name !== GATEWAY_TOPIC.ACCOUNT) this.leave(name);
    return { topics };
  }

  private resume({ userId }: Identity, payload: z.infer<typeof payloads.resume>): GatewayPayload {
    const listener = { userId, send: (text: string) => this.send(text) };
    const answer =
      "cursors" in payload
        ? replayTopics(this.log, listener, this.topics, payload.cursors)
        : replayAll(this.log, listener, this.topics, payload.cursor);
    return { ...answer };
  }

  private acknowledge({ userId }: Identity, eventId: string): GatewayPayload {
    const position = toPosition(eventId);
    if (position === undefined) throw new Refusal(GATEWAY_ERROR.SCHEMA_INVALID, "event_id is no event id");
    this.log.acknowledge(userId, position);
    return {};
  }

  private async handOver(who: Identity, message: GatewayEnvelope): Promise<void> {
    const handler = this.backend.gateway.handlerOf(message.type);
    if (!handler) throw new Refusal(GATEWAY_ERROR.UNKNOWN_TYPE, `nobody answers "${message.type}"`);
    const { payload } = message;
    this.succeed(message, await handler({ who, connectionId: this.id, payload, envelope: message }));
  }

  /** Starts live delivery of a topic, or renews it. Answers its newest event. */
  private hear(name: string, context: GatewayPayload | undefined): number {
    this.leave(name);
    const streams = this.streamsOf(name);
    const liveFrom = Math.max(...streams.map((stream) => this.log.newestOf(stream)));
    for (const stream of streams) this.hub.join(stream, this);
    this.topics.set(name, { streams, liveFrom, context });
    return liveFrom;
  }

  private leave(name: string): void {
    for (const stream of this.topics.get(name)?.streams ?? []) this.hub.leave(stream, this);
    this.topics.delete(name);
  }

  private streamsOf(name: string): string[] {
    if (name !== GATEWAY_TOPIC.ACCOUNT || this.userId === undefined) return [name];
    const organizations = this.backend.sessions.organizationsOf(this.userId);
    return [userStream(this.userId), ...organizations.map(organizationStream)];
  }

  private mayHear(name: string, context: GatewayPayload | undefined): boolean {
    if (name === GATEWAY_TOPIC.ACCOUNT) return true;
    return this.signedIn !== undefined && this.backend.gateway.mayHear(this.signedIn.who, name, context);
  }

  /** Judged by the client's own clock, which may be wrong as long as it runs. */
  private checkAge({ ts }: GatewayEnvelope): void {
    const builtAt = ts * SECOND - this.clockDifference;
    if (Math.abs(this.backend.now() - builtAt) > MESSAGE_AGE)
      throw new Refusal(GATEWAY_ERROR.SCHEMA_INVALID, "the message is too old", { field: "ts" });
  }

  private succeed(message: GatewayEnvelope, payload: object): void {
    this.answer(message, `${message.type}.ok`, payload);
  }

  private answer({ request_id }: GatewayEnvelope, type: string, payload: object): void {
    this.write(type, request_id, payload);
  }

  private refuse(requestId: string | undefined, error: unknown): void {
    this.write(GATEWAY_MESSAGE.ERROR, requestId, describe(error));
  }

  private write(type: string, requestId: string | undefined, payload: object): void {
    const ts = Math.floor(this.backend.now() / SECOND);
    this.send(JSON.stringify({ v: GATEWAY_VERSION, type, request_id: requestId, ts, payload }));
  }
}

function readEnvelope(text: string): GatewayEnvelope {
  let content: unknown;
  try {
    content = JSON.parse(text);
  } catch {
    throw new Refusal(GATEWAY_ERROR.SCHEMA_INVALID, "the message is not JSON");
  }
  return envelope.parse(content) as unknown as GatewayEnvelope;
}

function describe(error: unknown) {
  if (error instanceof Refusal) {
    const { code, message, details } = error;
    return { code, message, ...(details && { details }) };
  }
  if (error instanceof ApiFailure) return { code: error.code, message: error.messageIn("en") };
  if (error instanceof z.ZodError) {
    const field = error.issues[0]?.path.join(".") ?? "";
    return { code: GATEWAY_ERROR.SCHEMA_INVALID, message: "the message is malformed", details: { field } };
  }
  console.error("[backend] gateway request failed:", error);
  return { code: GATEWAY_ERROR.INTERNAL, message: "something went wrong" };
}
