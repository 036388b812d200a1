/*
 * Checks the import of presentations from both ends. Some tests send whole files over HTTP to one
 * shared test backend, either the sample deck or tiny archives built here from strings; others
 * call single readers for colours, connectors, charts, fonts and formulas with hand-made XML or
 * bytes. A preview comes straight back from parse, while a real import starts a task that
 * importFile asks about until it has ended. The small builders nest: frame goes into box, box into
 * pptx, and elementsIn uploads the result and returns the elements of its first page.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { strToU8, unzipSync, zipSync } from "fflate";
import sharp from "sharp";
import { afterAll, beforeAll, expect, it } from "vitest";
import { withQuery } from "#protocol/api/path.ts";
import { type ParsedPptx, type PptxImportStatus, SLIDE, type SlideProject } from "#protocol/api/slide.ts";
import type { SlideElement } from "#protocol/slides/model.ts";
import { wordsOfElement } from "#protocol/slides/words.ts";
import { eventually } from "../../../tests/eventually.ts";
import { TEST_TIMEOUT_MS } from "../../../tests/patience.ts";
import { readChart } from "./pptx/charts.ts";
import { colorIn } from "./pptx/colors.ts";
import { readConnector } from "./pptx/connectors.ts";
import { openFont } from "./pptx/fonts.ts";
import { lineOfFormula } from "./pptx/formulas.ts";
import { parseXml } from "./pptx/xml.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../../testing.ts";

/**
 * Filled once before the first test and shared by the rest, so what a test does to the backend
 * stays in place for those after it, such as the clock that one of them moves on by 25 hours.
 */
let backend: TestBackend;
let ann: TestPerson;
let organization_id: string;

beforeAll(async () => {
  backend = await startTestBackend();
  const team = await backend.createTeam();
  [ann, organization_id] = [team.owner, team.id];
}, TEST_TIMEOUT_MS);
afterAll(() => backend.close());

const sample = readFileSync(join(import.meta.dirname, "samples/school-open-day.pptx"));

/**
 * Uploads the file as a form and follows the task that the answer names. While the status is
 * "processing" the expectation inside throws, so a status is returned only once the import has
 * completed or failed. Callers have to check which of the two it was.
 */
async function importFile(content: Uint8Array, name = "Open day.pptx"): Promise<PptxImportStatus> {
  const form = new FormData();
  form.append("file", new File([content as BlobPart], name));
  const response = await fetch(`${backend.url}/api${withQuery(SLIDE.IMPORT_PPTX, { organization_id })}`, {
    method: "POST",
    headers: backend.headersOf(ann.token),
    body: form,
  });
  const { data } = (await response.json()) as { data: { task_id: string } };
  return eventually(async () => {
    const status = await backend.request<PptxImportStatus>("GET", SLIDE.IMPORT_STATUS(data.task_id), {
      token: ann.token,
    });
    expect(status.data!.status).not.toBe("processing");
    return status.data!;
  });
}

/**
 * The default token is read at each call, not once, so a token renewed in the middle of a test is
 * picked up. The ending in capitals has to go as well: the sample is expected to be named "Open
 * day".
 */
const parse = (content: Uint8Array, token = ann.token) =>
  backend.request<ParsedPptx>("POST", SLIDE.PARSE_PPTX, {
    token,
    body: { file_base64: Buffer.from(content).toString("base64"), file_name: "Open day.PPTX" },
  });

/**
 * Compares the whole text of an element and takes the first match. The exclamation mark hides a
 * miss from the types, so words that aren't there come back as undefined and fail in the
 * expectation that uses them.
 */
const named = (elements: readonly SlideElement[], words: string) =>
  elements.find((element) => wordsOfElement(element) === words)!;

