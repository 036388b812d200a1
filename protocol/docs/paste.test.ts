// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { normalizeMarkdownMath } from "./math.ts";
import { judgePasted } from "./paste.ts";

/**
 * Has a heading, a list and bold words, so the text itself is clearly Markdown and only the HTML
 * beside it differs between the cases.
 */
const MARKDOWN = "# A\n\n- b\n- **c**";

// The answer is "markdown", "lines", or null for neither. In the two cases with Markdown as code,
// the code makes up 6 of 10 characters and then 4 of 10, so the limit lies between those shares.
test.each<[what: string, text: string, html: string, answer: string | null, editorData?: string]>([
  ["from a Markdown file", "a", "", "markdown", '{"mode":"md"}'],
  ["from a program's source", "a", "", null, '{"mode":"typescript"}'],
  ["from an editor that says nothing sensible", "a", "", null, "{"],
  ["an answer of a chat", MARKDOWN, `<div style="color: red; white-space: pre-wrap">x</div>`, "markdown"],
  ["the same within a paragraph", MARKDOWN, `<p style="white-space: pre-wrap">x</p>`, null],
  ["mostly Markdown as code", "a", `<pre><code class="language-md">aaaaaa</code></pre>bbbb`, "markdown"],
  ["some Markdown as code", "a", `<pre><code class="language-md">aaaa</code></pre>bbbbbb`, null],
  ["text that only stands in a frame", "a\n\nb", "<pre>a\n\nb</pre>", "lines"],
  ["code in colours", "a", `<pre><span class="hljs-keyword">a</span></pre>`, null],
  ["code with a language", "a", `<pre><code class="language-ts">a</code></pre>`, null],
])("%s is pasted as it is meant", (_, text, html, answer, editorData) => {
  // Without HTML on the clipboard there is no body at all, not an empty one.
  const body = html ? new DOMParser().parseFromString(html, "text/html").body : null;
  expect(judgePasted({ text, body, ...(editorData !== undefined && { editorData }) })).toBe(answer);
});

// Doubled backslashes are halved before frac, but stay in the matrix, where they end a row. Code,
// inline or fenced, is left as it is.
test.each([
  [String.raw`\(x^2\) and \\(y\\)`, "$x^2$ and $y$"],
  [String.raw`\[x \in [0, 1]\]`, String.raw`$$x \in [0, 1]$$`],
  [String.raw`$a\\\\b$ $$\\frac{a}{b}$$`, String.raw`$a\\b$ $$\frac{a}{b}$$`],
  // rows of a matrix
  [String.raw`$$\begin{matrix}a\\b\end{matrix}$$`, String.raw`$$\begin{matrix}a\\b\end{matrix}$$`],
  ["`\\(x\\)`\n```\n\\[y\\]\n```", "`\\(x\\)`\n```\n\\[y\\]\n```"],
])("%s is a formula as documents write it", (text, normalized) => {
  expect(normalizeMarkdownMath(text)).toBe(normalized);
});
