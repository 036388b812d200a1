/*
 * Writes a long PDF and a big workbook into a demo's folder, then times in a real window how soon
 * they are drawn. The PDF is opened anew after several reloads, its last opening serves the jumps
 * between pages, and the workbook comes last, once. The clocks run inside the page, so the way
 * between this process and the browser isn't counted. The workbook is built by hand as a zip
 * stream, as its size on disk is what matters.
 */
import { createWriteStream, writeFileSync } from "node:fs";
import { join } from "node:path";
import { finished } from "node:stream/promises";
import { PDFDocument, StandardFonts } from "@cantoo/pdf-lib";
import type { Page } from "@playwright/test";
import { strToU8, Zip, ZipDeflate } from "fflate";
import type { Measure } from "../scripts/bench.ts";
import { startDemo } from "../tests/startDemo.ts";
import { middleOf } from "./documents.ts";
import { leaveTabs } from "./files.ts";

const PAGES = 1_000;
/**
 * Each has to lie between 1 and `PAGES`: the loop in `timeJump` ends only when a canvas of that
 * page exists.
 */
const JUMPS = [700, 30, 512, 999, 256];
const RUNS = 5;
/**
 * Counts packed bytes, as they reach the disk, not the length of the XML.
 */
const WORKBOOK_BYTES = 50_000_000;
const SENTENCE = "Whoever plants a garden believes in tomorrow, and waters it before the sun is up.";
const PDF = "book.pdf";
const WORKBOOK = "orders.xlsx";

/** Measures files of other programs, beside a new task. */
const measureViewers: Measure = async ({ browser }) => {
  const demo = await startDemo();
  const context = await browser.newContext({ locale: "en-US", viewport: { width: 1440, height: 900 } });
  try {
    writeFileSync(join(demo.folder, PDF), await writePdf());
    await writeWorkbook(join(demo.folder, WORKBOOK));
    const page = await context.newPage();
    await page.goto(demo.norvane.address());
    await page.locator("[data-chat-input-textarea]").waitFor();
    const opened: number[] = [];
    for (let run = 0; run < RUNS; run++) {
      // Each run has to start with README.md in front, so that the reload doesn't already draw the
      // PDF whose opening is timed. The first run creates the tabs, the later ones go back from
      // the PDF.
      if (run === 0) await leaveTabs(page, demo, ["README.md", PDF, WORKBOOK]);
      else await page.getByRole("tab", { name: "README.md" }).click();
      await page.reload();
      await page.getByText("Prices of a small shop").waitFor();
      // what a window loads ahead comes behind its first drawing
      await page.waitForTimeout(2_000);
      opened.push((await timeUntil(page, PDF, "[data-page-number='1'] canvas")).taken);
    }
    const jumps: number[] = [];
    // One after the other, in the PDF that the last run left open.
    for (const number of JUMPS) jumps.push(await timeJump(page, number));
    const { taken, longest } = await timeUntil(page, WORKBOOK, "[role=cell]");
    return {
      "viewers: a PDF of 1,000 pages shows its first in": `${middleOf(opened)} ms, ${Math.max(...opened)} ms at most`,
      "viewers: another of its pages is there after": `${middleOf(jumps)} ms, ${Math.max(...jumps)} ms at most`,
      "viewers: a workbook of 50 MB shows in": `${taken} ms, the longest frame ${longest} ms`,
    };
  } finally {
    await context.close();
    await demo.close();
  }
};
export default measureViewers;

/** How long it takes from the press on a file's tab until that is drawn, and the longest frame on the way. */
const timeUntil = (page: Page, name: string, selector: string) =>
  page.evaluate(
    async ([name, selector]) => {
      const tabs = [...document.querySelectorAll<HTMLElement>("[role=tab]")];
      const startedAt = performance.now();
      tabs.find(({ title }) => title === name)?.click();
      let [last, longest] = [startedAt, 0];
      // Panels behind the one in front can stay in the document, so a canvas or cell found there
      // mustn't end the wait.
      while (!document.querySelector(`[role=tabpanel]:not([data-behind]) ${selector}`)) {
        const now = await new Promise(requestAnimationFrame);
        // Frame times share the clock of `performance.now()`, and the first gap begins before the
        // click, so the click's own work counts. From 100, frames at 116, 166 and 182 give a
        // longest of 50.
        longest = Math.max(longest, now - last);
        last = now;
      }
      return { taken: Math.round(performance.now() - startedAt), longest: Math.round(longest) };
    },
    [name, selector] as const,
  );

/**
 * Starts the clock at the keydown inside the page and stops it at the first frame that finds the
 * page's canvas.
 */
