/*
 * These tests run topic subscriptions against a fake gateway server in a test window whose clock
 * they move themselves. `listen` subscribes like a screen and records events, statuses and
 * reconnections, while `asked` shows which topics the server was asked for. By changing the
 * server's answers or its state, they play interruptions, refusals and lost access. The last test
 * goes through the React hook instead.
 */
import { act, renderHook } from "@testing-library/react";
import { StrictMode } from "react";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { GATEWAY_ERROR, type GatewayMessage } from "#protocol/gateway.ts";
import { useConnectionStateStore } from "./connectionState.ts";
import { getGateway } from "./gateway.ts";
import { type FakeGateway, ok, refusal } from "./gateway/fakeGateway.ts";
import { openTestWindow } from "./gateway/testWindow.ts";
import { subscribeGatewayTopic, useGatewayTopicSubscription, type TopicStatus } from "./topics.ts";

let server: FakeGateway;
let testWindow: Awaited<ReturnType<typeof openTestWindow>>;

beforeEach(async () => {
  testWindow = await openTestWindow();
  server = testWindow.server;
});
afterEach(() => testWindow.close());

/**
 * Lets everything run that is due now, inside `act` so that React applies the state changes that
 * follow from it.
 */
const settle = () => act(() => vi.advanceTimersByTimeAsync(0));
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
/**
 * Leaves out `account.events`, which no test here subscribes to, so that only their own topics
 * count.
 */
const asked = (type: string) =>
  server
    .all(type)
    .flatMap(({ payload }) => (payload["topics"] as string[]).filter((topic) => topic !== "account.events"));

function listen(topic: string) {
  const heard = {
    events: new Array<GatewayMessage>(),
    statuses: new Array<TopicStatus>(),
    reconnections: new Array<object>(),
  };
  const stop = subscribeGatewayTopic(topic, {
    onEvent: (message) => void heard.events.push(message),
    onStatus: (status) => void heard.statuses.push(status),
    onReconnected: (reconnection) => void heard.reconnections.push(reconnection),
  });
  // The arrays are handed out twice, singly and in `heard`, but they are the same ones and both go
  // on filling.
  return { ...heard, heard, stop };
}

it("shares one subscription among the screens of a topic, and ends it with the last", async () => {
  const [first, second] = [listen("t"), listen("t")];
  await settle();
  server.event("t", "1-0");
  // Nobody listens to this topic, so neither screen may count it.
  server.event("other", "2-0");
  expect([first.events.length, second.events.length]).toEqual([1, 1]);
  first.stop();
  await settle();
  // The second screen still needs the topic, so the server hears nothing of the first one leaving.
  expect(asked("unsubscribe")).toEqual([]);
  second.stop();
  await settle();
  expect([asked("subscribe"), asked("unsubscribe")]).toEqual([["t"], ["t"]]);
});

it("keeps a topic that somebody else holds on the client", async () => {
  const panel = listen("t");
  await settle();
  // Subscribes on the client directly, past the screens' shared subscription, which therefore
  // mustn't end the topic for this holder.
  await getGateway().subscribe(["t"]);
  panel.stop();
  await settle();
  expect(asked("unsubscribe")).toEqual([]);
});

it("subscribes afresh for a screen that comes while the last one leaves", async () => {
  const first = listen("t");
  await settle();
  // There is no `settle` between leaving and coming, so the new screen arrives before the old
  // one's end has gone through.
  first.stop();
  const second = listen("t");
  await settle();
  server.event("t", "1-0");
  expect(second.events).toHaveLength(1);
  expect(second.statuses.at(-1)).toBe("connected");
  second.stop();
});

it("tells of every interruption, but not of the first connection", async () => {
  const { heard, statuses, stop } = listen("t");
  await settle();
  expect(heard.reconnections).toEqual([]);
  server.socket.drop();
  // One second is enough here for the client to be connected again after the drop.
  await pass(1_000);
  expect(heard.reconnections).toEqual([{ complete: true }]);
  expect(statuses).toEqual(["connecting", "connected", "connecting", "connected"]);
  stop();
});

it("says when something was missed for good, to the topic's own screens alone", async () => {
  const screens = ["t", "other"].map(listen);
  await settle();
  // Gives each topic a position from which the client can resume after a cut.
  server.answers["subscribe"] = ({ payload }) =>
    ok("subscribe", {
      boundary_cursors: Object.fromEntries((payload["topics"] as string[]).map((topic) => [topic, "9-0"])),
    });
  // Refuses any resume that includes "t", while one for "other" alone succeeds.
  server.answers["resume"] = ({ payload }) =>
    "t" in (payload["cursors"] as object)
      ? refusal(GATEWAY_ERROR.REPLAY_GAP, { topics: ["t"] })
      : ok("resume");
  // The first cut reports a gap for "t" and the second doesn't, so one loss isn't told twice.
  // "other" stays complete both times, although it shares the connection.
  for (let cut = 0; cut < 2; cut++) {
    server.socket.drop();
    await pass(2_000);
  }
  expect(screens.map(({ heard }) => heard.reconnections)).toEqual([
    [{ complete: false }, { complete: true }],
    [{ complete: true }, { complete: true }],
  ]);
  for (const { stop } of screens) stop();
});

