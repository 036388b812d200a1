/*
 * Runs real gateway clients and bare sockets against a test backend, and checks which events each
 * window hears, in what order, and what survives cuts, crashes and malformed input. Events
 * published on the backend travel through its gateway to the clients, whose listeners collect them
 * in arrays that the tests compare. Delivery is asynchronous, so expectations wait with
 * vi.waitFor, and where something must not arrive, a later event usually marks the moment to look.
 * Each test has a backend of its own, and moves its clock with backend.skip instead of waiting.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { AUTH, type LoginResult } from "#protocol/api/auth.ts";
import { ORGANIZATION_EVENT, ORGANIZATION_MEMBER } from "#protocol/api/organization.ts";
import {
  GATEWAY_ERROR,
  GATEWAY_LIMIT,
  GATEWAY_MESSAGE,
  GATEWAY_PATH,
  GATEWAY_TOPIC,
  RESOURCE_TOPIC,
  type GatewayMessage,
} from "#protocol/gateway.ts";
import { WsGatewayClient } from "../../src/realtime/gateway/client.ts";
import { openCuttableLink } from "../../tests/cuttableLink.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";

let backend: TestBackend;
/**
 * Run in list order after each test, before the backend closes. Clients are put in front and links
 * at the end, so a client is closed before the link that it uses.
 */
let closing: (() => unknown)[];

beforeEach(async () => {
  // Keeps expected messages out of the test output. Errors are still printed.
  for (const level of ["info", "warn"] as const) vi.spyOn(console, level).mockReturnValue();
  backend = await startTestBackend();
  // Opens every topic with this prefix to everybody, so that tests can use made-up ones such as
  // "probe.a". A topic whose prefix has no judge is refused.
  backend.gateway.judgeTopics("probe", () => true);
  closing = [];
});
afterEach(async () => {
  for (const close of closing) await close();
  await backend.close();
});

type ClientOptions = Partial<ConstructorParameters<typeof WsGatewayClient>[0]>;

/**
 * Connects a person's window and records what it hears. The options come last and replace the
 * defaults, for instance the address by that of a link that can be cut.
 */
async function connect(person: TestPerson, options: ClientOptions = {}) {
  const client = new WsGatewayClient({
    wsBaseUrl: backend.url.replace("http", "ws"),
    role: "electron",
    reconnectMinDelayMs: 20,
    initialTopics: [GATEWAY_TOPIC.ACCOUNT],
    // Read anew at each call, so that a token renewed in the meantime is the one used for the next
    // sign-in.
    getAuth: () => ({ token: person.token }),
    ...options,
  });
  const events = new Array<GatewayMessage>();
  // Added before connecting, so that events which arrive during the sign-in are recorded too.
  client.addListener((message) => void events.push(message));
  closing.unshift(() => client.close());
  await client.connect();
  return { client, events, types: () => events.map(({ type }) => type) };
}

/**
 * Takes the same way as the backend's own events. The hub sends in a later turn of the event loop,
 * so nothing has arrived yet when this returns.
 */
const publish = (topic: string, number: number, more: object = {}) =>
  backend.events.publish({ type: "probe", payload: { number }, audience: { topic }, ...more });

/**
 * Expects a payload on every event. One whose payload has no number shows up as undefined, so
 * filter first where other types may be among them.
 */
const numbers = (events: GatewayMessage[]) => events.map(({ payload }) => payload!["number"]);

