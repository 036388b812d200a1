/*
 * Tests the way of a Word file into a document from end to end. Each test gives bits of XML to a
 * helper, which packs them into a real zip file, has it read, and returns the Markdown, the
 * comments and the flag for left margins. Comparing Markdown keeps the expectations short and
 * covers the steps between the XML and the finished document as well.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { strToU8, zipSync } from "fflate";
import { expect, it, onTestFinished } from "vitest";
import { fitToSchema } from "#protocol/docs/normalize.ts";
import { documentToMarkdown } from "#protocol/docs/toMarkdown.ts";
import { htmlToDocument } from "../htmlToDocument.ts";
import { placeComments } from "./comments.ts";
import { wordToHtml } from "./read.ts";

const XMLNS = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"';
const OFFICE = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";
const PACKAGE = "http://schemas.openxmlformats.org/package/2006/relationships";

/**
 * Has to be called within a running test, since it registers the removal of its folder there.
 * Files in others are added to the package and replace those of the same name, as they are spread
 * last.
 */
async function read(body: string, numbering: string, others: Record<string, string> = {}) {
  const folder = mkdtempSync(join(tmpdir(), "word-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const files = {
    "[Content_Types].xml": "<Types/>",
    "_rels/.rels": `<Relationships xmlns="${PACKAGE}"><Relationship Id="r" Type="${OFFICE}/officeDocument" Target="word/document.xml"/></Relationships>`,
    "word/document.xml": `<w:document ${XMLNS}><w:body>${body}</w:body></w:document>`,
    "word/numbering.xml": `<w:numbering ${XMLNS}>${numbering}</w:numbering>`,
    ...others,
  };
  const entries = Object.entries(files).map(([name, text]) => [name, strToU8(text)] as const);
  writeFileSync(join(folder, "file"), zipSync(Object.fromEntries(entries)));
  const { html, hasLeftMargins, comments: threads } = await wordToHtml(join(folder, "file"));
  // The threads come apart from the HTML and get their places only once the document exists.
  const { document, comments } = placeComments(htmlToDocument(html).document, threads);
  return { markdown: documentToMarkdown(fitToSchema(document)), hasLeftMargins, comments };
}

const run = (text: string, look = "") => `<w:r><w:rPr>${look}</w:rPr><w:t>${text}</w:t></w:r>`;
/**
 * Each point is on the top level; list is the w:numId, which the numbering of the test must define
 * for a number to show.
 */
const point = (list: number, text: string) =>
  `<w:p><w:pPr><w:numPr><w:ilvl w:val="0"/><w:numId w:val="${list}"/></w:numPr></w:pPr>${run(text)}</w:p>`;

// In the first case both lists share one count. Before is 1, Aim sets the count back to 1 and Plan
// makes it 2, so Way, though of list 1 again, becomes 3. In the second, w:vanish hides its run,
// but with the value 0 it does not.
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
  // Both lists point to the same abstract numbering, and that is what makes their count common.
  const list = (id: number, rules = "") =>
    `<w:num w:numId="${id}"><w:abstractNumId w:val="0"/>${rules}</w:num>`;
  const numbering = [
    '<w:abstractNum w:abstractNumId="0"><w:lvl w:ilvl="0"><w:start w:val="1"/><w:numFmt w:val="decimal"/><w:lvlText w:val="%1."/></w:lvl></w:abstractNum>',
    list(1),
    list(2, '<w:lvlOverride w:ilvl="0"><w:startOverride w:val="1"/></w:lvlOverride>'),
  ];
  expect((await read(body, numbering.join(""))).markdown).toBe(markdown);
});

