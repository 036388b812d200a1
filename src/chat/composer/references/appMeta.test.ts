/*
 * Checks the limits of validateAppMeta by giving it values just within a bound and one step past
 * it. The table pairs each bad value with the message it must raise, so the path named in the
 * error is tested too.
 */
import { expect, test } from "vitest";
import {
  MAX_APP_META_ARRAY_LENGTH,
  MAX_APP_META_DEPTH,
  MAX_APP_META_KEYS,
  validateAppMeta,
} from "./appMeta.ts";

/**
 * nested(0) is [] and nested(2) is [[[]]], so the innermost array lies at exactly the given depth.
 */
const nested = (depth: number): unknown => (depth === 0 ? [] : [nested(depth - 1)]);
/**
 * 1,000 characters are over the usual 500, yet under the longer limits of current_file_path and
 * url.
 */
const long = "x".repeat(1_000);

test("what a tab tells of itself may be small things of any kind", () => {
  const meta = { current_file_path: long, line: 3, isOpen: true, none: null, absent: undefined, tags: ["a"] };
  expect(() => validateAppMeta(meta)).not.toThrow();
  expect(() => validateAppMeta(nested(MAX_APP_META_DEPTH))).not.toThrow();
});

test.each<[string, unknown]>([
  [
    `nesting exceeds max depth at appMeta${"[0]".repeat(MAX_APP_META_DEPTH + 1)}`,
    nested(MAX_APP_META_DEPTH + 1),
  ],
  ["string exceeds max length at appMeta.a.title", { a: { title: long } }],
  // the longer limit is that of the field alone
  ["string exceeds max length at appMeta.url[0]", { url: [long] }],
  ["array exceeds max length at appMeta.rows", { rows: Array(MAX_APP_META_ARRAY_LENGTH + 1).fill(0) }],
  [
    "object exceeds max keys at appMeta",
    Object.fromEntries(Array.from({ length: MAX_APP_META_KEYS + 1 }, (_, key) => [key, 0])),
  ],
  ['forbids body field "Messages" at appMeta.chat', { chat: { Messages: [] } }],
  ["unsupported value type at appMeta.at", { at: new Date() }],
])("appMeta %s", (problem, meta) => {
  expect(() => validateAppMeta(meta)).toThrow(new Error(`appMeta ${problem}`));
});