describe("who hears what", () => {
  it("tells every window of a person what concerns them, also the one that was away", async () => {
    const [ann, bob] = [await backend.signUp(), await backend.signUp()];
    const link = await openCuttableLink(backend.url);
    closing.push(link.close);
    const first = await connect(bob);
    // Only this window goes through the link, so taking the link down leaves the first one
    // connected.
    const second = await connect(bob, { wsBaseUrl: link.url });
    link.takeDown();
    const { id: organizationId, add } = await backend.createTeam(ann);
    await add("editor", bob);
    await vi.waitFor(() => expect(first.types()).toContain("organization.membership_changed"));
    expect(first.client.getOrganizationIds()).toContain(organizationId);
    // Shows that the link was really down: what the second window hears later can only come from
    // the replay.
    expect(second.types()).toEqual([]);

    link.restore();
    // Compares the whole lists, so a missing, repeated or reordered event would fail.
    await vi.waitFor(() => expect(second.types()).toEqual(first.types()));
  });

  it("tells a new window what happened while it loaded, and nothing older", async () => {
    const ann = await backend.signUp();
    await backend.createTeam(ann);
    publish("probe.shown", 1);
    // Puts 60 seconds between the two rounds. A window that says it has been loading for 30
    // seconds is told of the second round, and not of the first.
    backend.skip(60_000);
    const { id } = await backend.createTeam(ann);
    publish("probe.shown", 2);
    const { client, events } = await connect(ann, { loadingMs: () => 30_000 });
    await client.subscribe(["probe.shown"]);
    const shown = events.filter(({ _topic }) => _topic === "probe.shown");
    expect(numbers(shown)).toEqual([2]);
    const founded = events.filter(({ type }) => type === ORGANIZATION_EVENT.MEMBERSHIP_CHANGED);
    // A single entry with a single id: the team founded before the skip must not appear.
    expect(founded.map(({ payload }) => payload!["added"])).toEqual([[id]]);
  });

  it("refuses others' topics, and ends those of an organisation with the membership", async () => {
    const [ann, bob] = [await backend.signUp(), await backend.signUp()];
    const { id: organizationId, add } = await backend.createTeam(ann);
    await add("editor", bob);
    const topic = RESOURCE_TOPIC.organization(organizationId);
    const { client, events } = await connect(bob);
    // Somebody else's account, a space that bob has no part in, and a prefix without a judge are
    // all refused with the same code.
    for (const foreign of [RESOURCE_TOPIC.user(ann.id), RESOURCE_TOPIC.space("x"), "nobody.judges.this"])
      expect(await client.subscribe([foreign])).toMatchObject({
        error: { code: GATEWAY_ERROR.PERMISSION_DENIED },
      });
    expect((await client.subscribe([topic, RESOURCE_TOPIC.user(bob.id)])).ok).toBe(true);

    await backend.request("DELETE", ORGANIZATION_MEMBER.REMOVE(organizationId, bob.id), { token: ann.token });
    publish(topic, 1);
    // A marker on a topic that bob keeps. It is published after number 1, so once it is here,
    // number 1 would have been heard as well.
    publish(RESOURCE_TOPIC.user(bob.id), 2);
    await vi.waitFor(() => expect(events.at(-1)?.payload).toEqual({ number: 2 }));
    const heard = events.filter(({ _topic }) => _topic === topic);
    // The end of the topic is all that was heard of it: number 1 came too late for bob.
    expect(heard.map(({ type }) => type)).toEqual([GATEWAY_MESSAGE.TOPIC_ENDED]);
    expect((await client.subscribe([topic])).ok).toBe(false);
  });

  it("stops telling people what is no longer shared with them, as soon as the area says so", async () => {
    const [ann, bob] = [await backend.signUp(), await backend.signUp()];
    const readers = new Set([ann.id, bob.id]);
    // The judge looks into the set whenever it is asked. Changing the set alone tells the gateway
    // nothing.
    backend.gateway.judgeTopics("doc", ({ userId }) => readers.has(userId));
    const [first, second] = [await connect(ann), await connect(bob)];
    for (const { client } of [first, second]) await client.subscribe(["doc.a", "doc.b"]);
    readers.delete(bob.id);
    // Reviews "doc.a" and no other topic. Bob's subscription to "doc.b" goes on, although the
    // judge would now refuse him there too.
    backend.gateway.reviewTopics("doc", "a");
    publish("doc.a", 1);
    publish("doc.b", 2);
    await vi.waitFor(() => expect(numbers(first.events)).toEqual([1, 2]));
    await vi.waitFor(() => expect(second.events).toHaveLength(2));
    // Bob hears that "doc.a" has ended and then number 2, but never number 1.
    expect(second.events).toMatchObject([
      { type: GATEWAY_MESSAGE.TOPIC_ENDED, _topic: "doc.a" },
      { _topic: "doc.b" },
    ]);
  });

  it("tells passing events only to those who are there", async () => {
    const [ann, late] = [await connect(await backend.signUp()), await connect(await backend.signUp())];
    await ann.client.subscribe(["probe.a"]);
    publish("probe.a", 1);
    // A passing event gets no position in the hub, so it is sent to those who listen and not
    // stored.
    publish("probe.a", 2, { isPassing: true });
    publish("probe.a", 3);
    await vi.waitFor(() => expect(numbers(ann.events)).toEqual([1, 2, 3]));
    await late.client.subscribe(["probe.a"]);
    // Asks for what was said before the subscription. Numbers 1 and 3 come from the log, while 2
    // was never in it.
    await late.client.sendResume("0-0");
    await vi.waitFor(() => expect(numbers(late.events)).toEqual([1, 3]));
  });

  it("ends the connection with the sign-in, at once", async () => {
    const ann = await backend.signUp();
    const onAuthFailed = vi.fn();
    const { client } = await connect(ann, { onAuthFailed });
    await backend.request("POST", AUTH.LOGOUT, { token: ann.token });
    await vi.waitFor(() => expect(client.isConnected()).toBe(false));
    // The reason matters as much as the closing: a logout is reported as a revoked session, unlike
    // the copied token in the next test.
    expect(onAuthFailed).toHaveBeenCalledWith(
      expect.objectContaining({ code: GATEWAY_ERROR.SESSION_REVOKED }),
    );
  });

  it("asks only for a new sign-in where a token was copied: after a revocation windows forget unsent words", async () => {
    const ann = await backend.signUp();
    const onAuthFailed = vi.fn();
    const { client } = await connect(ann, { onAuthFailed });
    const refresh = (refresh_token: string) =>
      backend.request<LoginResult>("POST", AUTH.REFRESH, { body: { refresh_token } });
    const { data } = await refresh(ann.refresh_token);
    // Uses the successor of the first refresh token, which shows that the successor arrived and is
    // in use.
    await refresh(data!.refresh_token);
    // Presents the first token again after its successor was used. Two holders must then exist, so
    // the session ends for both.
    await refresh(ann.refresh_token);
    await vi.waitFor(() => expect(client.isConnected()).toBe(false));
    // Reported as an expired token and not as a revoked session, because windows discard unsent
    // text after a revocation.
    expect(onAuthFailed).toHaveBeenCalledWith(expect.objectContaining({ code: GATEWAY_ERROR.TOKEN_EXPIRED }));
  });
});

