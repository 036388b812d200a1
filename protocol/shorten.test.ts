/*
 * Checks that shortening leaves fitting texts alone and splits no emoji.
 */
import { expect, test } from "vitest";
import { shorten } from "./shorten.ts";

test("what is shortened ends in a whole character", () => {
  expect(["boat", "boats", "boa🛟!"].map((text) => shorten(text, 4))).toEqual(["boat", "boat…", "boa…"]);
});
