/*
 * Pins how an agent's free-form settings and run limits are read when parts are missing or
 * malformed. The override cases share one object, which is written in place, read and then copied,
 * so their order matters. Each row of the limits table goes through both the yes-or-no check and
 * the normaliser, whose answers can differ.
 */
import { expect, test } from "vitest";
import {
  getCapabilityOverride,
  isExecutionLimitsEnabled,
  normalizeExecutionLimitsForCostCap,
  resolveSessionScopeId,
  setCapabilityOverride,
  withCapabilityOverride,
} from "./config.ts";

test("overrides are found, written in place, and written into a copy", () => {
  // The 0 is falsy, so `||=` puts an object in its place before going deeper.
  const config = setCapabilityOverride(
    { capabilities: 0 } as Record<string, unknown>,
    "device",
    "web",
    false,
  );
  expect(config).toEqual({ capabilities: { overrides: { device: { web: false } } } });
  // A stored false beats the fallback, because only undefined counts as absent.
  expect(getCapabilityOverride(config, "device", "web", true)).toBe(false);
  expect(getCapabilityOverride(config, "device", "shell", "none")).toBe("none");
  expect(getCapabilityOverride(null, "device", "shell", "none")).toBe("none");

  const copy = withCapabilityOverride(config, "device", "shell", "block");
  expect(copy).toEqual({ capabilities: { overrides: { device: { web: false, shell: "block" } } } });
  // The source still lacks "shell": the copy rebuilds every level on the path to the key.
  expect(getCapabilityOverride(config, "device", "shell", undefined)).toBeUndefined();
  expect(withCapabilityOverride(null, "a", "b", 1)).toEqual({ capabilities: { overrides: { a: { b: 1 } } } });
});

// 1.9 is floored to 1; 0.5 is below 1 and dropped, while `parseFloat` takes 12.5 from "12.5 a
// day".
test.each([
  [{ enabled: true }, true, undefined],
  [{ enabled: false, max_iterations_per_run: 5 }, false, undefined],
  [{ max_credits_per_run: 0 }, true, undefined],
  [{ max_iterations_per_run: 1.9 }, true, { max_iterations_per_run: 1 }],
  [{ max_iterations_per_run: 0.5, max_credits_per_run: "12.5 a day" }, true, { max_credits_per_run: 12.5 }],
  [{ max_credits_per_run: "  " }, true, undefined],
  [{ max_credits_per_run: "many" }, true, undefined],
  [{ max_credits_per_run: -3 }, true, undefined],
  [null, false, undefined],
])("the limits %j hold a run: %j, by %j", (limits, isEnabled, held) => {
  expect(isExecutionLimitsEnabled(limits)).toBe(isEnabled);
  expect(normalizeExecutionLimitsForCostCap(limits)).toEqual(held);
});

test("a conversation belongs to where its agent works", () => {
  expect(resolveSessionScopeId({ workspace_id: "w", space_id: "s" })).toBe("w");
  // An empty id is kept, since `??` passes over only null and undefined.
  expect(resolveSessionScopeId({ workspace_id: "", space_id: "s" })).toBe("");
  expect(resolveSessionScopeId({ space_id: "s" })).toBe("s");
  expect(resolveSessionScopeId(null)).toBeNull();
});
