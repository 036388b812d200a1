/*
 * Checks how HTML becomes text runs, and how inParagraphs rewrites HTML before that. Some tests
 * feed textRunsFromHtml directly and compare options or words, some compare the HTML that
 * inParagraphs writes, and others chain the two as an export does. All runs are made through
 * runsOf, with one shared context.
 */
import { expect, it } from "vitest";
import { createExportContext } from "./context.ts";
import { inParagraphs } from "./inParagraphs.ts";
import { textRunsFromHtml } from "./text.ts";

/**
 * Two pages are needed so that a link to "#page-2" has a slide to point at.
 */
const context = createExportContext({
  pages: [
    { id: "one", elements: [] },
    { id: "two", elements: [] },
  ],
});
/**
 * The size of 18 and the colour 112233 are what the cases below expect wherever the HTML says
 * nothing itself.
 */
const runsOf = (html: string, defaults = {}) =>
  textRunsFromHtml(html, { defaultFontSize: 18, defaultColor: "#112233", ...defaults }, context);

// Looks are compared as subsets, so an empty object accepts any options, but the number of runs
// must match. Pixels turn into points by 3/4: a line height of 24px is 18, and a letter spacing of
// 2px is 1.5. Indents of nested lists add up: 18pt and 36pt give a margin of 54, and 10pt with an
// inner list of 27 gives 37.
it.each([
  ["<p>A</p><p>B</p>", [{ breakLine: true }, { breakLine: undefined }]],
  [
    '<p style="text-align: center"><span style="color:#ff0000;font-size:24pt">A</span>B</p>',
    [
      { align: "center", color: "FF0000", fontSize: 24 },
      { color: "112233", fontSize: 18 },
    ],
  ],
  ["<p>A</p><p></p><p>B</p>", [{}, { fontSize: 18, breakLine: true }, {}]],
  [
    "<ol><li><p>A</p><p>B</p></li><li><p>C</p></li></ol>",
    [
      { bullet: { numbering: "arabicPeriod" } },
      { bullet: undefined, indentLevel: 1 },
      { bullet: { numbering: "arabicPeriod" } },
    ],
  ],
  ['<p style="line-height: 150%">A</p>', [{ lineSpacingMultiple: 1.5 }]],
  ['<p style="line-height: 24px">A</p>', [{ lineSpacing: 18 }]],
  ['<p style="padding-left: 200px">A</p>', [{ indentLevel: 4 }]],
  [
    '<ul data-bullet-char="•"><li><p>A</p><ol><li><p>B</p></li></ol></li></ul>',
    [{ bullet: { characterCode: "2022" } }, { bullet: { numbering: "arabicPeriod" }, indentLevel: 1 }],
  ],
  [
    '<ol type="a"><li><p>A</p><ol><li>B</li></ol></li></ol>',
    [{ bullet: { numbering: "alphaLcPeriod" } }, { bullet: { numbering: "alphaLcPeriod" } }],
  ],
  [
    '<ul style="padding-left:18pt"><li><p>A</p><ul style="padding-left:36pt"><li><p><span style="text-transform:uppercase">B</span></p></li></ul></li></ul>',
    [
      { margin: 18, hanging: 13.5 },
      { margin: 54, hanging: 13.5, capitals: "all" },
    ],
  ],
  ["<p><mark>A</mark></p>", [{ highlight: "FFFF00" }]],
  ['<p><span style="background-color: #ff0000">A</span></p>', [{ highlight: "FF0000" }]],
  [
    '<p><span data-theme-color-key="accent2" style="color:#ff0000">A</span></p>',
    [{ color: { scheme: "accent2" } }],
  ],
  [
    '<p><a href="#page-2">A</a><a href="javascript:x">B</a></p>',
    [{ hyperlink: { slide: 2 } }, { hyperlink: undefined }],
  ],
  ['<p><span style="letter-spacing:2px">A</span></p>', [{ charSpacing: 1.5 }]],
  [
    '<div style="color:#ff0000;text-align:right"><p style="font-size:24pt;font-variant:small-caps">A</p></div>',
    [{ color: "FF0000", align: "right", fontSize: 24, capitals: "small" }],
  ],
  [
    '<ul style="padding-left:10pt"><li><p>A</p><ol><li><p>B</p></li></ol></li></ul>',
    [
      { margin: 10, hanging: 10 },
      { margin: 37, hanging: 27 },
    ],
  ],
])("reads %s", (html, looks) => {
  const runs = runsOf(html);
  expect(runs.map(({ options }) => options)).toMatchObject(looks);
});