it("makes a deck of another program's presentation, with all that is on, beneath and behind its pages", async () => {
  const status = await importFile(sample);
  expect(status).toMatchObject({ status: "completed", result: { name: "Open day", warnings: [] } });
  if (status.status !== "completed") return;
  const { data } = await backend.request<SlideProject>("GET", SLIDE.DETAIL(status.result.id), {
    token: ann.token,
  });
  const pages = data!.pages!;
  expect(pages).toHaveLength(7);

  // The two holes skip the fourth and fifth page, so tables is the sixth and last the seventh.
  const [first, turned, joined, , , tables, last] = pages;
  // the logo comes with every page, and its file belongs to the deck
  const logo = first!.masterElements!.find(({ type }) => type === "image") as { src: string };
  // The src of an image ends in the id of its asset, so the part behind the last slash is the key
  // into the deck's assets.
  const { url } = data!.assets[logo.src.split("/").at(-1)!]!;
  expect((await fetch(url)).headers.get("Content-Type")).toBe("image/png");
  expect(named(turned!.masterElements!, "2")).toMatchObject({
    content: expect.stringContaining('<span data-page-number="true">2</span>'),
  });
  expect(first!.notes).toContain("Greet the guests.");

  expect(named(turned!.elements, "flipped")).toMatchObject({ pathFormula: "rightArrow", flipH: true });
  const [a, b] = [named(turned!.elements, "A"), named(turned!.elements, "B")];
  expect(a.groupId).toBeTruthy();
  expect(a).toMatchObject({ groupId: b.groupId, groupName: "Sign" });

  const [arrive, look] = [named(joined!.elements, "Arrive"), named(joined!.elements, "Look around")];
  // The line has to name the two shapes by the ids that they have in the finished deck. An import
  // that gives elements new ids must carry them over to fromId and toId, and to elId in the
  // animations below.
  expect(joined!.elements).toContainEqual(
    expect.objectContaining({ type: "line", fromId: arrive.id, toId: look.id }),
  );
  // toMatchObject compares the length of arrays too, so the empty object demands a third animation
  // and leaves its details open. The empty rows of the table further down work in the same way.
  expect(joined!.animations).toMatchObject([
    { elId: arrive.id, effect: "fadeIn", trigger: "click" },
    { elId: look.id, effect: "slideInUp", trigger: "click", duration: 500 },
    {},
  ]);
  expect(joined!.turningMode).toBe("slideX");

  const table = tables!.elements.find(({ type }) => type === "table");
  // A merged cell doesn't shorten its row. The words span two columns, and the column that they
  // cover stays as a cell with colspan 0, so the row keeps three entries.
  expect(table).toMatchObject({
    data: [{}, {}, [{ text: "11:00" }, { text: "Joined: break for all", colspan: 2 }, { colspan: 0 }], {}],
  });
  expect(tables!.elements.find(({ type }) => type === "chart")).toMatchObject({
    chartType: "bar",
    chartTitle: "Guests and helpers",
    data: { labels: ["2023", "2024", "2025"], legends: ["Guests", "Helpers"] },
  });
  expect(last!.slide_type).toBe("hidden");
});

it("shows what is in a file without keeping more than its pictures, for a day and for one person", async () => {
  const { data } = await parse(sample);
  expect(data).toMatchObject({ name: "Open day", page_count: 7 });
  const [id, { url }] = Object.entries(data!.assets)[0]!;
  expect((await fetch(url)).status).toBe(200);
  expect(backend.storage.ownerOf(id)).not.toBeNull();
  // An hour more than a day goes by, and another file is parsed before the first picture has to be
  // without an owner. The test therefore doesn't tell whether the passing of time is enough
  // without a further upload.
  backend.skip(25 * 60 * 60_000);
  await backend.renewToken(ann);
  await parse(sample);
  expect(backend.storage.ownerOf(id)).toBeNull();
});

const RELATIONSHIPS = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";
/**
 * Ids are given by position from r1 on, so the order of the targets decides what r:embed="r1" or
 * r:dm="r1" means. The types are shortened to forms such as x/slide, which works as long as the
 * reader goes by their ending.
 */
const relations = (...targets: string[]) =>
  `<Relationships>${targets.map((target, at) => `<Relationship Id="r${at + 1}" ${target}/>`).join("")}</Relationships>`;

/** The smallest presentation with these shapes on its only page. */
function pptx(
  shapes: string,
  { more = [], files = {} }: { more?: string[]; files?: Record<string, string> } = {},
) {
  const names = `xmlns:p="p" xmlns:a="a" xmlns:r="${RELATIONSHIPS}"`;
  // The page measures 9525000 by 4762500 EMU, at 9525 to the pixel 1000 by 500. `files` is spread
  // last, so a test can add a part or replace one of these under the same path, as those with
  // broken pages do. `more` holds the relations of the page itself.
  const parts = {
    "ppt/presentation.xml": `<p:presentation ${names}><p:sldIdLst><p:sldId id="256" r:id="r1"/></p:sldIdLst><p:sldSz cx="9525000" cy="4762500"/></p:presentation>`,
    "ppt/_rels/presentation.xml.rels": relations('Type="x/slide" Target="slides/slide1.xml"'),
    "ppt/slides/slide1.xml": `<p:sld ${names}><p:cSld><p:spTree>${shapes}</p:spTree></p:cSld></p:sld>`,
    "ppt/slides/_rels/slide1.xml.rels": relations(...more),
    ...files,
  };
  // strToU8 writes text as UTF-8, so bytes that aren't text can't come in through `files`. The
  // test with a TIFF puts them into the finished archive instead.
  return zipSync(Object.fromEntries(Object.entries(parts).map(([name, text]) => [name, strToU8(text)])));
}

/**
 * Throws when the file was refused or no page could be read, so an empty list means a page that is
 * there but has nothing on it.
 */
const elementsIn = async (file: Uint8Array) => (await parse(file)).data!.pages[0]!.elements;
/**
 * Takes pixels and writes EMU. The a:xfrm is left open because a group still has to add the area
 * of its children inside it; whoever uses this must write the end tag, as box does.
 */
const frame = (x: number, y: number, width: number, height: number, more = "") =>
  `<a:xfrm ${more}><a:off x="${x * 9525}" y="${y * 9525}"/><a:ext cx="${width * 9525}" cy="${height * 9525}"/>`;
