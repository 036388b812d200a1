/*
 * Sends messages through `toFrame` and `fromFrame` and checks what arrives, what is refused, and
 * that the sender's message keeps its bytes.
 */
import { expect, test } from "vitest";
import { fromFrame, toFrame } from "./frames.ts";

const bytes = new Uint8Array([9, 1, 255, 9]);

test.each<[what: string, value: unknown, arrived: unknown]>([
  ["a buffer", bytes.buffer, bytes],
  ["only what a view shows", bytes.subarray(1, 3), new Uint8Array([1, 255])],
  ["numbers", new Uint16Array([1, 256]), new Uint8Array([1, 0, 0, 1])],
  ["no bytes at all", new Uint8Array(), new Uint8Array()],
  ["bytes in a list", [{ a: null }, bytes, { b: [bytes] }], [{ a: null }, bytes, { b: [bytes] }]],
])("%s crosses whole", (_what, value, arrived) => {
  // Each Chinese letter takes three bytes in UTF-8, so a length counted in letters would cut the
  // JSON short.
  const message = { type: "call", args: ["说明", value], last: 1 };
  expect(fromFrame(toFrame(message))).toEqual({ type: "call", args: ["说明", arrived], last: 1 });
  expect(message.args[1]).toBe(value);
});

test("a blob is refused, because only its bytes could cross", () => {
  expect(() => toFrame({ args: [new Blob(["a"])] })).toThrow("send its bytes");
});

test("bytes reach no place that the message doesn't have", () => {
  // `__proto__` is no own member of `a`, so the way ends in undefined, not in the null that
  // `putBack` demands.
  const json = new TextEncoder().encode(
    JSON.stringify({ message: { a: {} }, places: [{ at: ["a", "__proto__", "toString"], length: 1 }] }),
  );
  // The JSON is shorter than 256 bytes, so the last of the four length bytes holds it.
  const frame = new Uint8Array([0, 0, 0, json.length, ...json, 1]);
  expect(() => fromFrame(frame)).toThrow("no place");
});
