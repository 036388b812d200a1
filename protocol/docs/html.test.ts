// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { htmlToMarkdown } from "./fromHtml.ts";
import { markdownToDocument } from "./fromMarkdown.ts";
import type { DocumentNode } from "./nodes.ts";
import { documentToHtml } from "./toHtml.ts";

const html = (markdown: string) => documentToHtml(markdownToDocument(markdown));
const inParagraph = (...content: DocumentNode[]): DocumentNode => ({
  type: "doc",
  content: [{ type: "paragraph", content }],
});
/**
 * Builds the node by hand, so the mark's attributes reach the writer as they are, without passing
 * the Markdown reader first.
 */
const marked = (type: string, attrs: object) =>
  documentToHtml(inParagraph({ type: "text", text: "a", marks: [{ type, attrs: { ...attrs } }] }));

// The strings are compared whole, so the order of the attributes counts, too. A list's start is
// written where it isn't 1, and "t=30s" in a video's address becomes "start=30".
test.each([
  [
    "- [x] a",
    '<ul data-type="taskList" class="task-list"><li data-type="taskItem" data-checked="true"><label><input type="checkbox" disabled checked><span></span></label><div><p>a</p></div></li></ul>',
  ],
  ["| a |\n| --- |", "<table><thead><tr><th><p>a</p></th></tr></thead></table>"],
  ["<table><tr><td>a</td></tr></table>", "<table><tbody><tr><td><p>a</p></td></tr></tbody></table>"],
  ["1. a", "<ol><li><p>a</p></li></ol>"],
  ["3. a", '<ol start="3"><li><p>a</p></li></ol>'],
  ["$a<b$", '<p><span class="math-inline" data-latex="a&lt;b"><code class="math">a&lt;b</code></span></p>'],
  ["***a***", "<p><em><strong>a</strong></em></p>"],
  ["```ts\na<b\n```", '<pre><code class="language-ts">a&lt;b</code></pre>'],
  [
    "[YouTube](https://www.youtube.com/watch?v=abcdefgh&t=30s)",
    '<div data-youtube-video><iframe src="https://www.youtube-nocookie.com/embed/abcdefgh?start=30" width="640" height="480" allowfullscreen sandbox="allow-scripts allow-same-origin allow-presentation"></iframe></div>',
  ],
])("%s is written as HTML", (markdown, expected) => {
  expect(html(markdown)).toBe(expected);
});

test("colours that are none are left out", () => {
  expect(marked("highlight", {})).toBe('<p><mark data-color="yellow">a</mark></p>');
  expect(marked("textStyle", { color: "rgb(1, 2, 3)" })).toBe(
    '<p><span style="color: rgb(1, 2, 3)">a</span></p>',
  );
  // The value would bring a second declaration into the style attribute, so the whole mark goes
  // and the bare word stays.
  expect(marked("textStyle", { color: "red; background: url(x)" })).toBe("<p>a</p>");
});

test("stored pictures are written for readers outside alone", () => {
  const picture = inParagraph({ type: "image", attrs: { fileId: "f", alt: '"' } });
  // The picture has an id but no address, and without assets there is nothing to look the id up
  // in.
  expect(documentToHtml(picture)).toBe("<p></p>");
  expect(documentToHtml(picture, { whole: true, assets: { f: { url: "/f.png" } } })).toBe(
    '<p><img src="/f.png" alt="&quot;" data-file-id="f"></p>',
  );
});

test("cells that reach down stay within the head of their table", () => {
  const table = markdownToDocument(
    '<table><tr><th rowspan="2">a</th><th>b</th></tr><tr><th>c</th></tr><tr><td>d</td><td>e</td></tr></table>',
  );
  // Takes away paragraphs, cells and the table itself but leaves rows and sections: "\b" keeps
  // "th" from matching the beginning of "thead".
  const rows = documentToHtml(table, { whole: true }).replace(/<\/?(p|t[dh]|table)\b[^>]*>/g, "");
  // Cell "a" covers both first rows, so they have to stay in one section; the body begins at "d".
  expect(rows).toBe("<thead><tr>ab</tr><tr>c</tr></thead><tbody><tr>de</tr></tbody>");
});

test("HTML from outside becomes simple Markdown", () => {
  const page = `<h2> A </h2><p>b <b>c</b><br>d</p><ol><li>e</li><li><a href="/f">f</a></li></ol><div><p></p><p></p></div>
    <pre><code>g\n</code></pre><table><tr><th>h</th><td>i</td></tr></table>`;
  // Blanks at the beginning of lines are dropped before comparing, so this test says nothing about
  // indentation.
  expect(htmlToMarkdown(page).replace(/\n +/g, "\n")).toBe(
    "## A\n\nb **c**\nd\n\n1. e\n2. [f](/f)\n\n```\ng\n```\n\n| h | i |",
  );
});

test("lists keep their levels, and marks their words, as Markdown", () => {
  const list =
    "<ul><li><p>a <b>b </b>c</p><ol><li><p>d</p></li><li><p>e</p></li></ol></li><li><p>f</p></li></ul>";
  // The blank in "b " moves behind the signs, since a run of signs after a blank can't close a
  // mark.
  expect(htmlToMarkdown(list)).toBe("- a **b** c\n  1. d\n  2. e\n- f");
});

test("links to headings work on pages for others, too", () => {
  const document = markdownToDocument("[Next](#das-nächste-stück)\n\n## Das nächste Stück!");
  // The id follows the same rule as the written link: lower case, hyphens for blanks, no "!".
  expect(documentToHtml(document, { whole: true })).toBe(
    '<p><a href="#das-nächste-stück">Next</a></p><h2 id="das-nächste-stück">Das nächste Stück!</h2>',
  );
});
