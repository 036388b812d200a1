/*
 * Answers the frames of one WebSocket and ends the socket when it may no longer stay. A frame
 * passes the rate and size limits, is read as an envelope, and goes to `handle`, by way of
 * `collect` if it is a fragment; failures on this path are thrown and become error answers. Until
 * `authenticate` has set `signedIn`, only pings and sign-ins are served. That one field holds the
 * user, the token's end, the topics and the clock difference, and `check`, `reviewRights` and
 * `end` work on it from outside the message path.
 */
import { randomUUID } from "node:crypto";
import {
  GATEWAY_CAPABILITY,
  GATEWAY_CLOSE,
  GATEWAY_ERROR,
  GATEWAY_LIMIT,
  GATEWAY_MESSAGE,
  GATEWAY_VERSION,
  type AuthOkPayload,
  type GatewayEnvelope,
} from "#protocol/gateway.ts";
import type { WebSocket } from "ws";
import type { Backend } from "../core/backend.ts";
import { ApiFailure } from "../core/failure.ts";
import type { EndOfSession, Identity, TokenHolder } from "../core/session.ts";
import { SECOND } from "../core/time.ts";
import { type EventLog, placeAt } from "./eventLog.ts";
import type { Hub } from "./hub.ts";
import { AUTH_TIME, MESSAGE_AGE, OUTBOUND_BYTES, SILENCE_TIME } from "./limits.ts";
import { describeFailure, findRequestId, payloads, readEnvelope } from "./messages.ts";
import { createRateLimit } from "./rateLimit.ts";
import { createReassembly } from "./reassembly.ts";
import { Refusal } from "./refusal.ts";
import { TopicsHeard } from "./topicsHeard.ts";

interface SignedIn extends TokenHolder {
  topics: TopicsHeard;
  /** The client's clock minus ours. It may be wrong as long as it runs. */
  clockDifference: number;
}

/** One window's socket: who is behind it, and how its messages are answered. */
export class Connection {
  private readonly id = randomUUID();
  private readonly backend: Backend;
  private readonly log: EventLog;
  private readonly hub: Hub;
  private readonly socket: WebSocket;
  private readonly openedAt: number;
  private readonly mayAsk: () => boolean;
  /**
   * Gives nothing until the last piece is in, then the text of the whole message.
   */
  private readonly reassemble: (payload: unknown) => string | undefined;
  /**
   * Empty before the first sign-in and again after `end`.
   */
  private signedIn: SignedIn | undefined;
  private heardAt: number;

  constructor(backend: Backend, log: EventLog, hub: Hub, socket: WebSocket) {
    this.backend = backend;
    this.log = log;
    this.hub = hub;
    this.socket = socket;
    // Counts the opening as a sign of life, so a window that never speaks is timed from here.
    this.openedAt = this.heardAt = backend.now();
    this.mayAsk = createRateLimit(backend.now);
    this.reassemble = createReassembly(backend.now);
  }

  get who(): Identity | undefined {
    return this.signedIn?.who;
  }

  /** Takes one frame. Whatever is wrong with it is answered; the connection lives on. */
  async receive(data: Buffer): Promise<void> {
    // Set before any check, so a refused frame still proves that somebody is there.
    this.heardAt = this.backend.now();
    try {
      // The cheap checks come first: a frame over a limit is never parsed.
      if (!this.mayAsk()) throw new Refusal(GATEWAY_ERROR.RATE_LIMITED, "too many messages");
      if (data.length > GATEWAY_LIMIT.MESSAGE_BYTES)
        throw new Refusal(GATEWAY_ERROR.MESSAGE_TOO_LARGE, "the message is too large for one frame");
      const message = readEnvelope(data.toString("utf8"));
      // The `await` keeps a rejected promise inside this `try`; without it the failure would get
      // past the answer below.
      await (message.type === GATEWAY_MESSAGE.FRAGMENT ? this.collect(message) : this.handle(message));
    } catch (error) {
      // Searches the raw frame for the id, because the failure may have come before there was an
      // envelope.
      this.answer(findRequestId(data), GATEWAY_MESSAGE.ERROR, describeFailure(error));
    }
  }

