/*
 * Draws small PDF files, reads them back through readPdf and checks which tables come out. One
 * helper makes and reads the file, another draws a ruled table; the tests cover ruled tables,
 * lines that are no table, and columns without lines.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { PDFDocument, type PDFPage, StandardFonts } from "@cantoo/pdf-lib";
import { expect, it, onTestFinished } from "vitest";
import type { DocumentNode } from "#protocol/docs/nodes.ts";
import { documentToMarkdown } from "#protocol/docs/toMarkdown.ts";
import { readPdf } from "./readPdf.ts";

const [LEFT, WIDTH, HEIGHT] = [50, 100, 20];

async function read(draw: (file: PDFDocument) => Promise<void>): Promise<DocumentNode> {
  const folder = mkdtempSync(join(tmpdir(), "pdf-"));
  // Registered before anything is drawn, so the folder also goes away when drawing or reading
  // throws.
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const file = await PDFDocument.create();
  await draw(file);
  writeFileSync(join(folder, "file"), await file.save());
  return (await readPdf(join(folder, "file"))).document;
}

/** Cells with nothing in them belong to the one before, and stand there without a line between. */
function drawTable(page: PDFPage, top: number, rows: (string | null)[][], write: (row: number) => object) {
  // One stroke over the full width, while upright lines are drawn cell by cell. So a missing
  // upright line joins two cells of a row, but rows stay apart.
  const across = (y: number) =>
    page.drawLine({ start: { x: LEFT, y }, end: { x: LEFT + rows[0]!.length * WIDTH, y } });
  across(top);
  for (const [row, cells] of rows.entries()) {
    const y = top - (row + 1) * HEIGHT;
    across(y);
    for (const [column, text] of cells.entries()) {
      const x = LEFT + column * WIDTH;
      // as browsers draw lines
      if (text !== null) page.drawRectangle({ x, y, width: 1, height: HEIGHT });
      // An empty string still gets its left border but no words; null gets neither.
      if (text) page.drawText(text, { x: x + 4, y: y + 6, size: 10, ...write(row) });
    }
    page.drawRectangle({ x: LEFT + cells.length * WIDTH, y, width: 1, height: HEIGHT });
  }
}

it("a table that is drawn with lines comes in as one, also when it goes on over two pages", async () => {
  const document = await read(async (file) => {
    const bold = await file.embedFont(StandardFonts.HelveticaBold);
    const font = await file.embedFont(StandardFonts.Helvetica);
    const write = (row: number) => ({ font: row === 0 ? bold : font });
    const first = file.addPage();
    first.drawText("Prices of the year:", { x: LEFT, y: 700, size: 10, font });
    const head = ["Fruit", "Price"];
    // The null leaves out the upright line at x = 150 between y = 640 and 620. The last row is
    // therefore one cell over both columns, expected as colspan 2.
    drawTable(first, 680, [head, ["Apples of the garden", "2 euros"], ["All of it", null]], write);
    const second = file.addPage();
    // The head is drawn again on the second page, yet the expected table has it once and goes on
    // with Plums. The empty string keeps its border and so stays a cell of its own.
    drawTable(second, 780, [head, ["Plums", ""]], write);
    second.drawText("That is all.", { x: LEFT, y: 600, size: 10, font });
  });
  expect(documentToMarkdown(document, { whole: true })).toBe(`Prices of the year:

<table>
<tr>
<th>Fruit</th>
<th>Price</th>
</tr>
<tr>
<td>Apples of the garden</td>
<td>2 euros</td>
</tr>
<tr>
<td colspan="2">All of it</td>
</tr>
<tr>
<td>Plums</td>
<td></td>
</tr>
</table>

That is all.`);
});

it("lines around a text, and those behind a chart, make no table", async () => {
  const { content } = await read(async (file) => {
    const page = file.addPage();
    const write = () => ({});
    drawTable(page, 700, [["A box with words"]], write);
    // The single box above has only two upright and two level lines, too few for gridOf, which
    // wants three of each. This one has four of each and does make a grid, so it has to be turned
    // down by its content: words stand in its lowest row alone.
    drawTable(
      page,
      600,
      [
        ["", "", ""],
        ["", "", ""],
        ["2024", "2025", "2026"],
      ],
      write,
    );
  });
  expect(content!.map(({ type }) => type)).not.toContain("table");
});

it("words in columns are a table without any line, but points of a list and their marks are none", async () => {
  const document = await read(async (file) => {
    const page = file.addPage();
    const font = await file.embedFont(StandardFonts.Helvetica);
    const write = (text: string, x: number, y: number) => page.drawText(text, { x, y, size: 10, font });
    // Starts the text its own width before the right edge, so numbers of different length end at
    // the same x.
    const writeRight = (text: string, right: number, y: number) =>
      write(text, right - font.widthOfTextAtSize(text, 10), y);
    write("Your bill:", 50, 760);
    // "Number" begins at 200 while its numbers end at 260, so the head and the numbers don't
    // overlap. The columns have to come from the rows below the head. The row without a count has
    // two cells and still must keep an empty one in the middle.
    for (const [row, [name, count, price]] of [
      ["Goods", "Number", "Price"],
      ["Apples", "3", "1.20"],
      ["Plums of the year", "", "12.00"],
      ["Pears", "12", "4.50"],
    ].entries()) {
      const y = 740 - row * 14;
      write(name!, 50, y);
      // numbers stand at the right of their column, what it is called at its left
      if (row === 0) write(count!, 200, y);
      else if (count) writeRight(count, 260, y);
      writeRight(price!, 340, y);
    }
    // Mark and words stand far enough apart to count as two cells, and three such rows would be
    // enough for a table. The mark itself is what rules them out, through NO_CELL.
    for (const [at, point] of ["Pay soon", "Keep this", "Come again"].entries()) {
      write("•", 50, 660 - at * 14);
      write(point, 70, 660 - at * 14);
    }
  });
  expect(documentToMarkdown(document, { whole: true })).toBe(`Your bill:

| Goods | Number | Price |
| --- | --- | --- |
| Apples | 3 | 1.20 |
| Plums of the year |  | 12.00 |
| Pears | 12 | 4.50 |

- Pay soon
- Keep this
- Come again`);
});
