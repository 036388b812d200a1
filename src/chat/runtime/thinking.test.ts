/*
 * Checks which thinking choices are derived from a model's profile, and how a choice survives a
 * change of model. The table feeds profiles to `getReasoningControl`; the second test passes one
 * overrides object from call to call, so its steps build on each other.
 */
import { expect, test } from "vitest";
import type { CatalogModel } from "#protocol/api/llm.ts";
import {
  restoreModelScopedParams,
  getReasoningControl,
  thinkingValue,
  mergeModelParamOverrides,
} from "./thinking.ts";

const model = (thinking: object) => ({ id: "m", runtime_profile: { thinking } }) as unknown as CatalogModel;

// A default must be among the values: with modes "off" and "deep", neither the profile's
// "standard" nor the fallback "standard" fits, so the first value, "off", is taken. An added "off"
// is no default by itself: the first row still gives "low".
test.each([
  [
    "levels once each, off first",
    { effort_levels: ["low", "low", " ", "high"], off_supported: true },
    "off low high",
    "low",
  ],
  ["the model's default", { effort_levels: ["low", "high"], default_effort: "high" }, "low high", "high"],
  ["levels before modes", { effort_levels: ["low"], modes: ["off", "standard"] }, "low", "low"],
  ["a switch", { modes: ["off", "standard"] }, "off standard", "standard"],
  ["modes without a common default", { modes: ["off", "deep"], default_mode: "standard" }, "off deep", "off"],
  ["nothing to choose", { effort_levels: [] }, undefined, undefined],
  ["no thinking", { supported: false, effort_levels: ["low"] }, undefined, undefined],
])("how long a model can think: %s", (_case, thinking, values, defaultValue) => {
  // The row is spread last, so its own `supported: false` wins.
  const control = getReasoningControl(model({ supported: true, ...thinking }));
  expect([control?.values.join(" "), control?.defaultValue]).toEqual([values, defaultValue]);
});

test("each model of a conversation keeps how long it was told to think", () => {
  const effort = (value: string) => ({ key: "reasoning_effort", value }) as const;
  const onA = mergeModelParamOverrides(null, "a", effort("high"));
  // Restoring for "b" finds no entry there and yields `by_model` alone, so the effort of "a" stays
  // stored but no longer applies.
  const onB = mergeModelParamOverrides(restoreModelScopedParams(onA, "b"), "b", {
    key: "thinking_mode",
    value: "off",
  });
  expect(onB).toMatchObject({ thinking_mode: "off" });
  expect(onB).not.toHaveProperty("reasoning_effort");
  expect(restoreModelScopedParams(onB, "a")).toMatchObject({ reasoning_effort: "high" });
  // Effort and mode exclude each other, so setting one must drop the other.
  expect(mergeModelParamOverrides(onB, "b", effort("low"))).not.toHaveProperty("thinking_mode");

  const style = mergeModelParamOverrides(onA, "a", { key: "performance_profile", value: "concise" });
  expect(style).toMatchObject({ reasoning_effort: "high", performance_profile: "concise" });
  // `toEqual` also shows that the entry of "a" is replaced and the style carried over.
  expect(mergeModelParamOverrides(style, "a", effort("low")).by_model).toEqual({
    a: { reasoning_effort: "low", performance_profile: "concise" },
  });
  // what is usual for a model counts only where nobody has chosen
  const usual = { reasoning_effort: "low" };
  expect(restoreModelScopedParams(onA, "b", usual)).toMatchObject(usual);
  // Stored entries are spread over the usual ones, so "high" beats "low" here.
  expect(restoreModelScopedParams(onA, "a", usual)).toMatchObject({ reasoning_effort: "high" });

  const control = getReasoningControl(model({ supported: true, effort_levels: ["low", "medium"] }))!;
  // a level that only another model has
  expect(thinkingValue(control, { reasoning_effort: "max" })).toBe("low");
});
