/*
 * Runs the channels against a hand-made client to check what the presence store holds once a space
 * is released. The first test covers a release followed at once by another acquire, the second a
 * presence answer that arrives too late.
 */
import type { Centrifuge } from "centrifuge";
import { expect, it, vi } from "vitest";
import { SpaceChannels } from "./spaceChannels.ts";
import { useSpacePresenceStore } from "./spacePresence.ts";

it("still shows who is there while a member list subscribes anew, and nobody once it is gone", () => {
  vi.useFakeTimers();
  const subscription = { on: vi.fn(), subscribe: vi.fn() };
  const client = { newSubscription: () => subscription, removeSubscription: vi.fn() };
  const spaces = new SpaceChannels(client as unknown as Centrifuge);
  const online = () => Object.keys(useSpacePresenceStore.getState().connectionsBySpace["s"] ?? {});

  spaces.acquire("s");
  useSpacePresenceStore.getState().addSpaceConnection("s", "ann");
  // The count falls to 0 and a timer to empty the space is set; the next acquire puts an entry
  // back before it runs, so ann stays.
  spaces.release("s");
  spaces.acquire("s");
  vi.runAllTimers();
  expect(online()).toEqual(["ann"]);
  spaces.release("s");
  vi.runAllTimers();
  expect(online()).toEqual([]);
  vi.useRealTimers();
});

it("shows nobody when the answer comes after the member list is gone", async () => {
  const answer = Promise.withResolvers<object>();
  const reactions = new Map<string, () => void>();
  const subscription = {
    state: "subscribed",
    on: (event: string, react: () => void) => reactions.set(event, react),
    subscribe: vi.fn(),
    presence: () => answer.promise,
  };
  const client = {
    newSubscription: () => subscription,
    // This state is what the late answer is checked against before it is stored.
    removeSubscription: () => void (subscription.state = "unsubscribed"),
  };
  const spaces = new SpaceChannels(client as unknown as Centrifuge);
  const online = () => useSpacePresenceStore.getState().connectionsBySpace["late"];

  spaces.acquire("late");
  reactions.get("subscribed")!();
  spaces.release("late");
  // Waits for the release's own timer to empty the space, so that a later ann could only come from
  // the answer.
  await vi.waitFor(() => expect(online()).toEqual({}));
  answer.resolve({ clients: { c1: { client: "c1", user: "ann" } } });
  await new Promise((resolve) => setTimeout(resolve));
  expect(online()).toEqual({});
});
