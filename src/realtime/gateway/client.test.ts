/*
 * Drives the gateway client against a fake server and a fake clock, so that minutes of retries and
 * pings pass at once. Tests script the server by replacing entries in `server.answers`, by setting
 * `server.state`, or by pushing frames into the current socket; then they check what the client
 * sent, how many sockets it opened and what its listeners heard. The number of sockets is the
 * usual evidence of a reconnect, since every new link adds one. A promise that depends on a
 * timeout must be awaited only after the clock was moved, or the test would hang.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { GATEWAY_ERROR, type GatewayMessage } from "#protocol/gateway.ts";
import { FakeGateway, ok, refusal, silence } from "./fakeGateway.ts";
import type { GatewayClientOptions } from "./types.ts";

/**
 * Renewed before each test, so changed answers and counted sockets don't leak into the next one.
 */
let server: FakeGateway;

beforeEach(() => {
  // Has to come before any client exists: timers that were set on the real clock wouldn't move
  // with advanceTimersByTimeAsync.
  vi.useFakeTimers();
  for (const level of ["info", "warn", "error"] as const) vi.spyOn(console, level).mockReturnValue();
  server = new FakeGateway();
});
afterEach(() => vi.useRealTimers());

/** Lets everything happen that needs no time. */
const settle = () => vi.advanceTimersByTimeAsync(0);

/**
 * `events` collects whatever reaches a listener without a topic. `ids` reads it at the time of the
 * call, and a message without an event_id shows up as undefined.
 */
function connect(options: Partial<GatewayClientOptions> = {}) {
  const client = server.connectClient(options);
  const events = new Array<GatewayMessage>();
  client.addListener((message) => void events.push(message));
  return { client, events, ids: () => events.map((event) => event.event_id) };
}

