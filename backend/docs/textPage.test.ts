/*
 * Checks that an unbroken run in a table cell gets a break place after twelve signs, a paragraph
 * none.
 */
import { expect, it } from "vitest";
import { withWholeWords } from "./textPage.ts";

it("lets long words of a cell go on in the next line, but cuts no sign in two", () => {
  expect(withWholeWords("<p>aaaaaaaaaaaabbb</p><td>aaaaaaaaaaa😀bbb</td><td>aaaaaaaaaaa&amp;bbb</td>")).toBe(
    "<p>aaaaaaaaaaaabbb</p><td>aaaaaaaaaaa😀<wbr>bbb</td><td>aaaaaaaaaaa&amp;<wbr>bbb</td>",
  );
});
