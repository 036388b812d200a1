/*
 * Checks which typed texts become links to deck pages, web or mail addresses, and which are
 * refused, then how an href becomes an element's link.
 */
import { expect, it } from "vitest";
import { linkFromHref, parseLinkInput } from "./links.ts";

// A digit after the colon means a port, so "localhost:3000" gets https, while "javascript:" counts
// as a scheme and is refused.
it.each([
  ["page-2", "#page-2"],
  ["#page-02", "#page-2"],
  ["3", "#page-3"],
  ["https://a.example/b?c#d", "https://a.example/b?c#d"],
  ["a.example/b", "https://a.example/b"],
  ["localhost:3000", "https://localhost:3000"],
  ["ann@a.example", "mailto:ann@a.example"],
  ["javascript:alert(1)", undefined],
  ["file:///etc/passwd", undefined],
  ["word", undefined],
  ["two words.com", undefined],
])("takes %s for a link to %s", (typed, href) => {
  expect(parseLinkInput(typed)?.href).toBe(href);
});

it("follows links within a text", () => {
  // A slide's target loses the "#" that its href carries.
  expect(linkFromHref("#page-2")).toEqual({ type: "slide", target: "page-2" });
  expect(linkFromHref("https://a.example")).toEqual({ type: "web", target: "https://a.example" });
});
