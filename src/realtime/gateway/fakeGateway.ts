import { GATEWAY_CAPABILITY, type GatewayEnvelope, type GatewayPayload } from "#protocol/gateway.ts";
import { WsGatewayClient } from "./client.ts";
import type { GatewayClientOptions, WebSocketLike } from "./types.ts";

/** For tests: a server whose every answer the test decides, and a client of it. */

type Answer = { type: string; payload: GatewayPayload } | undefined;
type Answers = Record<string, (message: GatewayEnvelope) => Answer>;

export const ok = (type: string, payload: GatewayPayload = {}): Answer => ({ type: `${type}.ok`, payload });
export const refusal = (code: string, details?: unknown): Answer => ({
  type: "error",
  payload: { code, message: `refused: ${code}`, details },
});
export const silence = (): Answer => undefined;

export class FakeGateway {
  readonly sockets: FakeSocket[] = [];
  readonly received: GatewayEnvelope[] = [];
  /** A server that is down refuses at once; from one that is lost nothing is ever heard. */
  state: "up" | "down" | "lost" = "up";
  readonly answers: Answers = {
    auth: () =>
      ok("auth", {
        organization_ids: ["org-1"],
        organization_id: "org-1",
        transport_capabilities: [GATEWAY_CAPABILITY.FRAGMENTS],
      }),
    subscribe: ({ payload }) =>
      ok("subscribe", {
        boundary_cursors: Object.fromEntries((payload["topics"] as string[]).map((topic) => [topic, "0-1"])),
      }),
    resume: () => ok("resume", { replayed: 0 }),
    ping: () => ({ type: "pong", payload: {} }),
  };

  get socket(): FakeSocket {
    return this.sockets.at(-1)!;
  }

  /** The messages of one type, oldest first. */
  all(type: string): GatewayEnvelope[] {
    return this.received.filter((message) => message.type === type);
  }

  push(message: object): void {
    this.socket.deliver(JSON.stringify(message));
  }

  event(topic: string, id: string, more: object = {}): void {
    this.push({ type: "test.event", _topic: topic, event_id: id, payload: {}, ...more });
  }

  connectClient(options: Partial<GatewayClientOptions> = {}): WsGatewayClient {
    return new WsGatewayClient({
      wsBaseUrl: "ws://gateway.test",
      role: "electron",
      getAuth: () => ({ token: "token-1" }),
      WebSocketImpl: socketsOf(this),
      ...options,
    });
  }
}

/** The sockets in place of the platform's. */
export const socketsOf = (server: FakeGateway) =>
  class extends FakeSocket {
    constructor() {
      super(server);
    }
  };

class FakeSocket implements WebSocketLike {
  readyState = 0;
  binaryType = "";
  closedWith: { code: number | undefined; reason: string | undefined } | undefined;
  private readonly server: FakeGateway;
  private readonly listeners = new Map<string, Set<(event: never) => void>>();

  constructor(server: FakeGateway) {
    this.server = server;
    server.sockets.push(this);
    queueMicrotask(() => {
      if (server.state === "lost") return;
      if (server.state === "down") return this.drop();
      this.readyState = 1;
      this.tell("open", {});
    });
  }

  addEventListener(type: string, listener: (event: never) => void): void {
    this.listeners.set(type, (this.listeners.get(type) ?? new Set()).add(listener));
  }

  removeEventListener(type: string, listener: (event: never) => void): void {
    this.listeners.get(type)?.delete(listener);
  }

  send(text: string): void {
    const message = JSON.parse(text) as GatewayEnvelope;
    this.server.received.push(message);
    const answer = (this.server.answers[message.type] ?? (() => ok(message.type)))(message);
    if (answer)
      queueMicrotask(() => this.deliver(JSON.stringify({ ...answer, request_id: message.request_id })));
  }

  deliver(data: unknown): void {
    this.tell("message", { data });
  }

  /** Closes the socket as of a dead link, whose close event nobody hears. */
  close(code?: number, reason?: string): void {
    this.readyState = 2;
    this.closedWith = { code, reason };
  }

  /** The server's end, or the network's. */
  drop(code = 1006): void {
    this.readyState = 3;
    this.tell("close", { code, reason: "" });
  }

  private tell(type: string, event: object): void {
    for (const listener of this.listeners.get(type) ?? []) listener(event as never);
  }
}
