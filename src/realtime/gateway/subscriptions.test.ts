/*
 * Plays the server's side through `FakeGateway` to pin down how a client shares, retries, catches
 * up and gives up its topics. A test puts a function in `server.answers` under a message type to
 * decide the reply, and may call `server.event` inside it so that events arrive before that reply.
 * What the client sent is read back with `server.all`. An answer stays in force until it is
 * replaced, so it has to be set before the step that asks for it. Timers are fake: retries and
 * reconnections that wait on one need the clock to be advanced.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { GATEWAY_ERROR, type GatewayMessage } from "#protocol/gateway.ts";
import { FakeGateway, ok, refusal } from "./fakeGateway.ts";
import type { GatewayClientOptions } from "./types.ts";

let server: FakeGateway;

beforeEach(() => {
  vi.useFakeTimers();
  for (const level of ["info", "warn", "error"] as const) vi.spyOn(console, level).mockReturnValue();
  server = new FakeGateway();
});
afterEach(() => vi.useRealTimers());

/**
 * One entry for each message sent: `[["a", "b"]]` is a single message with two topics, `[["a"],
 * ["b"]]` is two messages.
 */
const topicsOf = (type: string) => server.all(type).map(({ payload }) => payload["topics"]);

/**
 * The listener is added before connecting, so that events delivered during the connection are
 * recorded too. `ids` reads the list when it is called.
 */
async function connect(options: Partial<GatewayClientOptions> = {}) {
  const client = server.connectClient(options);
  const events = new Array<GatewayMessage>();
  client.addListener((message) => void events.push(message));
  await client.connect();
  return { client, ids: () => events.map((event) => event.event_id) };
}

/** The link breaks, and the topic's newest event is another one when it is back. */
async function comeBack(topic: string, newest: string, resume: () => ReturnType<typeof ok>) {
  // Both answers must be in place before the drop, because the reconnection uses them while the
  // clock advances.
  server.answers["subscribe"] = () => ok("subscribe", { boundary_cursors: { [topic]: newest } });
  server.answers["resume"] = resume;
  server.socket.drop();
  await vi.advanceTimersByTimeAsync(1_000);
}

it("sends the subscriptions of one moment together, and each topic once", async () => {
  const { client } = await connect();
  // Neither call is awaited before the other starts, which is what lets them share a message. "b"
  // is in both and is sent once, with the context of the call that gave one.
  await Promise.all([client.subscribe(["a", "b"]), client.subscribe(["b", "c"], { share: "s" })]);
  expect(topicsOf("subscribe")).toEqual([["a", "b", "c"]]);
  expect(server.all("subscribe")[0]!.payload["contexts"]).toEqual({ b: { share: "s" }, c: { share: "s" } });
  // "a" is already subscribed, so the call succeeds without another message.
  expect((await client.subscribe(["a"])).ok).toBe(true);
  expect(topicsOf("subscribe")).toHaveLength(1);
});

it("ends a topic with its last holder, however often each has subscribed", async () => {
  const { client } = await connect();
  await client.subscribe(["t"]);
  await client.subscribe(["t"], undefined, "panel");
  await client.subscribe(["t"], undefined, "panel");
  // A plain request without a holder gives up only the unnamed hold from the first `subscribe`;
  // "panel" still keeps the topic.
  await client.request("unsubscribe", { topics: ["t"] });
  expect(topicsOf("unsubscribe")).toEqual([]);
  // "panel" subscribed twice but counts as one holder, so a single `unsubscribe` ends the topic at
  // the server.
  await client.unsubscribe(["t"], "panel");
  expect(topicsOf("unsubscribe")).toEqual([["t"]]);
});

it("drops a refused topic and keeps the others", async () => {
  const { client } = await connect();
  // Refuses the whole message whenever "secret" is in it, but names only that topic in the
  // details.
  server.answers["subscribe"] = ({ payload }) =>
    (payload["topics"] as string[]).includes("secret")
      ? refusal(GATEWAY_ERROR.PERMISSION_DENIED, { topics: ["secret"] })
      : ok("subscribe");
  const [refused, other] = await Promise.all([client.subscribe(["secret"]), client.subscribe(["t"])]);
  expect(refused).toMatchObject({ ok: false, error: { code: GATEWAY_ERROR.PERMISSION_DENIED } });
  // "t" went in the refused message, so its caller gets a failure as well, with a code that says
  // not ready instead of denied. The later message asks for "t" alone.
  expect(other).toMatchObject({ ok: false, error: { code: "WS_CLIENT_NOT_READY" } });
  await vi.advanceTimersByTimeAsync(1_000);
  expect(topicsOf("subscribe")).toEqual([["secret", "t"], ["t"]]);
});

