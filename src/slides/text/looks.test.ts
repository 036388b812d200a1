/*
 * Sends HTML through an editor and `storedHtml()`, then compares what returns with what went in.
 * `edited()` makes that trip and leaves its editor in `editor`, where a test can go on writing.
 * Styles and tags come from the protocol's lists, so a name added there is tried as well unless a
 * filter leaves it out.
 */
import { Editor } from "@tiptap/core";
import { afterEach, expect, it } from "vitest";
import { SLIDE_TEXT_STYLES, SLIDE_TEXT_TAGS } from "#protocol/slides/text.ts";
import { buildSlideRichTextExtensions } from "./richTextExtensions.ts";
import { storedHtml } from "./storedHtml.ts";

let editor: Editor;
const edited = (content: string) =>
  storedHtml((editor = new Editor({ content, extensions: buildSlideRichTextExtensions() })).state.doc);
afterEach(() => editor.destroy());

const VALUES: Record<string, string> = {
  color: "#ff0000",
  "background-color": "#00ff00",
  "font-size": "18pt",
  "font-family": "Georgia",
  "font-weight": "300",
  "letter-spacing": "2px",
  "text-decoration-style": "wavy",
  "font-variant": "small-caps",
  "text-transform": "uppercase",
  "text-align": "center",
  "list-style-type": "square",
  "line-height": "1.5",
};
/** Styles that are written as tags. */
const TAGGED = ["font-style", "text-decoration", "text-decoration-line", "vertical-align"];

// The names in `TAGGED` get no attribute of their own in `looks.ts`, so they wouldn't return as a
// style. Whole names are compared: `text-decoration-style` is still tried.
it.each(SLIDE_TEXT_STYLES.filter((name) => !TAGGED.includes(name)))(
  "keeps %s of words and paragraphs through an edit",
  (name) => {
    const style = `${name}: ${VALUES[name] ?? "12px"}`;
    expect(edited(`<p style="${style}">a</p>`)).toBe(`<p style="${style}">a</p>`);
    // Matches how a name begins, so `padding` covers `padding-left` too.
    const isOfParagraphs = /^(?:text-(?:align|indent)|line-height|margin|padding|list|width|min-width)/.test(
      name,
    );
    if (!isOfParagraphs)
      expect(edited(`<p><span style="${style}">a</span></p>`)).toBe(`<p><span style="${style}">a</span></p>`);
  },
);

it.each([
  ["a colour of the theme", '<p><span data-theme-color-key="accent2" style="color: #123456">a</span></p>'],
  ["how a list is marked", '<ul data-bullet-char="–" data-bullet-color="#ff0000"><li><p>a</p></li></ul>'],
  ["how words are underlined", '<p><u data-underline-style="wavy">a</u></p>'],
  ["letters above and below", "<p>m<sup>2</sup> H<sub>2</sub>O</p>"],
  ["the number of the page", '<p>Page <span data-page-number="true">3</span></p>'],
  ["several spaces", "<p>a&nbsp;&nbsp; b</p>"],
  ["bold code", "<p><strong><code>a</code></strong></p>"],
  ["a numbering by letters", '<ol type="a" start="3"><li><p>a</p></li></ol>'],
  ["a way to another page", '<p><a href="#page-2">a</a></p>'],
])("keeps %s through an edit", (_what, html) => {
  // Sorting the letters lets attributes change places, as `type="a" start="3"` may return the
  // other way round, while a letter lost or added still fails.
  const inOrder = (text: string) => [...text].toSorted().join("");
  const kept = edited(html).replace(/ (?:target|rel|class)="[^"]*"/g, "");
  expect(inOrder(kept)).toBe(inOrder(html));
});

it("joins what several spans say of the same words", () => {
  // The inner span has no colour, so `readWordStyle()` climbs to the outer one for it: "b" ends
  // with both styles in a single span.
  const html = '<p><span style="color: #ff0000">a<span style="font-size: 20pt">b</span></span></p>';
  expect(edited(html)).toBe(
    '<p><span style="color: #ff0000">a</span><span style="color: #ff0000; font-size: 20pt">b</span></p>',
  );
});

it("knows every tag that a text may hold, or one that means the same", () => {
  const WITHIN: Record<string, (tag: string) => string> = {
    li: () => "<ul><li><p>a</p></li></ul>",
    td: () => "<table><tbody><tr><td><p>a</p></td></tr></tbody></table>",
  };
  for (const tag of Object.keys(SLIDE_TEXT_TAGS).filter(
    (name) => !/^(?:br|hr|input|col|colgroup|t.*)$/.test(name),
  ))
    expect(edited(WITHIN[tag]?.(tag) ?? `<${tag}>a</${tag}>`)).toContain("a");
});

it("keeps several spaces that somebody types", () => {
  edited("<p>a</p>");
  // Place 2 is behind the "a": the paragraph opens at 0 and its words begin at 1. Plain spaces in
  // a row would collapse when the HTML is read again, hence the `&nbsp;`.
  editor.commands.insertContentAt(2, { type: "text", text: "   b" });
  expect(storedHtml(editor.state.doc)).toBe("<p>a&nbsp;&nbsp; b</p>");
});