describe("signing in", () => {
  it("opens one connection for requests that come together, and sends them in order", async () => {
    // Nobody calls connect() here: the first request opens the link itself, and the second joins
    // it instead of opening another.
    const { client } = connect();
    const results = await Promise.all([client.request("a"), client.request("b")]);
    expect(results.map(({ ok: isOk }) => isOk)).toEqual([true, true]);
    expect(server.sockets).toHaveLength(1);
    expect(server.received.map(({ type }) => type)).toEqual(["auth", "a", "b"]);
  });

  it.each([
    { name: "goes on with a renewed token, while requests are under way", isTaken: true },
    { name: "starts over where the server takes the new token only there", isTaken: false },
  ])("$name", async ({ isTaken }) => {
    // getAuth reads this variable at each call, so assigning it is all it takes to give the client
    // a new token.
    let token = "token-1";
    const { client } = connect({ getAuth: () => ({ token }) });
    server.answers["slow"] = silence;
    await client.connect();
    const waiting = client.request("slow");
    await settle();
    token = "token-2";
    const { auth } = server.answers;
    // Set after the first sign-in went through. When isTaken is false, the first socket refuses
    // token-2, and only with a second socket does the usual answer return; hence one socket or two
    // below.
    server.answers["auth"] = (message) =>
      isTaken || server.sockets.length > 1 ? auth!(message) : refusal(GATEWAY_ERROR.UNAUTHENTICATED);
    expect((await client.request("next")).ok).toBe(true);
    expect(server.all("auth")[1]!.payload["access_token"]).toBe("token-2");
    expect(server.sockets).toHaveLength(isTaken ? 1 : 2);

    // The late answer to the request sent under token-1. On the same socket it still completes
    // that request; after a change of sockets the request has already ended with WS_AUTH_CHANGED.
    server.push({ type: "slow.ok", request_id: server.all("slow")[0]!.request_id });
    expect(await waiting).toMatchObject(isTaken ? { ok: true } : { error: { code: "WS_AUTH_CHANGED" } });
  });

  it.each([
    { name: "a token that counts for nothing", answer: refusal(GATEWAY_ERROR.UNAUTHENTICATED), told: "auth" },
    {
      name: "a refused organisation",
      answer: refusal(GATEWAY_ERROR.ORGANIZATION_ACCESS_DENIED),
      told: "org",
    },
    { name: "a fault of the server", answer: refusal(GATEWAY_ERROR.INTERNAL), told: "error", returns: true },
    { name: "no answer", answer: undefined, told: "error", returns: true },
    {
      name: "an expired token without a successor",
      answer: refusal(GATEWAY_ERROR.TOKEN_EXPIRED),
      told: "auth",
    },
  ])("after $name it tells the right one and comes back only where that helps", async (refused) => {
    // Every attempt gets the same answer, so a client that comes back may report again; that is
    // why only told[0] is compared below.
    server.answers["auth"] = () => refused.answer;
    const told = new Array<string>();
    const { client } = connect({
      refreshAuth: async () => null,
      onAuthFailed: () => void told.push("auth"),
      onOrganizationAccessDenied: () => void told.push("org"),
      onError: () => void told.push("error"),
    });
    const connected = client.connect();
    // Long enough for an unanswered sign-in to time out. The promise is awaited afterwards because
    // nothing else moves the clock.
    await vi.advanceTimersByTimeAsync(30_000);
    expect(await connected).toBe(false);
    expect(told[0]).toBe(refused.told);
    await vi.advanceTimersByTimeAsync(2_000);
    expect(server.sockets.length > 1).toBe(refused.returns ?? false);
  });

  it("renews an expired token instead of giving up the sign-in", async () => {
    let token = "old";
    server.answers["auth"] = ({ payload }) =>
      payload["access_token"] === "old" ? refusal(GATEWAY_ERROR.TOKEN_EXPIRED) : ok("auth");
    // The first renewal throws, which leaves open whether the sign-in still counts: connect()
    // gives false, but another attempt follows within a second. The second renewal also sets
    // `token`, so getAuth and refreshAuth agree from then on.
    const refreshAuth = vi
      .fn()
      .mockRejectedValueOnce(new Error("no network"))
      .mockImplementation(async () => ({ token: (token = "new") }));
    const onAuthFailed = vi.fn();
    const { client } = connect({ getAuth: () => ({ token }), refreshAuth, onAuthFailed });
    expect(await client.connect()).toBe(false);
    await vi.advanceTimersByTimeAsync(1_000);
    expect(client.isConnected()).toBe(true);
    expect(onAuthFailed).not.toHaveBeenCalled();
  });

  it("takes the refusal of one organisation for nothing against the next", async () => {
    let organizationId = "left";
    server.answers["auth"] = ({ payload }) => {
      if (payload["organization_id"] !== "left") return ok("auth");
      // The organisation changes while the sign-in for "left" is still being answered. The refusal
      // that follows therefore concerns an organisation nobody asks for any more, and mustn't be
      // reported.
      organizationId = "entered";
      void client.connect();
      return refusal(GATEWAY_ERROR.ORGANIZATION_ACCESS_DENIED);
    };
    const onOrganizationAccessDenied = vi.fn();
    const getAuth = () => ({ token: "token-1", organizationId });
    const { client } = connect({ getAuth, onOrganizationAccessDenied });
    await client.connect();
    await vi.advanceTimersByTimeAsync(1_000);
    expect(client.isConnected()).toBe(true);
    expect(onOrganizationAccessDenied).not.toHaveBeenCalled();
  });

  it("stays away after a revocation until there is another sign-in", async () => {
    let token = "token-1";
    const onAuthFailed = vi.fn();
    const { client, events } = connect({ getAuth: () => ({ token }), onAuthFailed });
    await client.connect();
    server.push({ type: "auth.revoke", payload: { code: "SIGNED_OUT" } });
    await vi.advanceTimersByTimeAsync(60_000);
    expect(onAuthFailed).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ code: "SIGNED_OUT" }));
    expect(events.map(({ type }) => type)).toEqual(["auth.revoke"]);
    // The revoked token is remembered: the same one is turned down even when connect() is called
    // outright, and only a different one lifts the block.
    expect(await client.connect()).toBe(false);
    token = "token-2";
    expect(await client.connect()).toBe(true);
  });
});