it("asks again after a passing failure, but not after a refusal that names nothing", async () => {
  const { client } = await connect();
  server.answers["subscribe"] = () => refusal(GATEWAY_ERROR.INTERNAL);
  await client.subscribe(["t"]);
  await vi.advanceTimersByTimeAsync(3_000);
  // More than two messages means that the first attempt was repeated at least twice within three
  // seconds.
  expect(topicsOf("subscribe").length).toBeGreaterThan(2);

  server.answers["subscribe"] = () => refusal(GATEWAY_ERROR.PERMISSION_DENIED);
  // The first minute lets a retry that is already due meet the new refusal. Only then is the count
  // taken, and the second minute must add nothing to it.
  await vi.advanceTimersByTimeAsync(60_000);
  const asked = topicsOf("subscribe").length;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(topicsOf("subscribe")).toHaveLength(asked);
});

it("delivers what was missed first, then what came meanwhile, each once", async () => {
  const { client, ids } = await connect();
  await client.subscribe(["t"]);
  server.event("t", "1-0");
  // Live 4-0 and 3-0 are held back while the replay passes 2-0 and 3-0 and drops the repeated 3-0.
  // Of the held events, 3-0 was already replayed and is skipped, which leaves 4-0 for the end.
  await comeBack("t", "3-0", () => {
    server.event("t", "4-0");
    server.event("t", "3-0");
    server.event("t", "2-0", { _delivery: "replay" });
    server.event("t", "3-0", { _delivery: "replay" });
    server.event("t", "3-0", { _delivery: "replay" });
    return ok("resume", { replayed: 2 });
  });
  expect(ids()).toEqual(["1-0", "2-0", "3-0", "4-0"]);
});

it("follows the pages of a catch-up with the topics that have more", async () => {
  const { client } = await connect();
  await client.subscribe(["t", "quiet"]);
  // The first page has a next cursor for "t" only, so "quiet" is finished and the second request
  // leaves it out.
  const pages = [
    { next_cursors: { t: "2-0" }, has_more: true },
    { next_cursors: {}, has_more: false },
  ];
  await comeBack("t", "3-0", () => ok("resume", pages.shift()));
  // "quiet" is asked for although the new subscription gave no boundary for it: without one it
  // can't be known to be up to date.
  expect(server.all("resume").map(({ payload }) => payload["cursors"])).toEqual([
    { t: "0-1", quiet: "0-1" },
    { t: "2-0" },
  ]);
  expect(client.isConnected()).toBe(true);
});

it("loses nothing of a topic that was silent before the link broke", async () => {
  const { client, ids } = await connect();
  // The boundary 5-0 becomes the topic's position although no event was ever delivered, and the
  // resume starts from there.
  server.answers["subscribe"] = () => ok("subscribe", { boundary_cursors: { t: "5-0" } });
  await client.subscribe(["t"]);
  await comeBack("t", "6-0", () => {
    server.event("t", "6-0", { _delivery: "replay" });
    return ok("resume", { replayed: 1 });
  });
  expect(server.all("resume")[0]!.payload["cursors"]).toEqual({ t: "5-0" });
  expect(ids()).toEqual(["6-0"]);
});

it("hands on what arrived before the first subscription was confirmed", async () => {
  const { client, ids } = await connect();
  // The event arrives before the answer that confirms the subscription, so it is held back and
  // released afterwards.
  server.answers["subscribe"] = () => {
    server.event("t", "1-0");
    return ok("subscribe");
  };
  await client.subscribe(["t"]);
  expect(ids()).toEqual(["1-0"]);
});

it("goes on from now when the missed events are gone, and says so once", async () => {
  const onReplayGap = vi.fn();
  const { client, ids } = await connect({ onReplayGap });
  await client.subscribe(["t", "other"]);
  // The first resume asks for both topics and is refused for "t" alone. The second gets a plain
  // success for "other".
  await comeBack("t", "9-0", () => {
    if (server.all("resume").length > 1) return ok("resume");
    server.event("t", "10-0");
    return refusal(GATEWAY_ERROR.REPLAY_GAP, { topics: ["t"] });
  });
  expect(onReplayGap).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ details: { topics: ["t"] } }),
  );
  expect(server.all("resume").at(-1)!.payload["cursors"]).toEqual({ other: "0-1" });
  // 10-0 was held back during the refused catch-up and is still delivered; 11-0 then takes the
  // usual way, so "t" is live again.
  server.event("t", "11-0");
  expect(ids()).toEqual(["10-0", "11-0"]);
});