/**
 * Expects an open frame and closes it. Other tests exchange prst="rect" or the whole solidFill in
 * the string that comes out, so with another wording here their replace would find nothing and
 * leave the plain box without an error.
 */
const box = (place: string, more = "") =>
  `<p:sp><p:nvSpPr><p:cNvPr id="9" name=""/></p:nvSpPr><p:spPr>${place}</a:xfrm><a:prstGeom prst="rect"/><a:solidFill><a:srgbClr val="112233"/></a:solidFill></p:spPr>${more}</p:sp>`;

it("puts what lies in groups within groups where it shows", async () => {
  // chOff and chExt name the area, in the children's own units, that is stretched over the frame
  // of the group. A chExt of 100 in a frame of 200 doubles what lies inside.
  const inner = (x: number, y: number, width: number, height: number) =>
    `<a:chOff x="${x * 9525}" y="${y * 9525}"/><a:chExt cx="${width * 9525}" cy="${height * 9525}"/></a:xfrm>`;
  const group = (place: string, shapes: string) =>
    `<p:grpSp><p:grpSpPr>${place}</p:grpSpPr>${shapes}</p:grpSp>`;
  // twice as large, then mirrored, then turned by a quarter about the middle of the outer group
  const file = pptx(
    group(
      frame(100, 100, 200, 200, 'rot="5400000" flipH="1"') + inner(0, 0, 100, 100),
      group(frame(0, 0, 50, 50) + inner(0, 0, 50, 50), box(frame(0, 0, 20, 10))),
    ),
  );
  // The box of 20 by 10 becomes 40 by 20 at (100, 100), with its middle at (120, 110). Mirroring
  // about x = 200 takes the middle to (280, 110), and the quarter turn about (200, 200) takes it
  // to (290, 280). Half the size less, the corner is at (270, 270): x, y, width and height
  // describe the box before its own turn.
  expect(await elementsIn(file)).toMatchObject([
    { x: 270, y: 270, width: 40, height: 20, rotate: -90, flipH: true },
  ]);
});

it("shows pictures in the shape, and without the empty edges, that they have in their frame", async () => {
  const picture = (place: string, crop: string, shape: string) =>
    `<p:pic><p:blipFill><a:blip r:embed="r1"/><a:srcRect ${crop}/></p:blipFill><p:spPr>${place}</a:xfrm><a:prstGeom prst="${shape}"/></p:spPr></p:pic>`;
  const file = pptx(
    picture(frame(0, 0, 150, 100), 'l="-50000"', "rect") +
      picture(frame(0, 0, 150, 100, 'flipH="1"'), 'l="-50000"', "rect") +
      picture(frame(0, 0, 100, 100), "", "diamond"),
    { more: ['Type="x/image" Target="../media/a.gif"'], files: { "ppt/media/a.gif": "GIF89a" } },
  );
  // A clip range is a polygon in shares of width and height, so these four corners cut nothing
  // away. The diamond is told by its corner in the middle of the top edge, [0.5, 0].
  const whole = [
    [0, 0],
    [1, 0],
    [1, 1],
    [0, 1],
  ];
  // A negative crop adds an empty edge: l="-50000" puts half a picture's width of nothing on the
  // left. The frame of 150 then holds one and a half widths, so the picture is 100 wide and starts
  // at 50. In the mirrored frame the gap lies on the right, and the picture starts at 0.
  expect(await elementsIn(file)).toMatchObject([
    { x: 50, width: 100, clip: { range: whole } },
    { x: 0, width: 100, flipH: true },
    { clip: { range: expect.arrayContaining([[0.5, 0]]) } },
  ]);
});

// A nary without a chr is an integral, which is the format's default, while the sum has to name
// its sign. A bound of several signs gets brackets, as in ∑_(i=1), and a single one doesn't, as in
// ∫_0^1. The empty sup must not leave a ^ behind.
it.each<[string, string]>([
  [
    "<nary><naryPr/><sub><r><t>0</t></r></sub><sup><r><t>1</t></r></sup><e><sSup><e><r><t>x</t></r></e><sup><r><t>2</t></r></sup></sSup><r><t> dx</t></r></e></nary>",
    "∫_0^1 x^2 dx",
  ],
  [
    '<nary><naryPr><chr val="∑"/></naryPr><sub><r><t>i=1</t></r></sub><sup/><e><r><t>i</t></r></e></nary>',
    "∑_(i=1) i",
  ],
  [
    "<func><fName><limLow><e><r><t>lim</t></r></e><lim><r><t>x→0</t></r></lim></limLow></fName><e><r><t>f</t></r></e></func>",
    "lim_(x→0) f",
  ],
  ['<d><dPr><begChr val="|"/><endChr val="|"/></dPr><e><r><t>x</t></r></e></d>', "|x|"],
  ["<rad><deg><r><t>3</t></r></deg><e><r><t>x</t></r></e></rad>", "3√x"],
])("writes a formula among words on one line: %s", (formula, line) => {
  expect(lineOfFormula(parseXml(`<oMath>${formula}</oMath>`))).toBe(line);
});

