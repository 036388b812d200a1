/*
 * These tests write small documents with documentToWord and look at what comes out. Most unzip the
 * bytes and search the XML of the body, styles or footer with patterns, so they depend on how the
 * library spells its tags and attributes. The one about to-dos goes the whole way round instead:
 * it saves the file, reads it with wordToHtml and compares the Markdown. Widths are compared with
 * each other, not with fixed numbers.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { strFromU8, unzipSync } from "fflate";
import { expect, it, onTestFinished } from "vitest";
import { markdownToDocument } from "#protocol/docs/fromMarkdown.ts";
import type { DocumentNode } from "#protocol/docs/nodes.ts";
import { fitToSchema } from "#protocol/docs/normalize.ts";
import { documentToMarkdown } from "#protocol/docs/toMarkdown.ts";
import { htmlToDocument } from "../htmlToDocument.ts";
import { wordToHtml } from "./read.ts";
import { documentToWord } from "./write.ts";

it("Arabic is read from the right, also in lists and beside English", async () => {
  const text = markdownToDocument("مرحبا English\n\nEnglish مرحبا\n\n- [ ] مهمة\n\n1. واحد");
  const file = await documentToWord(text, "", new Map());
  const written = strFromU8(unzipSync(file)["word/document.xml"]!);
  // The last piece, after the final closing tag, holds no paragraph and is dropped. Four remain:
  // two plain paragraphs, the to-do and the numbered item. Of the two mixed lines, the one that
  // starts in Arabic counts as right to left and the one that starts in English doesn't.
  const paragraphs = written.split("</w:p>").slice(0, -1);
  expect(
    paragraphs.map((paragraph) => [/<w:bidi\/>/, /<w:rtl\/>/].map((sign) => sign.test(paragraph))),
  ).toEqual([
    [true, true],
    [false, false],
    [true, true],
    [true, true],
  ]);
});

it("to-dos come back from Word as to-dos", async () => {
  // It has to be spelled exactly as documentToMarkdown spells it, since the texts are compared
  // sign by sign. The last line shows that the list ends where plain words begin.
  const markdown = "- [x] Paint\n- [ ] **Sail**\n\nHome";
  const folder = mkdtempSync(join(tmpdir(), "word-"));
  // Registered before anything is written, so the folder also goes when the test fails.
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const path = join(folder, "todos.docx");
  writeFileSync(path, await documentToWord(markdownToDocument(markdown), "", new Map()));
  const { document } = htmlToDocument((await wordToHtml(path)).html);
  expect(documentToMarkdown(fitToSchema(document))).toBe(markdown);
});

it("lines are as high as what stands in them, and a table or picture as wide as its cell", async () => {
  const cell = (...content: DocumentNode[]): DocumentNode => ({ type: "tableCell", content });
  const table = (...cells: DocumentNode[]): DocumentNode => ({
    type: "table",
    content: [{ type: "tableRow", content: cells }],
  });
  const words = { type: "paragraph", content: [{ type: "text", text: "7:40" }] };
  const picture = { type: "paragraph", content: [{ type: "image", attrs: { fileId: "ship" } }] };
  const document = { type: "doc", content: [table(cell(table(cell(words), cell(words))), cell(picture))] };
  // The bytes may be empty because the writer reckons with the given width and height alone. At
  // 1200 pixels the picture is wider than the page and has to shrink to its cell.
  const ship = { type: "png", data: new Uint8Array(), width: 1200, height: 600 } as const;
  const files = unzipSync(await documentToWord(document, "", new Map([["ship", ship]])));
  const [text, styles] = ["document", "styles"].map((name) => strFromU8(files[`word/${name}.xml`]!));
  const lines = `${text}${styles}`.match(/<w:spacing [^>]*w:line="[^>]*>/g)!;
  // A line of fixed height would cut off a picture or formula taller than it. Filtering for the
  // offenders makes a failure show them.
  expect(lines.filter((line) => !line.includes('w:lineRule="auto"'))).toEqual([]);
  // The outer table opens before the one in its cell, so its width is found first.
  const [outer = 0, inner = 0] = [...text!.matchAll(/<w:tblW [^>]*w:w="(\d+)"/g)].map(([, width]) =>
    Number(width),
  );
  expect(inner).toBeLessThan(outer / 2);
  // The drawing's width is in EMU, 914400 to the inch, and table widths are in twentieths of a
  // point, 1440 to the inch: 635 of the one make one of the other.
  const drawn = Number(/<wp:extent cx="(\d+)"/.exec(text!)?.[1]) / 635;
  expect(drawn).toBeLessThan(outer / 2);
});

it("a column is as wide as its longest word, beside merged cells too", async () => {
  const row = (...cells: [text: string, attrs?: Record<string, unknown>][]): DocumentNode => ({
    type: "tableRow",
    content: cells.map(([text, attrs]) => ({
      type: "tableCell",
      ...(attrs && { attrs }),
      content: [{ type: "paragraph", content: [{ type: "text", text }] }],
    })),
  });
  const widthsOf = async (...content: DocumentNode[]) => {
    const document = { type: "doc", content: [{ type: "table", content }] };
    const files = unzipSync(await documentToWord(document, "", new Map()));
    const text = strFromU8(files["word/document.xml"]!);
    return [...text.matchAll(/<w:gridCol w:w="(\d+)"/g)].map(([, width]) => Number(width));
  };
  const short = await widthsOf(row(["a"], ["b"], ["c"], ["d"], ["e"]));
  expect(new Set(short).size).toBe(1);
  // "Berths" reaches down into the second row, so the long word, though first in its row, stands
  // in the second column. A writer that went by a cell's place in its row would widen the wrong
  // one.
  const [first, name, ...others] = await widthsOf(
    row(["Berths", { rowspan: 2 }], ["Name"], ["No"], ["No"], ["No"]),
    row(["Hafenmeisterstellvertreter"], ["1"], ["2"], ["3"]),
  );
  expect(name).toBeGreaterThan(2 * first!);
  // The wide column takes its room from the others: all five together stay within what five equal
  // columns had.
  expect(name! + first! + others.reduce((sum, width) => sum + width, 0)).toBeLessThanOrEqual(
    short.reduce((sum, width) => sum + width, 0),
  );
});

it("Word numbers the pages from the second one on, and keeps each row of a table on one page", async () => {
  const document = markdownToDocument("| Landlord | Tenant |\n|---|---|\n| ______ | ______ |");
  const files = unzipSync(await documentToWord(document, "Lease", new Map()));
  const [text, foot] = ["document", "footer1"].map((name) => strFromU8(files[`word/${name}.xml`]!));
  expect(foot).toMatch(/PAGE[^]* \/ [^]*NUMPAGES/);
  // This sign gives the first page a footer of its own. None is written for it, so that page
  // carries no number.
  expect(text).toMatch(/<w:titlePg\/>/);
  expect(text!.match(/<w:cantSplit\/>/g)).toHaveLength(2);
});

it("a text is written with a font that has the signs of its language", async () => {
  const fonts = ["骨のある企画", "骨"].map(async (words) => {
    const files = unzipSync(await documentToWord(markdownToDocument(words), "", new Map()));
    return /w:eastAsia="([^"]+)"/.exec(strFromU8(files["word/styles.xml"]!))?.[1];
  });
  // Kana tell that the first text is Japanese. A single sign that Chinese and Japanese share
  // doesn't, and gets the Chinese font.
  expect(await Promise.all(fonts)).toEqual(["Yu Gothic", "Microsoft YaHei"]);
});