it("a chart leaves its numbers, a diagram its words, and a letterhead a notice", async () => {
  const text = (words: string) => `<a:p><a:r><a:t>${words}</a:t></a:r></a:p>`;
  const values = (...all: string[]) => all.map((value) => `<c:pt><c:v>${value}</c:v></c:pt>`).join("");
  const relation = (id: string, kind: string, target: string) =>
    `<Relationship Id="${id}" Type="${OFFICE}/${kind}" Target="${target}"/>`;
  const drawing = (what: string) =>
    `<w:p><w:r><w:drawing><a:graphic>${what}</a:graphic></w:drawing></w:r></w:p>`;
  // The targets are relative to the folder word, and the reader tells the kinds apart by the end
  // of Type. The footer has words of its own, to show that these alone don't set the flag.
  const others = {
    "word/_rels/document.xml.rels": `<Relationships xmlns="${PACKAGE}">${relation("c1", "chart", "charts/chart1.xml")}${relation("d1", "diagramData", "diagrams/data1.xml")}</Relationships>`,
    "word/charts/chart1.xml": `<c:chart><c:title>${text("Passengers &amp; more")}</c:title><c:ser><c:tx>${values("2026")}</c:tx><c:cat>${values("Jan", "Feb")}</c:cat><c:val>${values("37", "90")}</c:val></c:ser></c:chart>`,
    "word/diagrams/data1.xml": `<dgm:ptLst><dgm:pt modelId="1">${text("Ring")}</dgm:pt><dgm:pt modelId="2">${text("Wait")}</dgm:pt></dgm:ptLst>`,
    "word/footer1.xml": `<w:ftr ${XMLNS}><w:p>${run("Page ")}${run("1")}</w:p></w:ftr>`,
  };
  // A chart is referred to by r:id, a diagram by r:dm; the other attribute of the diagram must not
  // be taken for it.
  const body = drawing('<c:chart r:id="c1"/>') + drawing('<dgm:relIds r:dm="d1" r:lo="x"/>');
  const { markdown, hasLeftMargins } = await read(body, "", others);
  // The title and each series are joined by "; ", and each value is paired with the category at
  // the same place: Jan with 37, Feb with 90. The escaped ampersand has to come out as a single
  // plain one.
  expect(markdown).toBe("![Passengers & more; 2026: Jan 37, Feb 90](missing)\n\n![Ring; Wait](missing)");
  expect(hasLeftMargins).toBe(false);
  const letterhead = `<w:hdr ${XMLNS}><w:p>${run("Harbour office")}</w:p></w:hdr>`;
  // The same body without its chart files, as only the header matters here.
  expect((await read(body, "", { "word/header1.xml": letterhead })).hasLeftMargins).toBe(true);
});

it("what others have changed in a contract comes in changed, with a comment that says of what and by whom", async () => {
  const by = 'w:author="Nora" w:date="2027-01-04T10:00:00Z"';
  // Deleted words stand in w:delText rather than w:t.
  const struck = (words: string) =>
    `<w:del w:id="1" ${by}><w:r><w:delText>${words}</w:delText></w:r></w:del>`;
  const added = (words: string) => `<w:ins w:id="2" ${by}>${run(words)}</w:ins>`;
  // Marks the paragraph itself as inserted, which must not lead to a comment of its own.
  const ofParagraph = `<w:pPr><w:rPr><w:ins w:id="3" ${by}/></w:rPr></w:pPr>`;
  const body = `<w:p>${ofParagraph}${run("Rent: ")}${struck("4,250")}${added("4,000")}${run(" euros")}${struck(" a month")}</w:p>`;
  const { markdown, comments } = await read(body, "");
  expect(markdown).toBe("Rent: 4,000 euros");
  // A deletion and the insertion right behind it make one comment on the new words. The deletion
  // at the end has no words left to stand on, so its selected text is empty. Of the time only the
  // day is kept.
  expect(comments.map(({ selected_text, messages }) => [selected_text, ...messages])).toEqual([
    ["4,000", "Nora, 2027-01-04:\n− 4,250\n+ 4,000"],
    ["", "Nora, 2027-01-04:\n− a month"],
  ]);

  // With 600 separate insertions there must be fewer comments than changes, yet no change may be
  // lost: the messages together still name all 600.
  const rewritten = await read(`<w:p>${"<w:r><w:t>a</w:t></w:r>".concat(added("b")).repeat(600)}</w:p>`, "");
  expect(rewritten.comments.length).toBeLessThan(600);
  expect(
    rewritten.comments
      .flatMap(({ messages }) => messages)
      .join("")
      .match(/\+ b/g),
  ).toHaveLength(600);
});