it("counts on behind an indented line without a mark", async () => {
  const line = (text: string, level: number, mark: string) =>
    `<a:p><a:pPr marL="${(level + 1) * 457_200}" lvl="${level}">${mark}</a:pPr><a:r><a:t>${text}</a:t></a:r></a:p>`;
  const number = '<a:buAutoNum type="arabicPeriod"/>';
  // "why" has no mark but lies one level deeper, so it becomes a second paragraph of the item
  // "One", and the same list goes on with "Two" as number 2. If it ended the list, "Two" would be
  // numbered 1 again. "End" has no mark at the outer level and does end it.
  const lines = [
    line("One", 0, number),
    line("why", 1, "<a:buNone/>"),
    line("Two", 0, number),
    line("End", 0, "<a:buNone/>"),
  ];
  const file = pptx(
    `<p:sp><p:nvSpPr><p:cNvSpPr txBox="1"/></p:nvSpPr><p:spPr>${frame(0, 0, 400, 400)}</a:xfrm></p:spPr><p:txBody>${lines.join("")}</p:txBody></p:sp>`,
  );
  const [text] = await elementsIn(file);
  expect((text as { content: string }).content.replace(/ style="[^"]*"/g, "")).toBe(
    "<ol><li><p>One</p><p>why</p></li><li><p>Two</p></li></ol><p>End</p>",
  );
});

it("keeps lists, links and looks of words, and nothing that could run", async () => {
  const run = (text: string, looks = "") => `<a:r>${looks}<a:t>${text}</a:t></a:r>`;
  const line = (level: number, text: string) =>
    `<a:p><a:pPr lvl="${level}"><a:buChar char="•"/></a:pPr>${run(text, level ? '<a:rPr sz="1400"/>' : "")}</a:p>`;
  // A run can name one font for Latin and one for East Asian signs, but its span gets a single
  // family. "print(水)" has Latin letters and takes Courier; "2025年" has just digits beside its
  // Chinese sign and takes SimSun.
  const code = '<a:rPr><a:latin typeface="Courier"/><a:ea typeface="SimSun"/></a:rPr>';
  const file = pptx(
    `<p:sp><p:nvSpPr><p:cNvSpPr txBox="1"/></p:nvSpPr><p:spPr>${frame(0, 0, 400, 400)}</a:xfrm></p:spPr><p:txBody>${[
      line(0, "one"),
      line(1, "two"),
      line(0, "three"),
      `<a:p>${run("safe ")}${run("&lt;img onerror=1&gt;", '<a:rPr b="1" sz="2400"><a:latin typeface="A;b:url(x)"/><a:hlinkClick r:id="r1"/></a:rPr>')}</a:p>`,
      `<a:p>${run("print(水)", code)}${run("2025年", code)}</a:p>`,
    ].join("")}</p:txBody></p:sp>`,
    { more: ['Type="x/hyperlink" Target="javascript:alert(1)" TargetMode="External"'] },
  );
  const [text] = await elementsIn(file);
  // The escaped img stays escaped text, the font's name loses the semicolon and the brackets that
  // mean something in CSS, and the javascript: target leaves no link at all. The 14pt stands on
  // the list item as well as on its words, since a bullet takes its size from the item. The inner
  // list spells out disc because browsers give nested lists another bullet by default.
  expect((text as { content: string }).content).toBe(
    "<ul><li><p>one</p>" +
      '<ul style="list-style-type: disc"><li style="font-size: 14pt"><p><span style="font-size: 14pt">two</span></p></li></ul></li>' +
      "<li><p>three</p></li></ul><p>safe <span style=\"font-size: 24pt; font-family: 'Ab:urlx'\"><strong>&lt;img onerror=1&gt;</strong></span></p>" +
      "<p><span style=\"font-family: 'Courier'\">print(水)</span><span style=\"font-family: 'SimSun'\">2025年</span></p>",
  );
});

it("shows what goes on beyond its frame: words without an area, and a table's columns", async () => {
  // The frame is 10 high, but one line of 30 pt is already 40 pixels. Without a fill the text may
  // grow, and as it is anchored at the bottom it grows upwards: its lower edge stays at 100 + 10 =
  // 110. With a fill the area itself can be seen, so it stays a shape of height 10.
  const words = (more: string) =>
    `<p:sp><p:nvSpPr><p:cNvSpPr txBox="1"/></p:nvSpPr><p:spPr>${frame(10, 100, 200, 10)}</a:xfrm>${more}</p:spPr><p:txBody><a:bodyPr anchor="b"/><a:p><a:r><a:rPr sz="3000"/><a:t>Tall</a:t></a:r></a:p></p:txBody></p:sp>`;
  const column = `<a:gridCol w="${100 * 9525}"/>`;
  // A graphic frame has its place in p:xfrm, hence the replacement in what frame writes. It claims
  // a width of 50, while the two columns of 100 make 200, and the columns are what counts.
  const table = `<p:graphicFrame>${frame(0, 0, 50, 50).replaceAll("a:xfrm", "p:xfrm")}</p:xfrm><a:graphic><a:graphicData><a:tbl><a:tblGrid>${column}${column}</a:tblGrid><a:tr h="9525"><a:tc/><a:tc/></a:tr></a:tbl></a:graphicData></a:graphic></p:graphicFrame>`;
  const filled = '<a:solidFill><a:srgbClr val="ffff00"/></a:solidFill>';
  const [above, within, wide] = await elementsIn(pptx(words("") + words(filled) + table));
  expect(above!.y + above!.height).toBeCloseTo(110);
  expect(above!.height).toBeGreaterThan(40);
  expect(within).toMatchObject({ type: "shape", height: 10, text: { verticalAlign: "bottom" } });
  expect(wide).toMatchObject({ type: "table", width: 200 });
});

