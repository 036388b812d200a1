/*
 * Drives the messaging socket of a running test backend with real Centrifuge clients. Each test
 * gets its own backend, publishes through its events and compares what the clients collected in
 * arrays with what should have arrived. Delivery is asynchronous, so the tests wait for a
 * subscription to be ready, for a state or for the expected list before they go on.
 */
import { Centrifuge, type Options, type PublicationContext, type StreamPosition } from "centrifuge";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { AUTH } from "#protocol/api/auth.ts";
import { IM_CHANNEL, IM_PATH } from "#protocol/im.ts";
import { openCuttableLink } from "../../tests/cuttableLink.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";

let backend: TestBackend;
/**
 * Run from front to back after each test. Clients are put in front and links at the end, so a
 * client disconnects before the link it uses closes.
 */
let closing: (() => unknown)[];

beforeEach(async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  backend = await startTestBackend();
  closing = [];
});
afterEach(async () => {
  for (const close of closing) await close();
  await backend.close();
});

/**
 * Resolves once the client is connected, and fails after two seconds without a connection. The
 * short reconnect delays let a client come back many times within one test; `options` come last
 * and can replace any default.
 */
async function connect(person: TestPerson, options: Partial<Options> = {}, url = backend.url) {
  const client = new Centrifuge(url.replace("http", "ws") + IM_PATH, {
    data: { token: person.token },
    minReconnectDelay: 5,
    maxReconnectDelay: 20,
    ...options,
  });
  closing.unshift(() => client.disconnect());
  const heard = new Array<unknown>();
  client.on("publication", ({ data }) => void heard.push(data.data.number));
  client.connect();
  await client.ready(2_000);
  return { client, heard };
}

/**
 * Doesn't wait for the subscription: callers await `ready` themselves, also to see it refused.
 * Comings and goings land in the same array as publications, as "+id" and "-id", so their order
 * can be compared.
 */
function hear(client: Centrifuge, channel: string) {
  const subscription = client.newSubscription(channel, { joinLeave: true });
  const events = new Array<unknown>();
  subscription.on("publication", ({ data }: PublicationContext) => void events.push(data));
  subscription.on("join", ({ info }) => void events.push(`+${info.user}`));
  subscription.on("leave", ({ info }) => void events.push(`-${info.user}`));
  subscription.subscribe();
  return { subscription, events };
}

const tell = (person: TestPerson, number: number) =>
  backend.events.publish({ type: "im.probe", payload: { number }, audience: { userId: person.id } });

it("brings a person's events once and in order, however often the link breaks", async () => {
  const [ann, bob] = [await backend.signUp(), await backend.signUp()];
  const link = await openCuttableLink(backend.url);
  closing.push(link.close);
  const { heard } = await connect(ann, {}, link.url);
  const other = await connect(bob);

  const numbers = Array.from({ length: 300 }, (_, number) => number);
  // Each cut directly follows a publication, so that one may be lost on its way and has to be
  // recovered. The pauses give the client turns to reconnect while publishing goes on. All 300 fit
  // into what a channel keeps, and comparing the whole list shows losses, repeats and wrong order
  // alike.
  for (const number of numbers) {
    tell(ann, number);
    if (number % 7 === 0) link.cut();
    if (number % 3 === 0) await new Promise((resolve) => setTimeout(resolve, 1));
  }
  await vi.waitFor(() => expect(heard).toEqual(numbers));
  expect(other.heard).toEqual([]);
});

