/*
 * Checks the way from OpenDocument XML to Markdown and comments with small archives made on the
 * spot. The helpers build paragraphs, lists and cells, and one function packs a body into a file
 * and runs every step on it up to the Markdown. A table of cases covers single elements, and a
 * longer test covers remarks and tracked changes together.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { strToU8, zipSync } from "fflate";
import { expect, it, onTestFinished } from "vitest";
import { fitToSchema } from "#protocol/docs/normalize.ts";
import { documentToMarkdown } from "#protocol/docs/toMarkdown.ts";
import { htmlToDocument } from "./htmlToDocument.ts";
import { openTextToHtml } from "./openText.ts";
import { placeComments } from "./word/comments.ts";

/**
 * Only "T1" and "L2" are declared. A list in "L1" therefore has no numbering to be found and comes
 * out with bullets.
 */
const STYLES = `<style:style style:name="T1" style:family="text"><style:text-properties fo:font-weight="bold"/></style:style>
  <text:list-style style:name="L2"><text:list-level-style-number text:level="1" style:num-format="1"/></text:list-style>`;

/**
 * Follows the steps in their order: page, document, comments placed at their signs, then Markdown.
 * The signs have to be gone before the text is written, so the comments are placed first.
 */
async function read(body: string) {
  const folder = mkdtempSync(join(tmpdir(), "open-text-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const content = `<office:document-content><office:automatic-styles>${STYLES}</office:automatic-styles>
    <office:body><office:text>${body}</office:text></office:body></office:document-content>`;
  // There is no "styles.xml" in the archive, so each case also relies on a missing entry being
  // read as empty.
  writeFileSync(join(folder, "file"), zipSync({ "content.xml": strToU8(content) }));
  const { html, comments: threads } = await openTextToHtml(join(folder, "file"));
  const { document, comments } = placeComments(htmlToDocument(html).document, threads);
  return { markdown: documentToMarkdown(fitToSchema(document)).trim(), comments };
}

const p = (text: string) => `<text:p text:style-name="P1">${text}</text:p>`;
/**
 * An empty style name makes a nested list take that of the list around it, as the case with
 * "bleue" does.
 */
const list = (style: string, ...items: string[]) =>
  `<text:list text:style-name="${style}">${items.map((item) => `<text:list-item>${item}</text:list-item>`).join("")}</text:list>`;
const cell = (text: string) => `<table:table-cell office:value-type="string">${p(text)}</table:table-cell>`;

// Only the Markdown is compared here. The last case has a deletion outside of any changed region,
// so it disappears without a comment, while the note is put in brackets at its place and loses its
// number.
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
  expect((await read(body)).markdown).toBe(markdown);
});

it("remarks and changes of a text come in as comments at their words", async () => {
  const by = "<dc:creator>Nora</dc:creator><dc:date>2027-01-04T10:00:00</dc:date>";
  // A deletion carries its words in the region; an insertion has none there, as they stand in the
  // text between its marks.
  const change = (id: string, kind: string, words = "") =>
    `<text:changed-region xml:id="${id}" text:id="${id}"><text:${kind}><office:change-info>${by}</office:change-info>${words}</text:${kind}></text:changed-region>`;
  const changes = `<text:tracked-changes>${change("c1", "deletion", p("4,250"))}${change("c2", "insertion")}</text:tracked-changes>`;
  const place = (side: string, id: string) => `<text:change${side} text:change-id="${id}"/>`;
  const remark = `<office:annotation office:name="a1" loext:resolved="true">${by}${p("Too much?")}</office:annotation>`;
  // The insertion begins in one paragraph and ends in the next, and overlaps the remark. "c3" has
  // no region, so its mark must vanish without leaving a sign before "Bye".
  const { markdown, comments } = await read(
    `${changes}${p(`Rent: ${remark}${place("", "c1")}${place("-start", "c2")}4,000<office:annotation-end office:name="a1"/>`)}${p(`euros${place("-end", "c2")} a month`)}${place("-start", "c3")}${p("Bye")}`,
  );
  expect(markdown).toBe("Rent: 4,000\n\neuros a month\n\nBye");
  // Changes come before remarks, although the remark begins first in the text. The deletion has no
  // selected text, since its words are no longer on the page, and the insertion joins its two
  // paragraphs with a line break.
  expect(
    comments.map(({ selected_text, is_resolved, messages }) => [selected_text, is_resolved, ...messages]),
  ).toEqual([
    ["", false, "Nora, 2027-01-04:\n− 4,250"],
    ["4,000\neuros", false, "Nora, 2027-01-04:\n+ 4,000\neuros"],
    ["4,000", true, "Nora, 2027-01-04:\nToo much?"],
  ]);
});