// In the first case the item's words sit in a quote beside an inner list; in the second a list
// stands directly in a list, not in an item. Neither may lose or repeat words.
it.each([
  "<ul><li><blockquote><p>A</p></blockquote><ul><li>B</li></ul></li></ul>",
  "<ol><li>A</li><ul><li>B</li></ul></ol>",
])("keeps all words of a list within a list: %s", (html) => {
  expect(runsOf(inParagraphs(html)).map(({ text }) => text)).toEqual(["A", "B"]);
});

it("tells the number of the page from other digits", () => {
  // The number stands inside a further tag, so the mark has to reach down to the nested text. The
  // 9 is a digit too but must stay plain text.
  const runs = runsOf('<p>Page <span data-page-number="true"><b>3</b></span> of 9</p>');
  expect(runs.map(({ text, isPageNumber = false }) => [text, isPageNumber])).toEqual([
    ["Page ", false],
    ["3", true],
    [" of 9", false],
  ]);
});

it("says of a paragraph that it runs from right to left", () => {
  // The text is wrapped in the Unicode marks that isolate words running from right to left. They
  // must not stay in the words, and runs left without text are filtered out before the comparison.
  const [first, last] = runsOf("<p>\u2067<b>مرحبا</b> Ann\u2069</p>").filter(({ text }) => text);
  expect([first!.text, last!.text]).toEqual(["مرحبا", " Ann"]);
  expect(runsOf("<p>\u2067مرحبا\u2069</p>")[0]!.options).toMatchObject({ isFromRight: true });
});

// Relative sizes are worked out against what surrounds them: 1.5em within 20pt is 30pt, and 50% is
// 10pt. Spacing of 0.1em at 20px is 2px, written as 1.5pt. Code is written at nine tenths of the
// size around it, so 10pt becomes 9pt.
it.each([
  ["spaces as pages draw them", "<p>\n  a  <b> b</b> </p>", "<p>a <b>b</b></p>"],
  [
    "sizes by those around them",
    '<div style="font-size: 20pt"><p style="font-size: 1.5em">a</p><p><b style="font-size: 50%">b</b></p></div>',
    '<div style="font-size: 20pt"><p style="font-size: 30pt">a</p><p><b style="font-size: 10pt">b</b></p></div>',
  ],
  [
    "room between letters",
    '<p style="font-size: 20px; letter-spacing: 0.1em">a</p>',
    '<p style="font-size: 20px; letter-spacing: 1.5pt">a</p>',
  ],
  [
    "code and nearly bold letters",
    '<p style="font-size: 10pt"><code>a</code><b style="font-weight: 600">b</b></p>',
    '<p style="font-size: 10pt"><code style="font-family: Consolas; font-size: 9pt">a</code><b style="font-weight: bold">b</b></p>',
  ],
  [
    "what is ticked off",
    '<ul data-type="taskList"><li data-checked="true"><label><input type="checkbox"></label><div><p>a</p></div></li></ul>',
    '<ul data-bullet-char="☑"><li data-checked="true"><div><p>a</p></div></li></ul>',
  ],
  [
    "the marks of lists within lists",
    '<ul data-bullet-char="■"><li><p>a</p><ul><li><p>b</p></li></ul></li></ul>',
    '<ul data-bullet-char="■"><li><p>a</p><ul data-bullet-char="◦"><li><p>b</p></li></ul></li></ul>',
  ],
])("writes %s", (_what, html, written) => {
  // A semicolon before a closing quote is dropped, so that the expected styles can be written
  // without a last one.
  expect(inParagraphs(html).replaceAll(';"', '"')).toBe(written);
});

it("puts all that a text may hold into paragraphs and lists", () => {
  // The size of 10 passed here is the base for the heading, which is expected at twice that.
  const written = inParagraphs(
    "bare <b>words</b><h1>Head</h1><ul><li>item<ul><li>inner</li></ul></li></ul><pre>a\nb</pre>",
    10,
  );
  // Since runsOf has a default size of 18, the 20 of the heading can only come from what
  // inParagraphs wrote. The line break within the pre must split it into two runs.
  const runs = runsOf(written);
  expect(runs.map(({ text }) => text)).toEqual(["bare ", "words", "Head", "item", "inner", "a", "b"]);
  expect(runs[2]!.options).toMatchObject({ bold: true, fontSize: 20 });
});