describe("interruptions", () => {
  it("loses, repeats and mixes up nothing while the link is cut at random", async () => {
    const link = await openCuttableLink(backend.url);
    closing.push(link.close);
    const { client, events } = await connect(await backend.signUp(), {
      wsBaseUrl: link.url,
      reconnectMaxDelayMs: 50,
    });
    const topics = ["probe.a", "probe.b", "probe.c"];
    await client.subscribe(topics);
    for (let number = 0; number < 3_000; number++) {
      for (const topic of topics) publish(topic, number);
      // Gives the event loop a turn every 20 rounds. Without it the loop would run through in one
      // go, and the hub would send everything in a single flush at the end.
      if (number % 20 === 0) await new Promise((resolve) => setTimeout(resolve, 2));
      // Cuts the link about 30 times in 3,000 rounds, at different places in each run.
      if (Math.random() < 0.01) link.cut();
    }
    // Three topics with 3,000 events each.
    await vi.waitFor(() => expect(events).toHaveLength(9_000), 5_000);
    const inOrder = Array.from({ length: 3_000 }, (_, number) => number);
    // Compares each topic by itself, since order matters within a topic. This also finds a loss
    // and a repeat that cancel each other out in the total.
    for (const topic of topics)
      expect(numbers(events.filter(({ _topic }) => _topic === topic))).toEqual(inOrder);
  });

  it("loses nothing that it has said, whatever happens to the server", async () => {
    const { client, events } = await connect(await backend.signUp());
    await client.subscribe(["probe.a"]);
    publish("probe.a", 1);
    // Once a window has heard number 1, it must be in the log, because the hub stores events
    // before it sends them. That makes the crash below a fair test.
    await vi.waitFor(() => expect(numbers(events)).toEqual([1]));
    const late = await connect(await backend.signUp());
    await backend.crash();
    // The judge has to be registered again after the crash, or the subscriptions to "probe.a"
    // would be refused.
    backend.gateway.judgeTopics("probe", () => true);
    publish("probe.a", 2);
    // The first client finds its way back by itself, hence the longer time limit.
    await vi.waitFor(() => expect(numbers(events)).toEqual([1, 2]), 3_000);
    await late.client.connect();
    await late.client.subscribe(["probe.a"]);
    await late.client.sendResume("0-0");
    // This window was not subscribed before the crash, so number 1 can only come from what was
    // stored.
    expect(numbers(late.events)).toEqual([1, 2]);
  });

  it("lets a window whose token ran out renew it and catch up", async () => {
    const ann = await backend.signUp();
    const { token } = ann;
    const { client, events } = await connect(ann, {
      refreshAuth: async () => ({ token: await backend.renewToken(ann) }),
      // Publishes at the moment of the disconnection, so the event can reach the window only by
      // catching up.
      onDisconnect: () => publish("probe.a", 1),
    });
    await client.subscribe(["probe.a"]);
    // Longer than a token lasts.
    backend.skip(31 * 60_000);
    void client.sendResume("0-0"); // any word makes the server look at the time
    await vi.waitFor(() => expect(numbers(events)).toEqual([1]));
    // Shows that the window came back with a renewed token and not with the old one.
    expect(ann.token).not.toBe(token);
  });

  it("keeps the connection while its token is renewed, with all that waits on it", async () => {
    const ann = await backend.signUp();
    const onDisconnect = vi.fn();
    const { client } = await connect(ann, { onDisconnect });
    const work = Promise.withResolvers<object>();
    // Stays unanswered until the test resolves it, so that a request is under way during the
    // renewal.
    backend.gateway.answer("probe.work", async () => ({ ...(await work.promise) }));
    const waiting = client.request("probe.work");
    // Sent after "probe.work" on the same socket. Its answer shows that the server has read both
    // before the clock moves.
    await client.request("presence.update", { session_id: null });
    backend.skip(20 * 60_000);
    await backend.renewToken(ann);
    // Called while connected, to sign in with the renewed token on the connection that is already
    // open.
    await client.connect();
    // Makes 40 minutes in all, more than the first token lasts. The next request succeeds only if
    // the server has taken note of the new one.
    backend.skip(20 * 60_000);
    expect((await client.request("presence.update", { session_id: null })).ok).toBe(true);
    work.resolve({ isDone: true });
    expect(await waiting).toMatchObject({ ok: true, payload: { isDone: true } });
    expect(onDisconnect).not.toHaveBeenCalled();
  });

  it("brings nothing of an organisation that its person has left meanwhile, but that they left it", async () => {
    const [ann, bob] = [await backend.signUp(), await backend.signUp()];
    const { id: organizationId, add } = await backend.createTeam(ann);
    await add("editor", bob);
    const link = await openCuttableLink(backend.url);
    closing.push(link.close);
    const away = await connect(bob, { wsBaseUrl: link.url });
    link.takeDown();
    const tell = (type: string, more: object = {}) =>
      backend.events.publish({ type, payload: {}, audience: { userId: bob.id }, ...more });
    // Published while bob still belongs to the organisation but can't be reached, so it is waiting
    // for him when he loses his membership.
    tell("probe.secret", { organizationId });
    await backend.request("DELETE", ORGANIZATION_MEMBER.REMOVE(organizationId, bob.id), { token: ann.token });
    // A marker without an organisation, published last. When it has arrived, the replay has passed
    // the place of the secret.
    tell("probe.end");
    link.restore();
    await vi.waitFor(() => expect(away.types()).toContain("probe.end"));
    expect(away.types()).toContain(ORGANIZATION_EVENT.MEMBERSHIP_CHANGED);
    expect(away.types()).not.toContain("probe.secret");
  });

  it("brings a reloaded window what each topic said meanwhile, whatever else happened", async () => {
    const ann = await backend.signUp();
    const { client, events } = await connect(ann);
    await client.subscribe(["probe.a"]);
    for (const number of [1, 2]) publish("probe.a", number);
    await vi.waitFor(() => expect(numbers(events)).toEqual([1, 2]));
    client.close();
    for (const number of [3, 4, 5]) publish("probe.a", number);
    // Has a later position than 3, 4 and 5, as all streams share one count. If hearing it moved a
    // single cursor for all topics, subscribing to "probe.a" afterwards would skip those three.
    backend.events.publish({ type: "probe", payload: {}, audience: { userId: ann.id } });

    const reloaded = new WsGatewayClient({
      wsBaseUrl: backend.url.replace("http", "ws"),
      initialTopics: [GATEWAY_TOPIC.ACCOUNT],
      getAuth: () => ({ token: ann.token }),
    });
    closing.unshift(() => reloaded.close());
    const heard = new Array<GatewayMessage>();
    // Listens to this topic alone, so the account event stays out of the comparison.
    reloaded.addListener((message) => void heard.push(message), "probe.a");
    // Hands over the id of number 2, the last event that the closed window heard.
    reloaded.setInitialLastEventId(events.at(-1)!.event_id!);
    await reloaded.connect();
    await reloaded.subscribe(["probe.a"]);
    // Published live right after the replay: it must follow 3, 4 and 5 and appear once.
    publish("probe.a", 6);
    await vi.waitFor(() => expect(numbers(heard)).toEqual([3, 4, 5, 6]));
  });

  it("says when more was missed than is kept, and goes on", async () => {
    const link = await openCuttableLink(backend.url);
    closing.push(link.close);
    const onReplayGap = vi.fn();
    const { client, events } = await connect(await backend.signUp(), { wsBaseUrl: link.url, onReplayGap });
    await client.subscribe(["probe.a", "probe.b"]);
    link.takeDown();
    // More than the 10,000 events that are kept of a topic, so the oldest are out of reach for the
    // window.
    for (let number = 0; number < 12_000; number++) publish("probe.a", number);
    publish("probe.b", 1);
    // Lets the hub flush while the link is still down.
    await new Promise((resolve) => setTimeout(resolve, 50));
    link.restore();
    // Nothing of "probe.a" is replayed, not even the part that is still kept. The gap in one topic
    // does not hold up the other.
    await vi.waitFor(() => expect(events.map(({ _topic }) => _topic)).toEqual(["probe.b"]), 3_000);
    expect(onReplayGap).toHaveBeenCalledExactlyOnceWith(
      expect.objectContaining({ details: { topics: ["probe.a"] } }),
    );
    // The subscription outlives the gap: new events of the topic arrive as before.
    publish("probe.a", 12_000);
    await vi.waitFor(() => expect(numbers(events)).toEqual([1, 12_000]));
  });
});