it.each([
  {
    name: "more events than the buffer holds",
    code: "WS_CATCHUP_BUFFER_OVERFLOW",
    // The test sets a limit of two held events, so 4-0 is the one that overflows.
    resume: () => {
      for (const id of ["2-0", "3-0", "4-0"]) server.event("t", id);
      return ok("resume");
    },
  },
  {
    name: "a page that promises more without saying where",
    code: "WS_RESUME_PROTOCOL_ERROR",
    resume: () => ok("resume", { has_more: true }),
  },
  {
    name: "a fault of the server",
    code: GATEWAY_ERROR.INTERNAL,
    resume: () => refusal(GATEWAY_ERROR.INTERNAL),
  },
])("breaks off a catch-up after $name, until somebody asks again", async ({ code, resume }) => {
  const onCatchupFailed = vi.fn();
  const { client, ids } = await connect({ catchupBufferLimitPerTopic: 2, onCatchupFailed });
  await client.subscribe(["t"]);
  await comeBack("t", "4-0", resume);
  // A minute without a third socket shows that the client doesn't reconnect by itself after this
  // failure. The two sockets are the first one and the one after the drop.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(onCatchupFailed).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ code }));
  expect(server.socket.closedWith).toEqual({ code: 1011, reason: code });
  expect(server.sockets).toHaveLength(2);

  // The same three events are now replayed. None was delivered in the failed attempt, so each must
  // be heard exactly once.
  server.answers["resume"] = () => {
    for (const id of ["2-0", "3-0", "4-0"]) server.event("t", id, { _delivery: "replay" });
    return ok("resume");
  };
  expect(await client.connect()).toBe(true);
  expect(ids()).toEqual(["2-0", "3-0", "4-0"]);
});

it("resumes from the newest event where there are no topics, page after page", async () => {
  const { client } = await connect();
  // Nothing is subscribed here, so the resume carries a single `cursor`, taken from the newest
  // event, instead of `cursors` by topic.
  server.event("account", "7-0");
  // The first page points to 8-0 and the second points nowhere, which ends the paging after two
  // requests.
  const pages = [{ replayed: 1, next_cursor: "8-0" }, { replayed: 1 }];
  server.answers["resume"] = () => ok("resume", pages.shift());
  server.socket.drop();
  await vi.advanceTimersByTimeAsync(2_000);
  expect(server.all("resume").map(({ payload }) => payload["cursor"])).toEqual(["7-0", "8-0"]);
  expect(client.isConnected()).toBe(true);
});

it("goes on where the window stopped when it was last open, unless nobody knows that place", async () => {
  server.answers["subscribe"] = () => ok("subscribe", { boundary_cursors: { own: "9-0" } });
  // Accepts only a place that begins with "5": "5-0" gets the missed 6-0, "elsewhere" is refused
  // as an invalid cursor.
  server.answers["resume"] = ({ payload }) => {
    if (!(payload["cursors"] as Record<string, string>)["own"]!.startsWith("5"))
      return refusal(GATEWAY_ERROR.CURSOR_INVALID);
    server.event("own", "6-0", { _delivery: "replay" });
    return ok("resume", { replayed: 1 });
  };
  const onReplayGap = vi.fn();
  // Each round uses a new client and sets the kept place before connecting. Both must connect;
  // only the second hears no event and reports a gap.
  for (const kept of ["5-0", "elsewhere"]) {
    const client = server.connectClient({ initialTopics: ["own"], onReplayGap });
    const heard = vi.fn();
    client.addListener(heard);
    client.setInitialLastEventId(kept);
    expect(await client.connect()).toBe(true);
    expect(heard).toHaveBeenCalledTimes(kept === "5-0" ? 1 : 0);
  }
  expect(onReplayGap).toHaveBeenCalledOnce();
});

it("follows the membership: topics that the server ended can be subscribed again", async () => {
  const { client } = await connect();
  await client.subscribe(["t"]);
  // Once the server has ended "t", the client must no longer count it as held, or the later
  // `subscribe` would send nothing.
  server.push({ type: "topic.ended", _topic: "t" });
  server.push({
    type: "organization.membership_changed",
    payload: { all_ids: ["org-2"], primary_id: null },
  });
  expect(client.getOrganizationIds()).toEqual(["org-2"]);
  expect(client.getPrimaryOrganizationId()).toBeUndefined();
  await client.subscribe(["t"]);
  expect(topicsOf("subscribe")).toEqual([["t"], ["t"]]);
});

// After the reset "own" returns because it is an initial topic, while "t" belonged to the earlier
// sign-in and stays away.
it("keeps to the topics of who is signed in", async () => {
  const { client } = await connect({ initialTopics: ["own"] });
  await client.subscribe(["t"]);
  client.reset();
  await client.connect();
  expect(topicsOf("subscribe")).toEqual([["own"], ["t"], ["own"]]);
});