  /** A client that can't keep up is let go: it comes back and catches up. */
  send(text: string): void {
    // Handlers finish in their own time, so an answer may come when the socket is already closing.
    // It is dropped.
    if (this.socket.readyState !== this.socket.OPEN) return;
    // Terminated and not closed, because a close would first wait for the very backlog that the
    // client isn't taking.
    if (this.socket.bufferedAmount > OUTBOUND_BYTES) this.socket.terminate();
    else this.socket.send(text);
  }

  /** Ends what has no right to stay: the token ran out, nobody signed in, or nobody is there any more. */
  check(): void {
    const now = this.backend.now();
    // Silence is tested first: a peer that is gone would not answer a closing handshake.
    if (this.heardAt < now - SILENCE_TIME) this.socket.terminate();
    else if (this.signedIn && this.signedIn.until <= now)
      this.socket.close(GATEWAY_CLOSE.TOKEN_EXPIRED, "token expired");
    else if (!this.signedIn && this.openedAt < now - AUTH_TIME)
      this.socket.close(GATEWAY_CLOSE.AUTH_TIMEOUT, "not signed in");
  }

  /** The sign-in ended elsewhere. */
  revoke(why: EndOfSession): void {
    const code = why === "copied" ? GATEWAY_ERROR.TOKEN_EXPIRED : GATEWAY_ERROR.SESSION_REVOKED;
    const payload = { code, message: "You have been signed out." };
    // Has to go out before the close, since `send` drops whatever comes after it.
    this.answer(undefined, GATEWAY_MESSAGE.AUTH_REVOKE, payload);
    this.socket.close(1000, "signed out");
  }

  restart(): void {
    this.socket.close(GATEWAY_CLOSE.RESTARTING, "restarting");
  }

  /** Ends the topics that the user may no longer hear, of all or of one kind, and says so. */
  reviewRights(topic?: string): void {
    // Without a sign-in there are no topics, and the loop has nothing to do.
    for (const ended of this.signedIn?.topics.reviewRights(topic) ?? [])
      this.tell({ type: GATEWAY_MESSAGE.TOPIC_ENDED, _topic: ended });
  }

  /** The socket is gone. */
  end(): void {
    // Makes a second call harmless, and spares the gateway the end of a connection that never
    // signed in.
    if (!this.signedIn) return;
    this.signedIn.topics.end();
    this.signedIn = undefined;
    this.backend.gateway.connectionEnded(this.id);
  }

  /** A piece of a message. The last one brings the answer to the whole, under the whole message's id. */
  private async collect({ payload }: GatewayEnvelope): Promise<void> {
    const text = this.reassemble(payload);
    if (text === undefined) return;
    // Outside the `try`: if the whole can't be read, it has no id of its own, and `receive`
    // answers under that of the last piece.
    const message = readEnvelope(text);
    try {
      await this.handle(message);
    } catch (error) {
      this.answer(message.request_id, GATEWAY_MESSAGE.ERROR, describeFailure(error));
    }
  }

  private async handle(message: GatewayEnvelope): Promise<void> {
    const { type, payload, request_id: requestId } = message;
    // Ping and sign-in come before the test for a sign-in, and before the age check, because they
    // are what sets the clock difference.
    if (type === GATEWAY_MESSAGE.PING) return this.answerPing(message);
    if (type === GATEWAY_MESSAGE.AUTH) return this.authenticate(message);
    if (!this.signedIn) throw new Refusal(GATEWAY_ERROR.UNAUTHENTICATED, "sign in first");
    const { who, topics, until } = this.signedIn;
    // `check` closes the socket with the code for an expired token; the message itself gets no
    // answer.
    if (until <= this.backend.now()) return this.check();
    this.checkAge(message, this.signedIn);

    const succeed = (result: object) => this.answer(requestId, `${type}.ok`, result);
    switch (type) {
      case GATEWAY_MESSAGE.SUBSCRIBE:
        return succeed(topics.subscribe(payloads.subscribe.parse(payload)));
      case GATEWAY_MESSAGE.UNSUBSCRIBE:
        return succeed(topics.unsubscribe(payloads.unsubscribe.parse(payload).topics));
      case GATEWAY_MESSAGE.RESUME:
        return succeed(topics.resume(payloads.resume.parse(payload)));
    }
    // Types that the switch doesn't know belong to handlers registered with the gateway.
    const handler = this.backend.gateway.handlerOf(type);
    if (!handler) throw new Refusal(GATEWAY_ERROR.UNKNOWN_TYPE, `nobody answers "${type}"`);
    succeed(await handler({ who, connectionId: this.id, payload, envelope: message }));
  }