async function timeJump(page: Page, number: number): Promise<number> {
  const field = page.getByLabel("Page number");
  await field.fill(String(number));
  // Started before Enter and awaited after it: awaiting it here would wait for a key that nobody
  // presses.
  const drawn = page.evaluate(async (number) => {
    const startedAt = await new Promise<number>((resolve) =>
      window.addEventListener("keydown", () => resolve(performance.now()), { capture: true, once: true }),
    );
    while (!document.querySelector(`[data-page-number="${number}"] canvas`))
      await new Promise(requestAnimationFrame);
    return Math.round(performance.now() - startedAt);
  }, number);
  await field.press("Enter");
  return drawn;
}

/** A PDF of pages full of words. */
async function writePdf(): Promise<Uint8Array> {
  const pdf = await PDFDocument.create();
  const font = await pdf.embedFont(StandardFonts.TimesRoman);
  for (let number = 1; number <= PAGES; number++) {
    const page = pdf.addPage([595, 842]);
    page.setFont(font);
    // PDF heights count from the bottom: the 45 lines go from 770 down to 770 - 44 * 15 = 110,
    // within the page's 842.
    for (let line = 0; line < 45; line++)
      page.drawText(`${number}.${line} ${SENTENCE}`, { x: 60, y: 770 - line * 15, size: 11 });
  }
  return pdf.save();
}

/** As spreadsheet programs write it, with numbers that hardly pack. */
async function writeWorkbook(path: string): Promise<void> {
  const file = createWriteStream(path);
  let written = 0;
  // Gets the packed pieces of all entries in order. `ZipDeflate` packs synchronously, so `written`
  // grows during the pushes and can end the loop over the rows.
  const zip = new Zip((error, piece, isLast) => {
    if (error) throw error;
    written += piece.length;
    file.write(piece);
    if (isLast) file.end();
  });
  const add = (name: string) => {
    const entry = new ZipDeflate(name, { level: 1 });
    // An entry has to belong to the zip before anything is pushed into it, since that is what
    // gives its output somewhere to go.
    zip.add(entry);
    return entry;
  };
  // These parts are whole, so `true` closes each at once; the sheet stays open for its rows.
  for (const [name, text] of Object.entries(PARTS)) add(name).push(strToU8(HEAD + text), true);
  const sheet = add("xl/worksheets/sheet1.xml");
  sheet.push(strToU8(`${HEAD}<worksheet xmlns="${MAIN}"><sheetData>`));
  // Rows count from 1, as in cell references. Packed output comes in blocks, so the file ends
  // somewhat above the limit.
  for (let row = 1; written < WORKBOOK_BYTES; row++) {
    const cells = Array.from({ length: 20 }, (_, column) => {
      // 65 is "A", so the 20 columns run from A to T; beyond 26 this way of naming would fail.
      const place = `${String.fromCodePoint(65 + column)}${row}`;
      // `row * 20 + column` differs for each cell: row 1 has 20 to 39, row 2 has 40 to 59. A1 gets
      // sin(20) * 10,000, about 9129.45, with many more digits that leave little to pack.
      return `<c r="${place}"><v>${Math.sin(row * 20 + column) * 10_000}</v></c>`;
    });
    sheet.push(strToU8(`<row r="${row}">${cells.join("")}</row>`));
  }
  sheet.push(strToU8("</sheetData></worksheet>"), true);
  // Writes the zip's directory; its last piece makes the callback end the file, which the next
  // line waits for.
  zip.end();
  await finished(file);
}

const HEAD = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>';
const MAIN = "http://schemas.openxmlformats.org/spreadsheetml/2006/main";
const OFFICE = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";
const PACKAGE = "http://schemas.openxmlformats.org/package/2006";
const SHEET = "application/vnd.openxmlformats-officedocument.spreadsheetml";
/**
 * Names and ids have to agree: `rId1` in the workbook leads through its relationships to
 * `worksheets/sheet1.xml`, the name under which `writeWorkbook` adds the sheet. `HEAD` is put in
 * front there, as an XML declaration has to be the very first thing.
 */
const PARTS = {
  "[Content_Types].xml": `<Types xmlns="${PACKAGE}/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Override PartName="/xl/workbook.xml" ContentType="${SHEET}.sheet.main+xml"/><Override PartName="/xl/worksheets/sheet1.xml" ContentType="${SHEET}.worksheet+xml"/></Types>`,
  "_rels/.rels": `<Relationships xmlns="${PACKAGE}/relationships"><Relationship Id="rId1" Type="${OFFICE}/officeDocument" Target="xl/workbook.xml"/></Relationships>`,
  "xl/workbook.xml": `<workbook xmlns="${MAIN}" xmlns:r="${OFFICE}"><sheets><sheet name="Orders" sheetId="1" r:id="rId1"/></sheets></workbook>`,
  "xl/_rels/workbook.xml.rels": `<Relationships xmlns="${PACKAGE}/relationships"><Relationship Id="rId1" Type="${OFFICE}/worksheet" Target="worksheets/sheet1.xml"/></Relationships>`,
};
