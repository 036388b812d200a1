import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { strToU8, zipSync } from "fflate";
import { expect, it, onTestFinished } from "vitest";
import { fitToSchema } from "#protocol/docs/normalize.ts";
import { documentToMarkdown } from "#protocol/docs/toMarkdown.ts";
import { htmlToDocument } from "../htmlToDocument.ts";
import { wordToHtml } from "./read.ts";

const XMLNS = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"';
const OFFICE = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";
const PACKAGE = "http://schemas.openxmlformats.org/package/2006/relationships";

async function read(body: string, numbering: string): Promise<string> {
  const folder = mkdtempSync(join(tmpdir(), "word-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const files = {
    "[Content_Types].xml": "<Types/>",
    "_rels/.rels": `<Relationships xmlns="${PACKAGE}"><Relationship Id="r" Type="${OFFICE}/officeDocument" Target="word/document.xml"/></Relationships>`,
    "word/document.xml": `<w:document ${XMLNS}><w:body>${body}</w:body></w:document>`,
    "word/numbering.xml": `<w:numbering ${XMLNS}>${numbering}</w:numbering>`,
  };
  const entries = Object.entries(files).map(([name, text]) => [name, strToU8(text)] as const);
  writeFileSync(join(folder, "file"), zipSync(Object.fromEntries(entries)));
  const { html } = await wordToHtml(join(folder, "file"));
  return documentToMarkdown(fitToSchema(htmlToDocument(html).document));
}

const run = (text: string, look = "") => `<w:r><w:rPr>${look}</w:rPr><w:t>${text}</w:t></w:r>`;
const point = (list: number, text: string) =>
  `<w:p><w:pPr><w:numPr><w:ilvl w:val="0"/><w:numId w:val="${list}"/></w:numPr></w:pPr>${run(text)}</w:p>`;

it.each([
  [
    "a list that once began anew goes on with the numbers of all",
    [
      point(1, "Before"),
      point(2, "Aim"),
      point(2, "Plan"),
      `<w:p>${run("More")}</w:p>`,
      point(1, "Way"),
    ].join(""),
    "1. Before\n\n1. Aim\n2. Plan\n\nMore\n\n3. Way",
  ],
  [
    "hidden words stay hidden",
    `<w:p>${run("20 euros", "<w:b/>")}${run(" (15 for Tom)", "<w:vanish/>")}${run(" a day", '<w:vanish w:val="0"/>')}</w:p>`,
    "**20 euros** a day",
  ],
])("%s", async (_, body, markdown) => {
  const list = (id: number, rules = "") =>
    `<w:num w:numId="${id}"><w:abstractNumId w:val="0"/>${rules}</w:num>`;
  const numbering = [
    '<w:abstractNum w:abstractNumId="0"><w:lvl w:ilvl="0"><w:start w:val="1"/><w:numFmt w:val="decimal"/><w:lvlText w:val="%1."/></w:lvl></w:abstractNum>',
    list(1),
    list(2, '<w:lvlOverride w:ilvl="0"><w:startOverride w:val="1"/></w:lvlOverride>'),
  ];
  expect(await read(body, numbering.join(""))).toBe(markdown);
});
