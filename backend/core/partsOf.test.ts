/*
 * Checks that partsOf cuts at paragraph breaks and keeps surrogate pairs whole.
 */
import { expect, it } from "vitest";
import { partsOf } from "./partsOf.ts";

it("cuts long texts where one reads on easily", () => {
  const paragraph = "A sentence. ".repeat(250).trim();
  expect(partsOf(`${paragraph}\n\n${paragraph}`, 4_000)).toEqual([paragraph, paragraph]);
  // The leading x puts a high surrogate at index 3999, so the cut at 4000 moves back by one.
  const emoji = partsOf("x" + "😀".repeat(3_000), 4_000);
  expect(emoji.join("")).toBe("x" + "😀".repeat(3_000));
  expect(emoji.every((part) => part.length <= 4_000 && part.isWellFormed())).toBe(true);
});