it("says when the user may not hear a topic any more, and goes on when they may again", async () => {
  const { subscribe } = server.answers;
  const { heard, statuses, events, stop } = listen("t");
  await settle();
  // Stands before the two messages, so that any attempt they set off is refused already.
  server.answers["subscribe"] = () => refusal(GATEWAY_ERROR.PERMISSION_DENIED, { topics: ["t"] });
  server.push({ type: "topic.ended", _topic: "t" });
  server.push({ type: "organization.membership_changed", payload: { all_ids: [] } });
  await pass(60_000);
  expect(statuses.at(-1)).toBe("ended");

  server.answers["subscribe"] = subscribe!;
  server.push({ type: "organization.membership_changed", payload: { all_ids: ["org-1"] } });
  await settle();
  server.event("t", "1-0");
  expect(statuses.at(-1)).toBe("connected");
  // What came while access was gone is lost to the screen, so this return isn't complete and it
  // has to load again.
  expect(heard.reconnections).toEqual([{ complete: false }]);
  expect(events).toHaveLength(1);
  stop();
});

it("starts by itself when the gateway is back, however long that took", async () => {
  // Closed and down before anybody listens, so not even the first attempt can succeed.
  getGateway().close();
  server.state = "down";
  const { statuses, events, stop } = listen("t");
  await pass(20 * 60_000);
  expect(statuses.at(-1)).toBe("error");
  server.state = "up";
  // After twenty minutes without success, the next attempt must still come within about half a
  // minute.
  await pass(31_000);
  server.event("t", "1-0");
  expect(statuses.at(-1)).toBe("connected");
  expect(events).toHaveLength(1);
  stop();
});

it("tries again after a passing refusal, and leaves a definite one alone", async () => {
  // An internal error counts as passing, so the same subscription recovers once the server answers
  // properly.
  server.answers["subscribe"] = () => refusal(GATEWAY_ERROR.INTERNAL);
  const passing = listen("t");
  await pass(500);
  server.answers["subscribe"] = ({ payload }) =>
    (payload["topics"] as string[]).includes("secret")
      ? refusal(GATEWAY_ERROR.PERMISSION_DENIED, { topics: ["secret"] })
      : ok("subscribe");
  await pass(10_000);
  expect(passing.statuses.at(-1)).toBe("connected");

  const refused = listen("secret");
  // A whole minute brings no second request, because a denied permission is final for this
  // subscription.
  await pass(60_000);
  expect(refused.statuses).toEqual(["connecting", "error"]);
  expect(asked("subscribe").filter((topic) => topic === "secret")).toHaveLength(1);
  passing.stop();
  refused.stop();
});

it("gives a screen its topic only in an organisation that can be reached", async () => {
  testWindow.enterOrganization(null);
  const onEvent = vi.fn();
  const { result, unmount, rerender } = renderHook(
    ({ topic }) => useGatewayTopicSubscription({ topic, onEvent }),
    { initialProps: { topic: "t" }, wrapper: StrictMode },
  );
  await settle();
  expect(result.current.status).toBe("idle");

  await act(async () => testWindow.enterOrganization("org-1"));
  await settle();
  expect(result.current.status).toBe("connected");
  server.event("t", "1-0");
  expect(onEvent).toHaveBeenCalledOnce();

  const { setOrganizationAccessRecoveryInFlight } = useConnectionStateStore.getState();
  act(() => setOrganizationAccessRecoveryInFlight(true));
  // Holds without `settle`: the hook works out "idle" while rendering and doesn't wait for the
  // subscription to report it.
  expect(result.current.status).toBe("idle");
  act(() => setOrganizationAccessRecoveryInFlight(false));
  rerender({ topic: "u" });
  await settle();
  // The screen has moved on to "u", so this event mustn't reach it and "2-0" is missing from the
  // list below.
  server.event("t", "2-0");
  server.event("u", "3-0");
  expect(onEvent.mock.calls.map(([message]) => (message as GatewayMessage).event_id)).toEqual(["1-0", "3-0"]);
  unmount();
  await settle();
  expect(asked("unsubscribe").at(-1)).toBe("u");
});