describe("channels", () => {
  it("are closed to those who don't belong there, from the moment they no longer do", async () => {
    const [ann, bob] = [await backend.signUp(), await backend.signUp()];
    const members = new Set([ann.id, bob.id]);
    backend.messaging.judgeChannels("chat", ({ userId }, id) => id === "c" && members.has(userId));
    const { client } = await connect(bob);
    // The first is turned down by the judge, which knows only "c". The last is Bob's own, which he
    // already hears from connecting, so a second subscription is refused too.
    for (const channel of [IM_CHANNEL.chat("d"), IM_CHANNEL.user(ann.id), IM_CHANNEL.user(bob.id)])
      await expect(hear(client, channel).subscription.ready()).rejects.toBeDefined();

    const { subscription, events } = hear(client, IM_CHANNEL.chat("c"));
    await subscription.ready();
    const payload = { conversation_id: "c" };
    const say = (type: string) =>
      backend.events.publish({ type, payload, audience: { topic: IM_CHANNEL.chat("c") } });
    // Bob is no member any more when both events are published. He must still hear that he left,
    // but not the message right after it.
    members.delete(bob.id);
    say("im.member.left");
    say("im.message");
    await vi.waitFor(() => expect(subscription.state).toBe("unsubscribed"));
    expect(events).toEqual([{ type: "im.member.left", data: payload }]);
  });

  it("keep what was said for those who were there, and not for whoever comes later", async () => {
    const [ann, eve] = [await backend.signUp(), await backend.signUp()];
    backend.messaging.judgeChannels("chat", () => true);
    const channel = IM_CHANNEL.chat("c");
    const say = (type: string) =>
      backend.events.publish({ type, payload: { conversation_id: "c" }, audience: { topic: channel } });
    const { subscription } = hear((await connect(ann)).client, channel);
    // Listens in the same turn as the subscription starts, so the answer with the position can't
    // be missed.
    const start = new Promise<StreamPosition>((resolve) =>
      subscription.on("subscribed", ({ streamPosition }) => resolve(streamPosition!)),
    );
    // Nothing was awaited since subscribing, so the server hasn't seen the subscription yet. This
    // message lies before `start`, and only the second one counts as missed.
    say("im.message");
    const caughtUp = async (person: TestPerson) => {
      const { client } = await connect(person);
      const later = client.newSubscription(channel, { since: await start });
      const events = new Array<unknown>();
      later.on("publication", ({ data }: PublicationContext) => void events.push(data.type));
      later.subscribe();
      await later.ready();
      return events;
    };
    await start;
    say("im.message");
    expect(await caughtUp(ann)).toEqual(["im.message"]);
    // Somebody joining must make the channel forget what it kept. The same `start` that brought
    // Ann one message then recovers nothing, because the kept publications no longer fill the
    // distance from it to the current offset. The judge lets everybody in, so rights play no part
    // here.
    say("im.member.joined");
    expect(await caughtUp(eve)).toEqual([]);
  });

  it("of an organisation tell its members who comes and goes, whatever they look at", async () => {
    const [ann, bob, eve] = [await backend.signUp(), await backend.signUp(), await backend.signUp()];
    const { id, add } = await backend.createTeam(ann);
    await add("editor", bob);
    const channel = IM_CHANNEL.space(id);
    const atAnn = hear((await connect(ann)).client, channel);
    // Ann has to be in the channel before Bob connects, or she would miss his coming. Bob himself
    // never subscribes to it: being connected is enough to be told of and listed.
    await atAnn.subscription.ready();
    const bobs = await connect(bob);
    const { clients } = await atAnn.subscription.presence();
    expect(Object.values(clients).map(({ user }) => user)).toEqual([ann.id, bob.id]);
    await expect(hear((await connect(eve)).client, channel).subscription.ready()).rejects.toBeDefined();

    bobs.client.disconnect();
    await vi.waitFor(() => expect(atAnn.events).toEqual([`+${bob.id}`, `-${bob.id}`]));
  });
});

describe("a token", () => {
  const untilDisconnected = (client: Centrifuge) =>
    new Promise<number>((resolve) => client.once("disconnected", ({ code }) => resolve(code)));

  it("that ran out is refused, and a renewed one lets the connection go on", async () => {
    const ann = await backend.signUp();
    backend.skip(31 * 60_000);
    const renew = vi.fn(() => backend.renewToken(ann));
    const { client, heard } = await connect(ann, {
      token: ann.token,
      getToken: renew,
      // The server prefers the token in the data to the other one, so the data has to be fetched
      // anew for each attempt. Otherwise the expired token would be sent again after the renewal.
      getData: async () => ({ token: ann.token }),
    });
    expect(renew).toHaveBeenCalledOnce();
    tell(ann, 1);
    await vi.waitFor(() => expect(heard).toEqual([1]));
    expect(client.state).toBe("connected");
  });

  it("ends the connection together with its session", async () => {
    const ann = await backend.signUp();
    const { client } = await connect(ann);
    // Listens before the logout, since the disconnection may arrive earlier than the answer to
    // that request.
    const ended = untilDisconnected(client);
    await backend.request("POST", AUTH.LOGOUT, { token: ann.token });
    expect(await ended).toBe(3500);
  });
});