describe("the link", () => {
  const delays = (options: Partial<GatewayClientOptions> = {}) => {
    const found = new Array<number>();
    // At 0.5 the random factor in backoffDelay is 0.5 + 0.5 = 1, so the delays come out as exact
    // numbers.
    vi.spyOn(Math, "random").mockReturnValue(0.5);
    return { found, ...connect({ ...options, onReconnecting: (_, delay) => void found.push(delay) }) };
  };

  it("is tried again ever more slowly, and soon again once it has held", async () => {
    const { client, found } = delays();
    await client.connect();
    server.state = "down";
    server.socket.drop();
    // Attempts fail after 500, 1,500, 3,500 and 7,500 ms, each planning the next; the fifth delay
    // of 8,000 ms ends at 15,500, within the second stretch of 8,000.
    await vi.advanceTimersByTimeAsync(8_000);
    expect(found).toEqual([500, 1_000, 2_000, 4_000, 8_000]);
    server.state = "up";
    await vi.advanceTimersByTimeAsync(8_000);
    expect(client.isConnected()).toBe(true);

    // The link has held for only 500 ms by now, too short to start the count over, so the delay
    // doubles once more. After the 3,000 ms further down it has held long enough and begins at 500
    // again.
    server.socket.drop();
    expect(found.at(-1)).toBe(16_000);
    await vi.advanceTimersByTimeAsync(16_000 + 3_000);
    server.socket.drop();
    expect(found.at(-1)).toBe(500);
  });

  it("is given up when it stops answering, without waiting for the platform to notice", async () => {
    const { client } = connect();
    const onReconnected = vi.fn();
    client.onReconnectedEvent(onReconnected);
    await client.connect();
    await vi.advanceTimersByTimeAsync(5_000);
    // The socket stays open and reports no fault; the missing answer to a ping is the only sign
    // that it is dead.
    server.answers["ping"] = silence;
    // Moves the wall clock back an hour without firing timers. A timeout reckoned with Date.now()
    // would take the ping for one from the future and wait far too long.
    vi.setSystemTime(Date.now() - 3_600_000);
    await vi.advanceTimersByTimeAsync(60_000);
    expect(server.sockets.length).toBeGreaterThan(1);
    expect(onReconnected).toHaveBeenCalled();
  });

  it("is kept while it delivers, however late the answer to a ping comes", async () => {
    const { client } = connect();
    await client.connect();
    server.answers["ping"] = silence;
    // For 100 seconds no ping is answered, but an event comes every 10 seconds, and any delivery
    // counts as a sign of life.
    for (let count = 0; count < 10; count++) {
      await vi.advanceTimersByTimeAsync(10_000);
      server.event("t", `${count}-0`);
    }
    expect(server.sockets).toHaveLength(1);
  });

  it.each(["auth", "subscribe"])("is opened anew when it dies before the answer to %s", async (type) => {
    const { client } = connect({ initialTopics: ["own"] });
    // The first socket answers neither this message nor pings, while later sockets answer both.
    // The initial topic makes sure that there is a subscribe to leave unanswered.
    for (const dead of [type, "ping"]) {
      const answer = server.answers[dead]!;
      server.answers[dead] = (message) => (server.sockets.length > 1 ? answer(message) : undefined);
    }
    void client.connect();
    await vi.advanceTimersByTimeAsync(16_000);
    expect(client.isConnected()).toBe(true);
  });

  it("is opened anew at once when the user asks, though an attempt hangs", async () => {
    const { client } = connect();
    const { auth } = server.answers;
    server.answers["auth"] = silence;
    void client.connect();
    // Lets the sign-in reach the server and go unanswered before the usual answer is put back;
    // otherwise the attempt wouldn't hang.
    await settle();
    server.answers["auth"] = auth!;
    expect(await client.forceReconnect()).toBe(true);
  });

  it("is tried again when it never opens", async () => {
    server.state = "lost";
    const { client } = connect();
    const connected = client.connect();
    await vi.advanceTimersByTimeAsync(10_000);
    expect(await connected).toBe(false);
    server.state = "up";
    await vi.advanceTimersByTimeAsync(1_000);
    expect(client.isConnected()).toBe(true);
  });

  it("stays closed when closed on purpose, and then comes back with its topics", async () => {
    const { client, ids } = connect();
    await client.connect();
    await client.subscribe(["t"]);
    server.event("t", "5-0");
    client.close();
    await vi.advanceTimersByTimeAsync(60_000);
    expect(server.sockets).toHaveLength(1);

    // The topic has moved on to 7-0 while the client last saw 5-0. It has to ask for the
    // difference from its own cursor, which therefore must outlive close().
    server.answers["subscribe"] = () => ok("subscribe", { boundary_cursors: { t: "7-0" } });
    server.answers["resume"] = ({ payload }) => {
      expect(payload).toEqual({ cursors: { t: "5-0" } });
      server.event("t", "7-0", { _delivery: "replay" });
      return ok("resume", { replayed: 1 });
    };
    expect(await client.connect()).toBe(true);
    expect(ids()).toEqual(["5-0", "7-0"]);
  });
});