// In fonts of signs a character's code picks a drawing: D and p are Δ and π in Symbol, and U+F0E0
// lies in Unicode's private area, where it has no meaning without its font. The last case guards
// the other side: à set in Arial stays à although Symbol is named beside it.
it.each([
  ["an arrow that programs write for ->", '<a:sym typeface="Wingdings"/>', "a \uf0e0 b", "a → b"],
  ["Greek letters of old", '<a:latin typeface="Symbol"/>', "Dp", "Δπ"],
  ["other letters beside a font of signs", '<a:latin typeface="Arial"/><a:sym typeface="Symbol"/>', "à", "à"],
])("shows signs without their fonts: %s", async (_, fonts, written, shown) => {
  const text = `<a:p><a:r><a:rPr>${fonts}</a:rPr><a:t>${written}</a:t></a:r></a:p>`;
  const [element] = await elementsIn(
    pptx(`<p:sp><p:spPr>${frame(0, 0, 90, 60)}</a:xfrm></p:spPr><p:txBody>${text}</p:txBody></p:sp>`),
  );
  expect(element).toMatchObject({ content: `<p>${shown}</p>` });
});

it("takes the colour that a pattern has from afar, and turns lines that run from top to bottom", async () => {
  const pattern = ["000000", "ffffff"]
    .map((color, at) => `<a:${at ? "bg" : "fg"}Clr><a:srgbClr val="${color}"/></a:${at ? "bg" : "fg"}Clr>`)
    .join("");
  const filled = box(frame(0, 0, 90, 60)).replace(
    /<a:solidFill>.*<\/a:solidFill>/,
    `<a:pattFill prst="pct50">${pattern}</a:pattFill>`,
  );
  const words = `<p:sp><p:spPr>${frame(0, 0, 90, 60)}</a:xfrm></p:spPr><p:txBody><a:bodyPr rot="5400000"/><a:p><a:r><a:t>a</a:t></a:r></a:p></p:txBody></p:sp>`;
  // Black and white in equal parts mix as light, not as numbers: at a gamma of 2.2 that is 255 ×
  // 0.5^(1/2.2) ≈ 186, or ba in hex, where a plain average would give 80. The second element is
  // vertical because rot counts 60000ths of a degree, so 5400000 is a quarter turn.
  expect(await elementsIn(pptx(filled + words))).toMatchObject([{ fill: "#bababa" }, { vertical: true }]);
});

it("draws a diagram as its program drew it last, and keeps the words of one that was never drawn", async () => {
  const diagram = `<p:graphicFrame><p:xfrm><a:off x="${100 * 9525}" y="0"/><a:ext cx="${300 * 9525}" cy="${90 * 9525}"/></p:xfrm><a:graphic><a:graphicData><d:relIds xmlns:d="d" r:dm="r1"/></a:graphicData></a:graphic></p:graphicFrame>`;
  const words = "<a:p><a:r><a:t>Plan</a:t></a:r></a:p>";
  // The drawing binds the prefix p to the same namespace as d, because box writes its shape with
  // p: while the words inside are given with d:.
  const files = {
    "ppt/diagrams/data1.xml": `<d:dataModel xmlns:d="d" xmlns:a="a"><d:ptLst><d:pt><d:t>${words}</d:t></d:pt></d:ptLst></d:dataModel>`,
    "ppt/diagrams/drawing1.xml": `<d:drawing xmlns:d="d" xmlns:p="d" xmlns:a="a"><d:spTree>${box(frame(10, 20, 80, 40), `<d:txBody>${words}</d:txBody>`)}</d:spTree></d:drawing>`,
  };
  const data = 'Type="x/diagramData" Target="../diagrams/data1.xml"';
  const drawing = 'Type="x/diagramDrawing" Target="../diagrams/drawing1.xml"';
  // The shape's place in the drawing counts from the corner of the diagram's frame: x is 100 + 10
  // = 110, and y is 0 + 20. The diagram's own r:dm points at the data, so the drawing has to be
  // found through the page's relations.
  const drawn = await elementsIn(pptx(diagram, { more: [data, drawing], files }));
  expect(drawn).toMatchObject([{ type: "shape", x: 110, y: 20, width: 80, groupId: expect.any(String) }]);
  // With the data alone there are words but no places for them, so they become one text that takes
  // the frame of the diagram.
  const told = await elementsIn(pptx(diagram, { more: [data], files }));
  expect(told).toMatchObject([{ type: "text", x: 100, width: 300, content: "<p>Plan</p>" }]);
});

