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
  spaces.release("s");
  spaces.acquire("s");
  vi.runAllTimers();
  expect(online()).toEqual(["ann"]);
  spaces.release("s");
  vi.runAllTimers();
  expect(online()).toEqual([]);
  vi.useRealTimers();
});
