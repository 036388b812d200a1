import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { strToU8, zipSync } from "fflate";
import { expect, it, onTestFinished } from "vitest";
import { fitToSchema } from "#protocol/docs/normalize.ts";
import { documentToMarkdown } from "#protocol/docs/toMarkdown.ts";
import { htmlToDocument } from "./htmlToDocument.ts";
import { openTextToHtml } from "./openText.ts";

const STYLES = `<style:style style:name="T1" style:family="text"><style:text-properties fo:font-weight="bold"/></style:style>
  <text:list-style style:name="L2"><text:list-level-style-number text:level="1" style:num-format="1"/></text:list-style>`;

async function read(body: string): Promise<string> {
  const folder = mkdtempSync(join(tmpdir(), "open-text-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const content = `<office:document-content><office:automatic-styles>${STYLES}</office:automatic-styles>
    <office:body><office:text>${body}</office:text></office:body></office:document-content>`;
  writeFileSync(join(folder, "file"), zipSync({ "content.xml": strToU8(content) }));
  const { document } = htmlToDocument(await openTextToHtml(join(folder, "file")));
  return documentToMarkdown(fitToSchema(document)).trim();
}

const p = (text: string) => `<text:p text:style-name="P1">${text}</text:p>`;
const list = (style: string, ...items: string[]) =>
  `<text:list text:style-name="${style}">${items.map((item) => `<text:list-item>${item}</text:list-item>`).join("")}</text:list>`;
const cell = (text: string) => `<table:table-cell office:value-type="string">${p(text)}</table:table-cell>`;

it.each([
  ['<text:h text:outline-level="2">Objet</text:h>', "## Objet"],
  [
    p('La <text:span text:style-name="T1">facture</text:span> est &lt;échue&gt;'),
    "La **facture** est <échue>",
  ],
  [
    p('<text:a xlink:type="simple" xlink:href="https://a.example/?a=1&amp;b=2">Payer</text:a>'),
    "[Payer](https://a.example/?a=1&b=2)",
  ],
  [list("L1", p("chèque"), p("carte") + list("", p("bleue"))), "- chèque\n- carte\n    - bleue"],
  [list("L2", p("relire"), p("payer")), "1. relire\n2. payer"],
  [
    `<table:table><table:table-header-rows><table:table-row>${cell("Nom")}${cell("Prix")}</table:table-row></table:table-header-rows>
      <table:table-row>${cell("Thé")}<table:table-cell/></table:table-row></table:table>`,
    "| Nom | Prix |\n| --- | --- |\n| Thé |  |",
  ],
  [
    `<text:tracked-changes><text:deletion>${p("effacé")}</text:deletion></text:tracked-changes>
      ${p(`Merci<office:annotation>${p("interne")}</office:annotation><text:note><text:note-citation>1</text:note-citation><text:note-body>${p("art. 3")}</text:note-body></text:note>.`)}`,
    "Merci (art. 3).",
  ],
])("reads %s", async (body, markdown) => {
  expect(await read(body)).toBe(markdown);
});
