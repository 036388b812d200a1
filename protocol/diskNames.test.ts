/*
 * Checks that file names, even those with bytes that aren't UTF-8, survive the way from disk to
 * string and back, and through their percent-encoded form.
 */
import { expect, test } from "vitest";
import { bytesOfName, decodeName, encodeName, nameFromBytes } from "./diskNames.ts";

/**
 * With latin1 each "\xNN" becomes exactly one byte; as UTF-8, "\xe9" would become two.
 */
const bytes = (text: string) => Uint8Array.from(Buffer.from(text, "latin1"));

test.each([
  ["a plain name", "caf\xc3\xa9 \xf0\x9f\x91\x8b.txt", "café 👋.txt"],
  ["another encoding", "caf\xe9.txt", "caf\udce9.txt"],
  ["a letter that is cut off, before a whole one", "\xe4\xb8\xe4\xb8\xad", "\udce4\udcb8中"],
  ["what only looks like a letter", "\xc0\xaf\xed\xa0\x80", "\udcc0\udcaf\udced\udca0\udc80"],
  ["a mark at the beginning", "\xef\xbb\xbfa\xff", "\ufeffa\udcff"],
])("%s comes back to its file", (_, onDisk, name) => {
  expect(nameFromBytes(bytes(onDisk))).toBe(name);
  expect(bytesOfName(name)).toEqual(bytes(onDisk));
  expect(encodeName(name)).toMatch(/^[\w.%~-]+$/);
  expect(decodeName(encodeName(name))).toBe(name);
});

test("what isn't encoded fails, as always", () => {
  expect(() => decodeName("100%")).toThrow(URIError);
  expect(encodeName("a/b")).toBe(encodeURIComponent("a/b"));
});