// lumMod and lumOff change the lightness in HSL and count in 1000ths of a percent. #4472c4 has a
// lightness of about 0.518: times 0.4 plus 0.6 makes 0.807, which is #b4c7e7, and times 0.75 makes
// 0.388, which is #2f5597. The themeKey stays accent1 although the colour was changed.
it.each([
  ['<a:lumMod val="40000"/><a:lumOff val="60000"/>', "#b4c7e7"],
  ['<a:lumMod val="75000"/>', "#2f5597"],
  ['<a:alpha val="50000"/>', "rgba(68,114,196,0.5)"],
])("makes the same colour of the theme's as other programs: %s", (changes, color) => {
  const fill = parseXml(`<f xmlns:a="a"><a:schemeClr val="accent1">${changes}</a:schemeClr></f>`);
  expect(colorIn(fill, new Map([["accent1", "#4472c4"]]))).toMatchObject({ color, themeKey: "accent1" });
});

it("takes a colour of another master's theme for itself, as a deck has one theme", () => {
  const fill = parseXml('<f xmlns:a="a"><a:schemeClr val="accent1"/></f>');
  // The palette of the master carries the deck's own one as `deck`. accent1 is blue here and red
  // there, so a themeKey in the result would tie the element to the wrong colour; it has to be the
  // plain value instead.
  const palette = Object.assign(new Map([["accent1", "#4472c4"]]), {
    deck: new Map([["accent1", "#ff0000"]]),
  });
  expect(colorIn(fill, palette)).toEqual({ color: "#4472c4", alpha: 1 });
});

it.each([
  ["bentConnector3", 1, { broken: [100, 0], end: [100, 40] }],
  ["bentConnector5", 3, { broken: [100, 0], end: [100, 20] }],
  [
    "curvedConnector4",
    2,
    {
      cubic: [
        [50, 0],
        [100, 10],
      ],
      end: [100, 20],
    },
  ],
])("gives a %s all its bends", (preset, last, first) => {
  // adj1 is half of the width of 200, so the first bend lies at x = 100. The route is cut into
  // pieces in the middle of its inner stretches: bentConnector3 runs down from (100, 0) to (100,
  // 80) and is cut at (100, 40), while bentConnector5 turns again at 40 and is cut at (100, 20).
  // `last` is the index of the piece that must reach the far corner.
  const geometry = `<prstGeom prst="${preset}"><avLst><gd name="adj1" fmla="val 50000"/></avLst></prstGeom>`;
  const stroke = '<ln><solidFill><srgbClr val="000000"/></solidFill></ln>';
  const pieces = readConnector(
    parseXml(`<cxnSp><spPr>${geometry}${stroke}</spPr></cxnSp>`)!,
    { x: 0, y: 0, width: 200, height: 80, turn: 0, flipH: false, flipV: false },
    { palette: new Map(), theme: {} } as never,
  );
  expect(pieces[0]).toMatchObject({ start: [0, 0], ...first });
  expect(pieces[last]).toMatchObject({ end: [200, 80] });
});

/**
 * Calls the reader with no backend and with the few fields that it is given here. `as never`
 * silences the types, so when readChart begins to use another field, the compiler won't ask for it
 * here.
 */
const chartOf = (xml: string) =>
  readChart(
    { xml: parseXml(xml) } as never,
    { x: 0, y: 0, width: 9, height: 9, turn: 0 } as never,
    { palette: new Map(), theme: {}, warn: () => undefined } as never,
  );

it("shows a chart with the labels, the lines and the ground that it has in its file", () => {
  const fill = (color: string) => `<solidFill><srgbClr val="${color}"/></solidFill>`;
  const label = (isShown: number) => `<showPercent val="${isShown}"/>`;
  // `own` goes in front of the series' general label, which shows the percentage. A dLbl with 0
  // has to outweigh that 1 and turn the labels off. The width of 19050 EMU makes an outline of
  // 19050 / 9525 = 2 pixels.
  const read = (own: string) =>
    chartOf(
      `<chartSpace><chart><plotArea><doughnutChart><ser><dLbls>${own}${label(1)}</dLbls><val><numLit><pt idx="0"><v>3</v></pt></numLit></val></ser></doughnutChart>` +
        `<valAx><majorGridlines><spPr><ln>${fill("00FF00")}</ln></spPr></majorGridlines></valAx></plotArea></chart>` +
        `<spPr>${fill("FFFFEE")}<ln w="19050">${fill("FF0000")}</ln></spPr></chartSpace>`,
    );
  expect(read("")).toMatchObject({
    options: { showDataLabel: true },
    fill: "#ffffee",
    outline: { width: 2, color: "#ff0000" },
    gridColor: "#00ff00",
  });
  expect(read(`<dLbl>${label(0)}</dLbl>`)).toMatchObject({ options: { showDataLabel: false } });
});

