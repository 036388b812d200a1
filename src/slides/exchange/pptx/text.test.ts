import { expect, it } from "vitest";
import { createExportContext } from "./context.ts";
import { inParagraphs } from "./preparedDeck.ts";
import { textRunsFromHtml } from "./text.ts";

const context = createExportContext({
  pages: [
    { id: "one", elements: [] },
    { id: "two", elements: [] },
  ],
});
const runsOf = (html: string, defaults = {}) =>
  textRunsFromHtml(html, { defaultFontSize: 18, defaultColor: "#112233", ...defaults }, context);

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
    [{ listInset: 18 }, { listInset: 54, capitals: true }],
  ],
  ["<p><mark>A</mark></p>", [{ highlight: "FFFF00" }]],
  [
    '<p><span data-theme-color-key="accent2" style="color:#ff0000">A</span></p>',
    [{ color: { scheme: "accent2" } }],
  ],
  [
    '<p><a href="#page-2">A</a><a href="javascript:x">B</a></p>',
    [{ hyperlink: { slide: 2 } }, { hyperlink: undefined }],
  ],
  ['<p><span style="letter-spacing:2px">A</span></p>', [{ charSpacing: 1.5 }]],
])("reads %s", (html, looks) => {
  const runs = runsOf(html);
  expect(runs.map(({ options }) => options)).toMatchObject(looks);
});

it("puts all that a text may hold into paragraphs and lists", () => {
  const written = inParagraphs(
    "bare <b>words</b><h1>Head</h1><ul><li>item<ul><li>inner</li></ul></li></ul><pre>a\nb</pre>",
    10,
  );
  const runs = runsOf(written);
  expect(runs.map(({ text }) => text)).toEqual(["bare ", "words", "Head", "item", "inner", "a", "b"]);
  expect(runs[2]!.options).toMatchObject({ bold: true, fontSize: 20 });
});