  /** Again on the same connection, it puts a renewed token in place of the old one. */
  private authenticate({ payload, request_id, ts }: GatewayEnvelope): void {
    const { access_token, organization_id, loading_ms } = payloads.auth.parse(payload);
    const { who, until } = this.identify(access_token);
    // The tests all come before `signedIn` is replaced, so a failed renewal leaves the old sign-in
    // as it was.
    if (this.who && this.who.userId !== who.userId)
      throw new Refusal(GATEWAY_ERROR.UNAUTHENTICATED, "somebody else is signed in on this connection");
    const organizationIds = this.backend.sessions.organizationsOf(who.userId);
    if (organization_id && !organizationIds.includes(organization_id))
      throw new Refusal(GATEWAY_ERROR.ORGANIZATION_ACCESS_DENIED, "organization access denied");

    // A renewal keeps the topics, so the client needn't subscribe again.
    const topics = this.signedIn?.topics ?? new TopicsHeard(this.backend, this.log, this.hub, who, this);
    // With `ts` 1,000 and our clock at 998,500 ms the difference is 1,500.
    this.signedIn = { who, until, topics, clockDifference: ts * SECOND - this.backend.now() };
    // `loading_since` is reckoned back from our own clock by the time the client spent loading, so
    // a wrong client clock doesn't shift it.
    this.answer(request_id, GATEWAY_MESSAGE.AUTH_OK, {
      organization_ids: organizationIds,
      organization_id: organization_id ?? organizationIds[0] ?? null,
      transport_capabilities: [GATEWAY_CAPABILITY.FRAGMENTS],
      loading_since: placeAt(this.backend.now() - loading_ms),
    } satisfies AuthOkPayload);
  }

  private identify(token: string): TokenHolder {
    try {
      return this.backend.sessions.holderOf(token);
    } catch (error) {
      // Other errors are no verdict on the token and go on unchanged.
      if (!(error instanceof ApiFailure)) throw error;
      throw new Refusal(AUTH_FAILURES[error.code] ?? GATEWAY_ERROR.UNAUTHENTICATED, error.messageIn("en"));
    }
  }

  /** Pings leave the moment they are made, so they tell when a clock has been set. */
  private answerPing({ request_id, ts }: GatewayEnvelope): void {
    // Before the sign-in there is nowhere to keep the difference; `authenticate` measures it
    // itself.
    if (this.signedIn) this.signedIn.clockDifference = ts * SECOND - this.backend.now();
    this.answer(request_id, GATEWAY_MESSAGE.PONG, {});
  }

  private checkAge({ ts }: GatewayEnvelope, { clockDifference }: SignedIn): void {
    // Puts `ts` on our clock first. With a difference of 1,500, `ts` 1,010 means 1,008,500 ms; at
    // 1,009,000 the message is 500 ms old.
    const age = this.backend.now() - (ts * SECOND - clockDifference);
    // The absolute value also refuses messages from too far in the future.
    if (Math.abs(age) > MESSAGE_AGE)
      throw new Refusal(GATEWAY_ERROR.SCHEMA_INVALID, "the message is too old", { field: "ts" });
  }

  private answer(requestId: string | undefined, type: string, payload: object): void {
    // An undefined id disappears in `JSON.stringify`, so such a message carries no `request_id`.
    this.tell({ type, request_id: requestId, payload });
  }

  private tell(message: { type: string; [field: string]: unknown }): void {
    const ts = Math.floor(this.backend.now() / SECOND);
    this.send(JSON.stringify({ v: GATEWAY_VERSION, ts, ...message }));
  }
}

/**
 * A code that isn't listed here becomes UNAUTHENTICATED in `identify`.
 */
const AUTH_FAILURES: Record<string, Refusal["code"]> = {
  TOKEN_EXPIRED: GATEWAY_ERROR.TOKEN_EXPIRED,
  SESSION_REVOKED: GATEWAY_ERROR.SESSION_REVOKED,
};