it("keeps all numbers of a chart that is drawn in several ways, and the order of its names", () => {
  const points = (kind: string, values: readonly (string | number)[]) =>
    `<${kind}><strLit>${values.map((value, idx) => `<pt idx="${idx}"><v>${value}</v></pt>`).join("")}</strLit></${kind}>`;
  // A series is named after its first number, so S1 holds 1 and 2, and S3 holds 3 and 4.
  const series = (...values: number[]) =>
    `<ser><tx><v>S${values[0]}</v></tx>${points("cat", ["A", "B"])}${points("val", values)}</ser>`;
  const read = (plots: string) =>
    chartOf(`<chartSpace><chart><plotArea>${plots}</plotArea></chart></chartSpace>`);
  const bars = (direction: string) =>
    `<barChart><barDir val="${direction}"/>${series(1, 2)}<axId val="1"/></barChart>`;
  const others = (kind: string, axis: number) => `<${kind}>${series(3, 4)}<axId val="${axis}"/></${kind}>`;
  const data = {
    labels: ["A", "B"],
    legends: ["S1", "S3"],
    series: [
      [1, 2],
      [3, 4],
    ],
  };
  // The line stands first in the file, yet the chart counts as one of bars, and S1 comes before
  // S3, which `lines` then marks as drawn differently. Both plots name axis 1 here and share it;
  // with axis 2 in the next case the line has an axis of its own.
  expect(read(others("lineChart", 1) + bars("col"))).toMatchObject({
    chartType: "bar",
    data,
    options: { lines: ["S3"], hasLineAxis: false },
  });
  expect(read(bars("col") + others("lineChart", 2))).toMatchObject({ options: { hasLineAxis: true } });
  expect(read(bars("col") + others("areaChart", 1))).toMatchObject({ chartType: "bar", data });
  const fromTop = '<catAx><scaling><orientation val="maxMin"/></scaling></catAx>';
  // The words are crossed: barDir "col" gives the type "bar", and barDir "bar" gives "column".
  // With maxMin the categories run the other way, so labels and numbers have to be reversed
  // together, or A would be shown with the value of B.
  expect(read(bars("bar") + fromTop)).toMatchObject({
    chartType: "column",
    data: { labels: ["B", "A"], series: [[2, 1]] },
  });
});

it("draws the shapes that office programs know, and a box for names that nobody knows", async () => {
  const shape = (name: string) => box(frame(0, 0, 90, 60)).replace('prst="rect"', `prst="${name}"`);
  // "constructor" is a name that plain JavaScript objects inherit, so looking it up in an object
  // of shapes could yield a function instead of nothing. It has to count as unknown and end as a
  // rect with a warning.
  const names = ["sun", "uturnArrow", "flowChartMultidocument", "constructor"];
  const { data } = await parse(pptx(names.map(shape).join("")));
  const outlines = data!.pages[0]!.elements.map((element) => "pathFormula" in element && element.pathFormula);
  expect(outlines).toEqual([false, false, false, "rect"]);
  expect(data!.warnings).toEqual([{ kind: "shapes", pages: [1] }]);
});

it("opens the fonts that a file brings along, unless only office programs can", () => {
  const font = Buffer.from([0, 1, 0, 0, ...Array.from({ length: 40 }, (_, at) => at)]);
  // Wraps the font in a little-endian header of 82 bytes, with the font's length at 4 and the
  // flags at 12. Each byte behind it is XORed with the mask: 0 leaves the font as it is, while
  // 0x50 goes with the flag 0x10000000.
  const packed = (flags: number, mask: number) => {
    const head = Buffer.alloc(82);
    head.writeUInt32LE(font.length, 4);
    head.writeUInt32LE(flags, 12);
    head.writeUInt16LE(0x504c, 34);
    return Buffer.concat([head, font.map((byte) => byte ^ mask)]);
  };
  const open = (bytes: Buffer, name = "font1.fntdata") => {
    const opened = openFont(bytes, `ppt/fonts/${name}`);
    return opened && Buffer.from(opened).equals(font);
  };
  expect([open(font), open(packed(0, 0)), open(packed(0x10000000, 0x50))]).toEqual([true, true, true]);
  // The mask is the same as in the case that opens, but one more bit is set in the flags. The
  // answer must then be undefined, not bytes that are no font.
  expect(open(packed(0x10000004, 0x50))).toBeUndefined();
  const key = "00112233445566778899AABBCCDDEEFF";
  // Here the key comes from the file's name, in braces and with dashes. Its bytes in reverse order
  // are XORed over the first 32 bytes of the font, so the 16 bytes of the mask are used twice, and
  // the rest lies there unchanged.
  const mask = Buffer.from(key, "hex").toReversed();
  const hidden = font.map((byte, at) => (at < 32 ? byte ^ mask[at % 16]! : byte));
  expect(
    open(Buffer.from(hidden), `{${key.replace(/^(.{8})(.{4})(.{4})(.{4})/, "$1-$2-$3-$4-")}}.fntdata`),
  ).toBe(true);
});