describe("bad input", () => {
  // The character takes three bytes in UTF-8, so the text alone is three times the limit.
  const large = { text: "长".repeat(GATEWAY_LIMIT.MESSAGE_BYTES) };
  // A valid message that each case spoils in one place. The time is in seconds.
  const envelope = { v: 1, type: "ping", request_id: "r1", ts: Date.now() / 1_000, payload: {} };

  /** Opens a socket, which sends whatever it is given. */
  async function openSocket() {
    const socket = new WebSocket(backend.url.replace("http", "ws") + GATEWAY_PATH);
    closing.push(() => socket.close());
    const answers = new Array<GatewayMessage>();
    socket.addEventListener("message", ({ data }) => void answers.push(JSON.parse(String(data))));
    await new Promise((resolve) => socket.addEventListener("open", resolve));
    // Strings go out untouched, so that text which is not JSON can be sent.
    const send = (message: string | object) =>
      socket.send(typeof message === "string" ? message : JSON.stringify(message));
    return { send, answers };
  }

  // Each row has a name, a message and the code expected in answer. The broken piece has an empty
  // payload and already fails the schema, hence SCHEMA_INVALID and not FRAGMENT_INVALID.
  it.each([
    ["no JSON", "{", GATEWAY_ERROR.SCHEMA_INVALID],
    ["no envelope", "[]", GATEWAY_ERROR.SCHEMA_INVALID],
    ["another version", { ...envelope, v: 2 }, GATEWAY_ERROR.SCHEMA_INVALID],
    ["a request before the sign-in", { ...envelope, type: "subscribe" }, GATEWAY_ERROR.UNAUTHENTICATED],
    [
      "a forged token",
      { ...envelope, type: "auth", payload: { access_token: "a.b.c" } },
      GATEWAY_ERROR.TOKEN_EXPIRED,
    ],
    ["a message too large", { ...envelope, payload: large }, GATEWAY_ERROR.MESSAGE_TOO_LARGE],
    ["a broken piece", { ...envelope, type: "frame_fragment" }, GATEWAY_ERROR.SCHEMA_INVALID],
  ])("answers %s, and lives on", async (_name, message, code) => {
    const { send, answers } = await openSocket();
    send(message);
    // A ping needs no sign-in. Its pong shows that the socket is still served after the bad
    // message.
    send({ ...envelope, request_id: "r2" });
    await vi.waitFor(() => expect(answers).toHaveLength(2));
    // Looked up by type, so the test does not depend on the order of the two answers.
    expect(answers.find(({ type }) => type === "error")?.payload).toMatchObject({ code });
    expect(answers.find(({ type }) => type === "pong")?.request_id).toBe("r2");
  });

  it("refuses what was written long before it arrived, by the client's own clock", async () => {
    const ann = await backend.signUp();
    const { send, answers } = await openSocket();
    // A client clock that is a day ahead. The sign-in carries it too, so ages are measured against
    // that clock and not the server's.
    const now = envelope.ts + 86_400;
    const look = { ...envelope, type: "presence.update", payload: { session_id: null } };
    send({ ...envelope, type: "auth", ts: now, payload: { access_token: ann.token } });
    // 300 seconds old by the client's clock, where two minutes are allowed.
    send({ ...look, request_id: "old", ts: now - 300 });
    send({ ...look, request_id: "new", ts: now });
    await vi.waitFor(() => expect(answers).toHaveLength(3));
    const answerTo = (requestId: string) => answers.find(({ request_id }) => request_id === requestId);
    expect(answerTo("old")?.payload).toMatchObject({
      code: GATEWAY_ERROR.SCHEMA_INVALID,
      details: { field: "ts" },
    });
    expect(answerTo("new")?.type).toBe("presence.update.ok");
  });

  it("goes on answering when a clock is set back", async () => {
    const { client } = await connect(await backend.signUp());
    // The time since the last message becomes negative here. The rate limit counts it as zero;
    // otherwise an hour at 200 messages per second would take 720,000 from an allowance of 2,000
    // at most, and the next request would be refused.
    backend.skip(-3_600_000);
    expect((await client.request("presence.update", { session_id: null })).ok).toBe(true);
  });

  it("answers what it doesn't know, and slows down who asks too much", async () => {
    const { client } = await connect(await backend.signUp());
    expect(await client.request("unheard.of")).toMatchObject({ error: { code: GATEWAY_ERROR.UNKNOWN_TYPE } });
    // The burst covers 2,000 and each second earns 200 more, so some are refused unless sending
    // them takes about 2.5 seconds.
    const results = await Promise.all(Array.from({ length: 2_500 }, () => client.request("unheard.of")));
    // not each of the last: a steady flow still gets through
    const codes = results.map((result) => !result.ok && result.error.code);
    expect(codes).toContain(GATEWAY_ERROR.RATE_LIMITED);
    expect(client.isConnected()).toBe(true);
  });

  it("puts a large message together from its pieces, whatever it is written in", async () => {
    backend.gateway.answer("probe.echo", ({ payload }) => payload);
    // Makes the client split the message: the text has 19 bytes, repeated 10,000 times, which
    // needs at least 19 pieces.
    const { client } = await connect(await backend.signUp(), { maxOutboundMessageBytes: 10_000 });
    // Mixes characters of one, three and four bytes, so that a cut between pieces can fall inside
    // a character.
    const text = "长文本 und 🙂 ".repeat(10_000);
    expect(await client.request("probe.echo", { text })).toMatchObject({ ok: true, payload: { text } });
  });
});
