/*
 * Runs the sanitizer over pairs of HTML and exact result: what a text may hold stays, and of other
 * tags only the words do, unless they are a script's.
 */
import { expect, it } from "vitest";
import { sanitizeSlideHtml } from "./sanitizeSlideHtml.ts";

// The constructor row needs a lookup of own keys only, since every plain object inherits that
// name; the svg row has a link outside the HTML namespace.
it.each([
  [
    '<p style="text-align: center"><span data-theme-color-key="accent1" style="color: #ff0000">a</span></p>',
    '<p style="text-align: center"><span data-theme-color-key="accent1" style="color: #ff0000">a</span></p>',
  ],
  ['<p onclick="x()" style="background: url(https://x)">a<script>b</script><!-- c --></p>', "<p>a</p>"],
  ['<a href=" javascript:x()">a</a><a href="#page-2">b</a>', '<a>a</a><a href="#page-2">b</a>'],
  ['<section><img src="x" onerror="y()"><b>a</b></section>', "<b>a</b>"],
  ['<b style="background: #fefcbf">a</b>', '<b style="background-color: #fefcbf">a</b>'],
  ["<constructor id=a>a</constructor>", "a"],
  ['<svg><a href="#">a</a></svg>', "a"],
  ['<input type="password" checked="">', '<input type="checkbox" checked="">'],
])("leaves of %s what a text may hold", (html, clean) => {
  expect(sanitizeSlideHtml(html)).toBe(clean);
});