it("turns pictures for paper into such that pages can show", async () => {
  const picture = `<p:pic><p:blipFill><a:blip r:embed="r1"/></p:blipFill><p:spPr>${frame(0, 0, 9, 9)}</a:xfrm></p:spPr></p:pic>`;
  const file = pptx(picture, {
    more: ['Type="x/image" Target="../media/a.tiff"'],
    files: { "ppt/media/a.tiff": "" },
  });
  const tiff = await sharp({ create: { width: 3, height: 2, channels: 3, background: "red" } })
    .tiff()
    .toBuffer();
  // The builder put an empty text in the picture's place; unpacking the archive and packing it
  // again with the same path brings in the real bytes.
  const { data } = await parse(zipSync({ ...unzipSync(file), "ppt/media/a.tiff": tiff }));
  expect(Object.values(data!.assets)).toMatchObject([{ type: "image/png" }]);
});

it("names what it leaves out, and fetches nothing from elsewhere", async () => {
  const picture = `<p:pic><p:blipFill><a:blip r:embed="r1"/></p:blipFill><p:spPr>${frame(0, 0, 9, 9)}</a:xfrm></p:spPr></p:pic>`;
  const linked = pptx(picture, {
    more: ['Type="x/image" Target="http://tracker.example/a.png" TargetMode="External"'],
  });
  expect((await parse(linked)).data!.warnings).toEqual([{ kind: "linkedFiles", pages: [1] }]);
  // whatever its name says
  const old = pptx(picture, {
    more: ['Type="x/image" Target="../media/a.png"'],
    files: { "ppt/media/a.png": "\x01\0\0\0 EMF", "ppt/vbaProject.bin": "x" },
  });
  // Macros belong to the file and to no page, so their list is empty, while the picture names page
  // 1. Its name ends in png, but the bytes decide what it is.
  expect((await parse(old)).data!.warnings).toEqual([
    { kind: "macros", pages: [] },
    { kind: "pictures", pages: [1] },
  ]);
});

const deep = "<a>".repeat(600);
it.each([
  ["a file of older programs", Buffer.from("d0cf11e0a1b11ae1", "hex"), "FILE_KIND_UNSUPPORTED"],
  ["one that was cut off", sample.subarray(0, 50_000), "FILE_DAMAGED"],
  ["another archive", zipSync({ "a.txt": strToU8("a") }), "FILE_DAMAGED"],
  [
    "more than memory can hold",
    zipSync({ "ppt/presentation.xml": new Uint8Array(70 * 1024 * 1024) }),
    "SLIDES_TOO_LARGE",
  ],
])("says why %s can't be read", async (_, content, code) => {
  // The preview answers at once with a code, while the import takes the upload and reports the
  // failure through its task. The 70 megabytes of zeros pack down to very little, so their size
  // shows when they are unpacked, and the cut sample lacks the end of a ZIP, where its entries are
  // listed.
  expect(await parse(content)).toMatchObject({ code });
  expect(await importFile(content)).toMatchObject({ status: "failed", error: expect.stringMatching(/\w/) });
});

it.each(["application/json", "multipart/form-data; boundary=x"])(
  "answers a request that isn't what it says (%s) as one without a file",
  async (type) => {
    const request = { token: ann.token, headers: { "Content-Type": type } };
    // No body is sent, just a type that promises JSON or a form. Both must end in the same 422 as
    // a file that can't be read.
    const answer = await backend.request("POST", SLIDE.PARSE_PPTX, request);
    expect(answer).toMatchObject({ status: 422, code: "FILE_DAMAGED" });
  },
);

it.each([
  ["elements without an end", `<?xml version="1.0"?>${deep}`],
  ["a document type", `<!DOCTYPE p [<!ENTITY a "aaaa">]><p:sld>&a;</p:sld>`],
])("leaves out a page with %s, and reads the others", async (_, text) => {
  const { data } = await parse(pptx("", { files: { "ppt/slides/slide1.xml": text } }));
  expect(data).toMatchObject({ page_count: 0, warnings: [{ kind: "pages", pages: [1] }] });
});

it("says which page lacks its end, and keeps what comes before", async () => {
  // The comment opened at the end swallows the closing tags that pptx writes behind it, so the
  // second shape and the page never end. The box in front of it is complete and has to be kept.
  const { data } = await parse(pptx(`${box(frame(0, 0, 40, 40))}<p:sp><!--`));
  expect(data!.warnings).toEqual([{ kind: "damage", pages: [1] }]);
  expect(data!.pages[0]!.elements).toHaveLength(1);
});

it("says so when a file has lost where its pages lie", async () => {
  // The presentation still lists its page as r1, but with no relations nothing tells where r1
  // lies, and the warning comes with an empty list of pages.
  const { data } = await parse(pptx("", { files: { "ppt/_rels/presentation.xml.rels": relations() } }));
  expect(data).toMatchObject({ page_count: 0, warnings: [{ kind: "pages", pages: [] }] });
});
