import { randomUUID } from "node:crypto";
import { IM_CHANNEL, IM_DISCONNECT, IM_ERROR, IM_RESUBSCRIBE, IM_UNSUBSCRIBED } from "#protocol/im.ts";
import type { WebSocket } from "ws";
import { z } from "zod";
import type { Backend } from "../core/backend.ts";
import { ApiFailure } from "../core/failure.ts";
import type { Identity, TokenHolder } from "../core/session.ts";
import { SECOND } from "../core/time.ts";
import type { Channels, ClientInfo, Hearer, Position } from "./channels.ts";
import { type Command, readCommands } from "./commands.ts";
import { CHANNELS, OUTBOUND_BYTES, PING_EVERY, PUSH_PAUSE, RENEWAL_TIME, SIGN_IN_TIME } from "./limits.ts";

/** Answers a request with an error. The connection lives on. */
class Refusal extends Error {
  readonly error: (typeof IM_ERROR)[keyof typeof IM_ERROR];
  constructor(error: Refusal["error"]) {
    super(error.message);
    this.error = error;
  }
}

/** Who is connected at all. */
interface People {
  hasCome(connection: Connection): void;
  /** The people who belong to a channel, by connection. */
  thereIn(channel: string): Record<string, ClientInfo>;
}

/** One window's socket: who is behind it, and what it hears. */
export class Connection implements Hearer {
  readonly info: ClientInfo = { client: randomUUID(), user: "" };
  private readonly backend: Backend;
  private readonly channels: Channels;
  private readonly socket: WebSocket;
  private readonly people: People;
  private readonly openedAt: number;
  private readonly heard = new Set<string>();
  private signedIn: TokenHolder | undefined;
  private hasAnswered = true;
  /** What was pushed shortly after the last frame. */
  private waiting = new Array<string>();
  private pause: NodeJS.Timeout | undefined;

  constructor(backend: Backend, channels: Channels, socket: WebSocket, people: People) {
    this.backend = backend;
    this.channels = channels;
    this.socket = socket;
    this.people = people;
    this.openedAt = backend.now();
  }

  get who(): Identity | undefined {
    return this.signedIn?.who;
  }

  /** Takes one frame, which may hold several requests. */
  receive(data: Buffer): void {
    this.hasAnswered = true;
    const commands = readCommands(data.toString("utf8"));
    if (!commands) return this.close(IM_DISCONNECT.BAD_REQUEST);
    for (const command of commands) {
      if (this.socket.readyState !== this.socket.OPEN) return;
      // an empty one only answers a ping
      if (command.id !== undefined) this.answer(command.id, command);
    }
  }

  /** The first message goes out at once. Those that follow it closely share a frame, one a line: frames cost most. */
  push(message: string): void {
    if (this.pause) return void this.waiting.push(message);
    this.send(message);
    this.pause = setTimeout(() => this.endPause(), PUSH_PAUSE);
  }

  ping(): void {
    if (!this.hasAnswered) return this.socket.terminate();
    this.hasAnswered = false;
    this.send("{}");
  }

  hears(channel: string): boolean {
    return this.heard.has(channel);
  }

  /** Ends what has no right to stay: the token ran out, or nobody signed in. */
  check(): void {
    const now = this.backend.now();
    if (this.signedIn && this.signedIn.until <= now) this.close(IM_DISCONNECT.EXPIRED);
    else if (!this.signedIn && this.openedAt < now - SIGN_IN_TIME) this.close(IM_DISCONNECT.STALE);
  }

  /** The sign-in ended elsewhere. */
  revoke(): void {
    this.close(IM_DISCONNECT.INVALID_TOKEN);
  }

  /** Ends those of the channels that the user may no longer hear. */
  reviewRights(channels: Iterable<string> = this.heard): void {
    const { who } = this;
    if (!who) return;
    for (const channel of channels) {
      if (this.isOwn(channel) || this.backend.messaging.mayHear(who, channel)) continue;
      this.leave(channel);
      this.push(JSON.stringify({ push: { channel, unsubscribe: IM_UNSUBSCRIBED } }));
    }
  }

  /** Has the client ask again who is there: other people belong to the channel now. */
  startOver(channel: string): void {
    if (!this.heard.has(channel)) return;
    this.leave(channel);
    this.push(JSON.stringify({ push: { channel, unsubscribe: IM_RESUBSCRIBE } }));
  }

  /** The socket is gone. */
  end(): void {
    for (const channel of this.heard) this.leave(channel);
    this.signedIn = undefined;
    clearTimeout(this.pause);
  }

  private answer(id: number, command: Command): void {
    const message = this.resultOf(id, command);
    // an answer must not overtake what happened before it
    this.sendWaiting();
    this.send(JSON.stringify(message));
  }