describe("answers", () => {
  // Each row holds the payload, the expected code and the expected message. error_message wins
  // over message; without it the text is built from the type and whatever details there are, and a
  // missing error_code becomes "NAK".
  it.each([
    [
      { error_code: "FULL", retryable: false },
      "FULL",
      "request rejected: do.nak (error_code=FULL, retryable=false)",
    ],
    [{}, "NAK", "request rejected: do.nak"],
    [{ error_code: "FULL", error_message: "no room", message: "x" }, "FULL", "no room"],
  ])("says why a request was rejected: %o", async (payload, code, message) => {
    server.answers["do"] = () => ({ type: "do.nak", payload });
    const { client } = connect();
    expect(await client.request("do")).toMatchObject({
      ok: false,
      type: "do.nak",
      error: { code, message },
      payload,
    });
  });

  it("sends a message that slept too long once more, with a new id", async () => {
    // Refuses every time, so the two different ids below mean one repeat and then giving up.
    server.answers["do"] = () => refusal(GATEWAY_ERROR.SCHEMA_INVALID, { field: "ts" });
    const { client } = connect();
    expect((await client.request("do")).ok).toBe(false);
    expect(new Set(server.all("do").map(({ request_id }) => request_id)).size).toBe(2);
  });

  it("fetches an event again that came damaged, but not for ever", async () => {
    const { client, ids } = connect();
    await client.connect();
    await client.subscribe(["t"]);
    server.answers["subscribe"] = () => ok("subscribe", { boundary_cursors: { t: "2-0" } });
    // Each catch-up brings another damaged frame, which would lead to endless reconnecting without
    // a bound. The three sockets are the first one and two new ones; 1-0 is replayed but heard
    // only once.
    server.answers["resume"] = () => {
      server.socket.deliver('{"type":"always dam');
      server.event("t", "1-0", { _delivery: "replay" });
      return ok("resume");
    };
    server.socket.deliver('{"type":"test.event","event_id":"1-0","_top');
    await vi.advanceTimersByTimeAsync(5_000);
    expect(ids()).toEqual(["1-0"]);
    expect(client.isConnected()).toBe(true);
    expect(server.sockets).toHaveLength(3);
  });

  it("drops what is no message, repeats and stray answers, and lives on", async () => {
    const errors = new Array<string>();
    const { client, events, ids } = connect({ onError: ({ message }) => void errors.push(message) });
    await client.connect();
    // All four are valid JSON, yet none is an object with a type.
    for (const frame of ["null", "[]", '"text"', '{"payload":{}}']) server.socket.deliver(frame);
    expect(errors).toEqual(Array(4).fill("WS message parse failed"));

    const request = client.request("do");
    // Fields of the wrong kind are dropped while the message itself survives: the first push
    // arrives as a bare "odd", and the nak with a string for a payload still ends the request.
    server.answers["do"] = ({ request_id }) => {
      server.push({ type: "odd", event_id: 7, _topic: [], payload: null });
      server.push({ type: "do.nak", request_id, payload: "no" });
      return undefined;
    };
    expect(await request).toMatchObject({ ok: false, error: { code: "NAK" } });
    expect(events.splice(0)).toEqual([{ type: "odd" }]);

    // Only an id already seen is dropped; the older 1-0 still gets through after 2-0. The one
    // undefined below belongs to "as.bytes", since "tick" isn't passed on to listeners.
    for (const id of ["2-0", "2-0", "1-0", "2-0"]) server.event("any", id);
    server.push({ type: "tick" });
    server.socket.deliver(new TextEncoder().encode('{"type":"as.bytes"}').buffer);
    expect(ids()).toEqual(["2-0", "1-0", undefined]);
    expect(events.at(-1)?.type).toBe("as.bytes");
    expect(client.isConnected()).toBe(true);
  });

  it("keeps one listener's fault from the others", async () => {
    const client = server.connectClient();
    const second = vi.fn();
    client.addListener(() => {
      throw new Error("broken screen");
    });
    // Registered after the listener that throws and bound to topic "t". Exactly one call shows
    // both that the fault didn't stop the delivery and that the event of "other" was held back.
    client.addListener(second, "t");
    await client.connect();
    server.event("t", "1-0");
    server.event("other", "2-0");
    expect(second).toHaveBeenCalledOnce();
  });
});
