/*
 * Builds small PDFs in memory, puts them into a temporary folder and compares what `readPdf` makes
 * of them with the expected title or text. `open` gives the whole result, while `read` goes on to
 * Markdown and cuts it into lines, so an expected array has one entry for a paragraph, heading or
 * picture. Places are PDF points counted from the lower left corner, so a larger `y` stands higher
 * on the page.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { PDFDocument, StandardFonts } from "@cantoo/pdf-lib";
import sharp from "sharp";
import { expect, it, onTestFinished } from "vitest";
import { documentToMarkdown } from "#protocol/docs/toMarkdown.ts";
import { readPdf } from "./readPdf.ts";

/**
 * `readPdf` takes a path, so the bytes need a file first. The clean-up hangs on the test that is
 * running, which means this can't be called outside of one.
 */
function open(file: Uint8Array | string) {
  const folder = mkdtempSync(join(tmpdir(), "pdf-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  writeFileSync(join(folder, "file"), file);
  return readPdf(join(folder, "file"));
}

/**
 * Splitting at runs of line breaks drops the blank lines between blocks, so these tests see the
 * order and words of blocks but not the space between them.
 */
const read = async (file: Uint8Array | string) =>
  documentToMarkdown((await open(file)).document).split(/\n+/);

// The last two titles match `NAMED_BY_PROGRAM`, so the title found in the text counts instead. The
// single plain line gives none, hence the empty result.
it.each([
  ["Annual report", "Annual report"],
  ["untitled", ""],
  ["Microsoft Word - Letter 3", ""],
])("the title %j of a file gives its document the title %j", async (own, title) => {
  const file = await PDFDocument.create();
  file.addPage().drawText("Dear Ada, thank you for your letter.", { x: 72, y: 700, size: 11 });
  file.setTitle(own);
  expect((await open(await file.save())).title).toBe(title);
});

it("amounts and headings at the edges of all pages stay, and only the paper's own lines go", async () => {
  const file = await PDFDocument.create();
  // Four pages are enough for `withoutMargins`, which leaves documents of fewer than three alone.
  // With a height of 842 its edges are y above about 766 and below about 76. The callback draws a
  // page and returns the lines that should be left of it.
  const slips = [1, 2, 3, 4].map((month) => {
    const page = file.addPage([595, 842]);
    const write = (text: string, y: number, size = 11) => page.drawText(text, { x: 72, y, size });
    write("Harbour office", 815, 9);
    // Lies in the upper edge and counts up with the pages like a page number, but its large
    // letters keep it as a heading.
    write(`Payslip ${month}`, 785, 16);
    write(`Gross pay ${3200 + month * 10}.00`, 750);
    // The same on all four pages, yet at 100 it lies above the lower edge and stays.
    write("Tax 610.50", 100);
    // In the lower edge, but it grows by 9 from page to page: less the page's index, 2598 and 2607
    // become 2598 and 2606, so no name repeats.
    write(`Net pay ${2589 + month * 9}.50`, 70);
    // Less the page's index, the number is 1 on all four pages, so the lines share a name and go.
    write(`Page ${month} of 4`, 30);
    return [
      `## Payslip ${month}`,
      `Gross pay ${3200 + month * 10}.00`,
      "Tax 610.50",
      `Net pay ${2589 + month * 9}.50`,
    ];
  });
  expect(await read(await file.save())).toEqual(slips.flat());
});

it("a raised number stays apart from the sum or unit before it", async () => {
  const file = await PDFDocument.create();
  const page = file.addPage([595, 842]);
  const font = file.embedStandardFont(StandardFonts.Helvetica);
  let x = 50;
  for (const text of ["The rent for 64 m", "2", " is 4,250", "12"]) {
    // The digits are lower than 0.85 × 11 and raised by more than 11 / 5, so they count as raised;
    // 4 is still under half the line's height, so they stay on the line.
    const [size, rise] = /^\d+$/.test(text) ? [6.4, 4] : [11, 0];
    page.drawText(text, { x, y: 700 + rise, size, font });
    // Moving on by the measured width leaves no gap. Without the raised signs the sum would read
    // 4,25012.
    x += font.widthOfTextAtSize(text, size);
  }
  expect(await read(await file.save())).toEqual(["The rent for 64 m² is 4,250¹²"]);
});

it("what somebody has filled into a form stands beside its words", async () => {
  const file = await PDFDocument.create();
  const page = file.addPage([595, 842]);
  const form = file.getForm();
  // Starts the field 5 below the baseline of its words, so that its 20 points of height enclose
  // the line.
  const place = (y: number, x = 150, width = 100) => ({ x, y: y - 5, width, height: 20 });
  page.drawText("Name", { x: 50, y: 700, size: 11 });
  const name = form.createTextField("name");
  name.addToPage(page, place(700));
  name.setText("Ada Finch");
  page.drawText("Branch", { x: 50, y: 650, size: 11 });
  const branch = form.createDropdown("branch");
  branch.addToPage(page, place(650));
  branch.setOptions(["Old Mill", "Pier"]);
  branch.select("Pier");
  for (const [index, text] of ["Letters", "Calls"].entries()) {
    page.drawText(text, { x: 80, y: 600 - index * 50, size: 11 });
    const box = form.createCheckBox(text);
    // The box stands left of its words, at 50 against 80, and so its sign comes first in the line.
    box.addToPage(page, place(600 - index * 50, 50, 20));
    if (index === 0) box.check();
  }
  expect(await read(await file.save())).toEqual(["Name Ada Finch", "Branch Pier", "☒ Letters", "☐ Calls"]);
});

it("Chinese words are read though their font isn't in the file", async () => {
  // The encoding named in the font below takes two bytes a letter with the high one first, so the
  // little-endian bytes are swapped.
  const letters = Buffer.from("甲方：青石港", "utf16le").swap16().toString("hex");
  const text = `BT /F 12 Tf 72 700 Td <${letters}> Tj ET`;
  // An object's number is its place in this array plus one, and references such as `5 0 R` rely on
  // that order. The font has no letters of its own in the file: the character maps that `readPdf`
  // hands to the reader tell what the codes mean.
  const objects = [
    "<</Type/Catalog/Pages 2 0 R>>",
    "<</Type/Pages/Kids[3 0 R]/Count 1>>",
    "<</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]/Contents 4 0 R/Resources<</Font<</F 5 0 R>>>>>>",
    `<</Length ${text.length}>>stream\n${text}\nendstream`,
    "<</Type/Font/Subtype/Type0/BaseFont/STSong-Light/Encoding/UniGB-UCS2-H/DescendantFonts[6 0 R]>>",
    "<</Type/Font/Subtype/CIDFontType0/BaseFont/STSong-Light/CIDSystemInfo<</Registry(Adobe)/Ordering(GB1)/Supplement 0>>>>",
  ];
  const body = objects.map((object, index) => `${index + 1} 0 obj${object}endobj`).join("\n");
  expect(await read(`%PDF-1.4\n${body}\ntrailer<</Root 1 0 R>>`)).toEqual(["甲方：青石港"]);
});

it("pictures stand behind their paragraph, a logo once, and neither signs nor the paper are some", async () => {
  const draw = (width: number, background: string) =>
    sharp({ create: { width, height: 60, channels: 3, background } })
      .png()
      .toBuffer();
  const file = await PDFDocument.create();
  const [logo, chart, sign] = [
    await file.embedPng(await draw(70, "red")),
    await file.embedPng(await draw(120, "green")),
    await file.embedPng(await draw(10, "blue")),
  ];
  // The chart covers the whole page as paper and must not count there, but the same image counts
  // when it stands between paragraphs on page one. The logo is on both pages and is expected once,
  // before the first words. The sign of 10 points beside the line is left out.
  for (const name of ["One", "Two"]) {
    const page = file.addPage([595, 842]);
    page.drawImage(chart, { x: 0, y: 0, width: 595, height: 842 });
    page.drawImage(logo, { x: 50, y: 770, width: 60, height: 60 });
    page.drawImage(sign, { x: 50, y: 698, width: 10, height: 10 });
    page.drawText(`${name} begins here, runs over the whole line of the page and`, {
      x: 50,
      y: 700,
      size: 12,
    });
    page.drawText("goes on.", { x: 50, y: 686, size: 12 });
    if (name === "One") page.drawImage(chart, { x: 50, y: 500, width: 120, height: 60 });
    page.drawText("The end.", { x: 50, y: 300, size: 12 });
  }
  const picture = expect.stringMatching(/^!\[\]\(data:image\/png;base64,/);
  const words = (name: string) => `${name} begins here, runs over the whole line of the page and goes on.`;
  expect(await read(await file.save())).toEqual([
    picture,
    words("One"),
    picture,
    "The end.",
    words("Two"),
    "The end.",
  ]);
});
