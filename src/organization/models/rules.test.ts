/*
 * Checks the rules of this folder that work without a server or a rendered component: naming a
 * provider, completing an address, classifying a failed probe and reading the chosen model out of
 * the settings. Most are tables of input and expected result, where each row stands for one branch
 * or edge case.
 */
import { expect, test } from "vitest";
import type { ModelSettings } from "#protocol/api/llm.ts";
import { type ChoiceKind, chosenIn, FOLLOW_MAIN, FOLLOW_ORGANIZATION } from "./choices.ts";
import { classifyErrorText, classifyProbeFailure, extractStatusCode } from "./probeFailure.ts";
import { suggestProviderKey } from "./providerKey.ts";
import { completeAddress } from "./services.ts";

/**
 * Exactly as long as a provider key may be, so any suffix forces the name to be cut.
 */
const long = "k".repeat(64);
/**
 * The keys that are taken once a name has been given out `last` times: the plain one, then -2, -3
 * and so on. The cut leaves 62 characters before "-9" but 61 before "-10", which keeps each at 64.
 */
const upTo = (last: number) => [
  long,
  ...Array.from({ length: last - 1 }, (_, n) => `${long.slice(0, n + 2 < 10 ? 62 : 61)}-${n + 2}`),
];

// The third row shows that existing keys are compared trimmed and in lower case: "OpenAI " takes
// "openai", "openai-2" is taken too, and 3 is the next number. In the fourth, the host differs
// from the official one and joins the name, its colon turned into a dash.
test.each([
  ["", "", [], "openai"],
  [" OpenAI ", "https://api.openai.com/v1/", [], "openai"],
  ["openai", "https://api.openai.com", ["OpenAI ", "openai-2"], "openai-3"],
  ["openai", "http://10.0.0.5:8000/v1", [], "openai-10.0.0.5-8000"],
  [long, "", [long], `${long.slice(0, 62)}-2`],
  [long, "", upTo(9), `${long.slice(0, 61)}-10`],
])("a new %s at %s besides %j", (type, baseUrl, existingKeys, expected) => {
  const officialBaseUrl = "https://api.openai.com/v1";
  expect(suggestProviderKey(type, baseUrl, { officialBaseUrl, existingKeys })).toBe(expected);
});

test("a provider still gets a name of its own when a hundred have the same", () => {
  // With the plain name and -2 to -99 all taken, the numbering runs out and the suffix comes from
  // the clock. The test therefore checks the shape and length instead of an exact value.
  const suggested = suggestProviderKey(long, "", { existingKeys: upTo(99) });
  expect(suggested).toMatch(/^k{50,}-[a-z0-9]+$/);
  expect(suggested).toHaveLength(64);
});

// Local hosts and bare IP addresses get http, a public name gets https, and a scheme that was
// typed stays. Null stands for input that can't become a web address.
test.each([
  ["localhost:11434", "http://localhost:11434"],
  [" 192.168.1.5:8080/v1 ", "http://192.168.1.5:8080/v1"],
  ["[::1]:8080", "http://[::1]:8080"],
  ["studio.local:1234", "http://studio.local:1234"],
  // a key goes there
  ["api.example.com/v1", "https://api.example.com/v1"],
  ["http://api.example.com", "http://api.example.com"],
  ["file:///etc/passwd", null],
  ["my server", null],
  ["", null],
])("%j typed as an address", (typed, address) => expect(completeAddress(typed)).toBe(address));

// Numbers outside 400 to 599 don't count, and neither does an error number without a word or
// layout that marks it as a status, as in "there are 500 models".
test.each([
  ["status: 200, then HTTP 503", 503],
  [" 404 ", 404],
  ["200", undefined],
  ["Error code: 429 - slow down", 429],
  ["401 Unauthorized", 401],
  ["there are 500 models", undefined],
])("the status in %j", (text, status) => expect(extractStatusCode(text)).toBe(status));

// The first two rows share a code and differ in status, which alone separates "forbidden" from
// "unauthorized". They also show that the case of the code doesn't matter.
test.each([
  [{ error_code: "AUTH_FAILED", status_code: 403 }, "forbidden", 403],
  [{ error_code: "auth_failed", status_code: 401 }, "unauthorized", 401],
  [{ status_code: 502 }, "serverError", 502],
  [{ details: { status_code: 429 } }, "rateLimited", 429],
  [{ error: "insufficient_quota" }, "quotaExceeded", undefined],
  [{ error_code: "SERVER_ERROR" }, "serverError", undefined],
  [{}, "generic", undefined],
])("a test that failed with %j", (failure, kind, status) =>
  expect(classifyProbeFailure(failure)).toEqual(status === undefined ? { kind } : { kind, status }),
);

test("a timeout goes before the network that it happened in", () => {
  expect(classifyErrorText("Network unreachable: the request timed out")).toBe("timeout");
  expect(classifyErrorText("teapot")).toBeUndefined();
});

/**
 * Settings in which nobody has chosen anything; each row below changes only what it is about.
 */
const settings = (changes: Partial<ModelSettings> = {}): ModelSettings => ({
  models: [],
  default_model_id: null,
  user_default_model_id: null,
  subagent_policy: { mode: "inherit" },
  user_subagent_policy: { mode: "inherit" },
  ...changes,
});

// With nothing chosen, a person's own choice follows the organisation, while the shared one is
// undefined, having nothing above it to follow. Shared subagents fall back to the main model
// instead.
test.each<[ChoiceKind, Partial<ModelSettings>, string | undefined]>([
  ["own", {}, FOLLOW_ORGANIZATION],
  ["own", { user_default_model_id: "m" }, "m"],
  ["shared", {}, undefined],
  ["ownSubagents", {}, FOLLOW_ORGANIZATION],
  ["ownSubagents", { user_subagent_policy: { mode: "inherit_main" } }, FOLLOW_MAIN],
  ["ownSubagents", { user_subagent_policy: { mode: "fixed", model_id: "m" } }, "m"],
  ["ownSubagents", { user_subagent_policy: { mode: "fixed", model_id: "" } }, FOLLOW_MAIN],
  ["sharedSubagents", {}, FOLLOW_MAIN],
  ["sharedSubagents", { subagent_policy: { mode: "fixed", model_id: "m" } }, "m"],
])("what is chosen for %s with %j", (kind, changes, chosen) =>
  expect(chosenIn(settings(changes), kind)).toBe(chosen),
);
