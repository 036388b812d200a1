import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { strFromU8, unzipSync } from "fflate";
import { expect, it, onTestFinished } from "vitest";
import { markdownToDocument } from "#protocol/docs/fromMarkdown.ts";
import { fitToSchema } from "#protocol/docs/normalize.ts";
import { documentToMarkdown } from "#protocol/docs/toMarkdown.ts";
import { htmlToDocument } from "../htmlToDocument.ts";
import { wordToHtml } from "./read.ts";
import { documentToWord } from "./write.ts";

it("Arabic is read from the right, also in lists and beside English", async () => {
  const text = markdownToDocument("مرحبا English\n\nEnglish مرحبا\n\n- [ ] مهمة\n\n1. واحد");
  const file = await documentToWord(text, "", new Map());
  const written = strFromU8(unzipSync(file)["word/document.xml"]!);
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
  const markdown = "- [x] Paint\n- [ ] **Sail**\n\nHome";
  const folder = mkdtempSync(join(tmpdir(), "word-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const path = join(folder, "todos.docx");
  writeFileSync(path, await documentToWord(markdownToDocument(markdown), "", new Map()));
  const { document } = htmlToDocument((await wordToHtml(path)).html);
  expect(documentToMarkdown(fitToSchema(document))).toBe(markdown);
});
