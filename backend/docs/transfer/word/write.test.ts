import { strFromU8, unzipSync } from "fflate";
import { expect, it } from "vitest";
import { markdownToDocument } from "#protocol/docs/fromMarkdown.ts";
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