  private resultOf(id: number, command: Command): object {
    try {
      return { id, ...this.handle(command) };
    } catch (error) {
      return { id, error: errorOf(error) };
    }
  }

  /** The answer stands under the request's own name. */
  private handle({ connect, subscribe, unsubscribe, presence, refresh }: Command): object {
    if (connect) return { connect: this.connect(connect) };
    if (!this.who) throw new Refusal(IM_ERROR.UNAUTHORIZED);
    if (subscribe) return { subscribe: this.subscribe(this.who, subscribe) };
    if (unsubscribe) return { unsubscribe: this.leave(unsubscribe.channel) };
    if (presence) return { presence: this.presence(presence.channel) };
    if (refresh) return { refresh: this.renew(this.who, refresh.token) };
    throw new Refusal(IM_ERROR.METHOD_NOT_FOUND);
  }

  private connect({ token, data, subs }: NonNullable<Command["connect"]>): object {
    if (this.signedIn) throw new Refusal(IM_ERROR.BAD_REQUEST);
    // the data is fresh with every connection, the other one may be from the first
    this.signedIn = this.backend.sessions.holderOf(data?.token ?? token ?? "");
    this.info.user = this.signedIn.who.userId;
    const own = IM_CHANNEL.user(this.info.user);
    this.people.hasCome(this);
    return {
      ...this.info,
      version: "",
      session: this.info.client,
      ping: PING_EVERY / SECOND,
      pong: true,
      ...this.lifetime(),
      subs: { [own]: this.join(own, subs?.[own]) },
    };
  }

  private subscribe(who: Identity, request: NonNullable<Command["subscribe"]>): object {
    const { channel, join_leave: joinLeave } = request;
    if (this.heard.has(channel)) throw new Refusal(IM_ERROR.ALREADY_SUBSCRIBED);
    if (this.heard.size >= CHANNELS) throw new Refusal(IM_ERROR.LIMIT_EXCEEDED);
    if (!this.backend.messaging.mayHear(who, channel)) throw new Refusal(IM_ERROR.PERMISSION_DENIED);
    return this.join(channel, request, joinLeave);
  }

  private join(channel: string, request: Partial<Position> & { recover?: boolean } = {}, joinLeave = false) {
    const { recover, offset = 0, epoch = "" } = request;
    this.heard.add(channel);
    return this.channels.join(channel, this, { joinLeave, ...(recover && { since: { offset, epoch } }) });
  }

  private leave(channel: string): object {
    if (this.heard.delete(channel)) this.channels.leave(channel, this);
    return {};
  }

  private presence(channel: string): object {
    if (!this.heard.has(channel)) throw new Refusal(IM_ERROR.PERMISSION_DENIED);
    return { presence: this.people.thereIn(channel) };
  }

  private renew({ userId }: Identity, token: string): object {
    const renewed = this.backend.sessions.holderOf(token);
    if (renewed.who.userId !== userId) throw new Refusal(IM_ERROR.UNAUTHORIZED);
    this.signedIn = renewed;
    return { client: this.info.client, ...this.lifetime() };
  }

  /** Asks the client to renew its token in time. */
  private lifetime() {
    const left = (this.signedIn?.until ?? 0) - RENEWAL_TIME - this.backend.now();
    return { expires: true, ttl: Math.max(1, Math.floor(left / SECOND)) };
  }

  private isOwn(channel: string): boolean {
    return channel === IM_CHANNEL.user(this.info.user);
  }

  private close({ code, reason }: { code: number; reason: string }): void {
    this.socket.close(code, reason);
  }

  /** A client that can't keep up is let go: it comes back and catches up. */
  private send(frame: string): void {
    if (this.socket.readyState !== this.socket.OPEN) return;
    if (this.socket.bufferedAmount > OUTBOUND_BYTES) this.socket.terminate();
    else this.socket.send(frame);
  }

  private endPause(): void {
    this.pause = this.waiting.length > 0 ? setTimeout(() => this.endPause(), PUSH_PAUSE) : undefined;
    this.sendWaiting();
  }

  private sendWaiting(): void {
    if (this.waiting.length > 0) this.send(this.waiting.splice(0).join("\n"));
  }
}

function errorOf(error: unknown): object {
  if (error instanceof Refusal) return error.error;
  if (error instanceof ApiFailure)
    return error.code === "TOKEN_EXPIRED" ? IM_ERROR.TOKEN_EXPIRED : IM_ERROR.UNAUTHORIZED;
  if (error instanceof z.ZodError) return IM_ERROR.BAD_REQUEST;
  console.error("[backend] messaging request failed:", error);
  return IM_ERROR.INTERNAL;
}
