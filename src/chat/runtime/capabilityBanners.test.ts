/*
 * Tests the banners from outside: notices go in through handleAgentEvent, model choices through
 * applySessionModelEvent, and the result is read from the runtime store. The tests share the
 * session "s", so the reset actions run after each one.
 */
import { afterEach, expect, test } from "vitest";
import type { CapabilityNotice } from "#protocol/agent/events.ts";
import { runAllResetActions } from "#src/services/resets.ts";
import { dismissCapabilityBanner } from "./capabilityBanners.ts";
import { handleAgentEvent } from "./events/handleEvent.ts";
import { applySessionModelEvent } from "./sessionModel.ts";
import { useChatRuntimeStore } from "./useChatRuntimeStore.ts";

afterEach(() => runAllResetActions("logout"));

const banners = () => useChatRuntimeStore.getState().capabilityBannersBySessionId.s ?? [];
/**
 * Dismissed banners stay in the store, so they are filtered out here and not in banners().
 */
const shown = () => banners().flatMap((one) => (one.isDismissed ? [] : one.feature));
const tell = (feature: string, more: Partial<CapabilityNotice> = {}) =>
  handleAgentEvent("s", {
    type: "agent.stream.capability",
    payload: { kind: "downgrade", feature, fallback_to: "text", model: "a", ...more },
  });
const choose = (current_model_id: string) =>
  applySessionModelEvent("s", { current_model_id, context_tier_id: null, model_param_overrides: null });

test("what a model can't do is said once, and again only after another one was chosen", () => {
  tell("vision");
  tell("vision");
  tell("documents");
  // The cast gets a kind past the types that the code doesn't know; such a notice leaves no
  // banner.
  tell("nothing", { kind: "praise" as never });
  expect(shown()).toEqual(["vision", "documents"]);
  dismissCapabilityBanner("s", banners()[0]!);
  // The dismissed banner is still in the list and keeps the same notice from coming up again.
  tell("vision");
  expect(shown()).toEqual(["documents"]);

  // The banners speak of model "a" already, so choosing it drops none.
  choose("a");
  expect(shown()).toEqual(["documents"]);
  // Here all go, the dismissed one too, which is why "vision" can be said again below.
  choose("b");
  expect(banners()).toEqual([]);
  tell("vision", { model: "b" });
  expect(shown()).toEqual(["vision"]);
});

test("of many notices the last ten stay", () => {
  // The eleventh notice pushes out "1".
  for (let number = 1; number <= 11; number++) tell(String(number));
  expect(shown()).toEqual(["2", "3", "4", "5", "6", "7", "8", "9", "10", "11"]);
});
