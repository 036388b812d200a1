import type { Page } from "@playwright/test";
import { IMPORT_EXPORT, type ImportResult, RECORD, type RecordList, TABLE } from "#protocol/api/table.ts";
import type { TableInfo } from "#protocol/tables/model.ts";
import type { Measure } from "../scripts/bench.ts";
import { startDemo } from "../tests/startDemo.ts";

const RECORDS = 100_000;
const COLUMNS = 40;
const PASTED = { rows: 1_000, columns: 10 };

/** What somebody waits for in the window who works in a table of 100,000 records, with a real host and backend. */
const measureTableWindow: Measure = async ({ browser }) => {
  const demo = await startDemo();
  const context = await browser.newContext({ locale: "en-US", viewport: { width: 1440, height: 900 } });
  try {
    const { token } = demo.person;
    const ask = async <Data>(method: string, path: string, body?: object) =>
      (await demo.norvane.backend.request<Data>(method, path, { token, body })).data!;
    const make = (name: string) =>
      ask<TableInfo>("POST", String(TABLE.CREATE), {
        organization_id: demo.workspace.organization_id,
        name,
      });
    const { id: table_id } = await make("Orders");
    const imported = await ask<ImportResult>("POST", String(IMPORT_EXPORT.IMPORT_CSV), {
      table_id,
      csv_content: orders(),
      auto_create_missing_fields: true,
    });
    if (imported.created_count !== RECORDS) throw new Error(imported.error_summary);
    await make("Nothing");

    const page = await context.newPage();
    await page.goto(demo.norvane.address());
    await page.locator("[data-chat-input-textarea]").waitFor();
    // what a window loads ahead comes behind its first drawing
    await page.waitForTimeout(3_000);
    await page.getByRole("button", { name: "Drive" }).click();
    const inDrive = (name: string) => page.getByRole("row").filter({ hasText: name }).first();
    // the first table of all also loads what draws tables
    await inDrive("Nothing").click();
    await page.locator("canvas").waitFor();
    await page.waitForTimeout(1_000);
    const tab = (name: string) => page.getByRole("tab", { name }).first();
    await tab("Drive").click();
    const first = await untilDrawn(page, () => inDrive("Orders").click());
    await tab("Drive").click();
    await page.waitForTimeout(500);
    const again = await untilDrawn(page, () => tab("Orders").click());

    const memory = await heapOf(page);
    const jumps: number[] = [];
    for (let jump = 1; jump <= 9; jump++)
      jumps.push(await untilDrawn(page, () => scrollTo(page, ((jump * 7) % 10) / 10)));
    for (let part = 0; part <= 200; part++) await scrollTo(page, part / 200);
    const more = (await heapOf(page)) - memory;

    await scrollTo(page, 0);
    await page.waitForTimeout(500);
    const paint = await paintTimes(page);
    const box = (await page.locator("canvas").filter({ visible: true }).boundingBox())!;
    await page.mouse.click(box.x + 140, box.y + 52);
    const letter = await untilChanged(page, () => page.keyboard.press("x"));
    const entered = await untilChanged(page, () => page.keyboard.press("Enter"));
    await page.mouse.click(box.x + 140, box.y + 52);
    const begun = performance.now();
    const pasted = await untilChanged(page, () => paste(page));
    for (;;) {
      const { records } = await ask<RecordList>("GET", `${RECORD.LIST(table_id)}?page=2&page_size=500`);
      if (JSON.stringify(records.at(-1)!.fields).includes(`pasted ${PASTED.rows - 1} 0`)) break;
      if (performance.now() - begun > 60_000) throw new Error("What was pasted isn't stored.");
    }
    const stored = performance.now() - begun;
    const ms = (time: number) => `${Math.round(time)} ms`;
    return {
      "tables: 100,000 × 40 open in": `${ms(first)}, again in ${ms(again)}`,
      "tables: a jump shows its records after": `${ms(half(jumps))}, ${ms(Math.max(...jumps))} at most`,
      "tables: memory after all rows have passed": `${Math.round(more)} MB more`,
      "tables: painting a frame": `${half(paint).toFixed(1)} ms`,
      "tables: a letter shows after": `${ms(letter)}, Enter's new value after ${ms(entered)}`,
      "tables: 10,000 pasted cells show after": `${ms(pasted)}, are stored after ${ms(stored)}`,
    };
  } finally {
    await context.close();
    await demo.close();
  }
};
export default measureTableWindow;

const half = (times: number[]) => times.toSorted((one, other) => one - other)[times.length >> 1]!;

function orders(): string {
  const lines = [Array.from({ length: COLUMNS }, (_, column) => `Column ${column}`).join()];
  for (let row = 0; row < RECORDS; row++)
    lines.push(
      Array.from({ length: COLUMNS }, (_, column) =>
        column % 2 === 0 ? `Order ${row} ${column}` : row * column,
      ).join(),
    );
  return lines.join("\n");
}

/** Milliseconds from the press, or what else the window was told, until words stand in the first cells in sight. */
export async function untilDrawn(page: Page, act: () => Promise<unknown>): Promise<number> {
  const watch = await page.evaluateHandle(() => {
    let begun = 0;
    const begin = ({ timeStamp }: Event) => (begun ||= timeStamp);
    for (const type of ["pointerdown", "bench"]) addEventListener(type, begin, { capture: true, once: true });
    const isDrawn = () => {
      const canvas = [...document.querySelectorAll("canvas")].find((one) =>
        one.checkVisibility({ visibilityProperty: true }),
      );
      const context = canvas?.getContext("2d");
      if (!context || canvas!.width < 200) return false;
      // smooth letters have many shades; a bar in the place of a record has two
      const { data } = context.getImageData(64, 36 + 3 * 32, 130, 32);
      return new Set(new Uint32Array(data.buffer)).size > 12;
    };
    return {
      async ended() {
        while (begun === 0 || !isDrawn()) await new Promise(requestAnimationFrame);
        return performance.now() - begun;
      },
    };
  });
  const time = watch.evaluate((one) => one.ended());
  await act();
  return time;
}

/** Milliseconds from a key or paste until the first cell looks different. */
async function untilChanged(page: Page, act: () => Promise<unknown>): Promise<number> {
  const watch = await page.evaluateHandle(() => {
    const canvas = [...document.querySelectorAll("canvas")].find((one) =>
      one.checkVisibility({ visibilityProperty: true }),
    )!;
    const look = () => {
      const { data } = canvas.getContext("2d")!.getImageData(64, 40, 130, 24);
      const editor = document.activeElement as HTMLTextAreaElement | null;
      return `${new Uint32Array(data.buffer).join()} ${editor?.dataset["editing"]} ${editor?.value}`;
    };
    const before = look();
    let begun = 0;
    const begin = ({ timeStamp }: Event) => (begun ||= timeStamp);
    for (const type of ["keydown", "paste"]) addEventListener(type, begin, { capture: true, once: true });
    return {
      async ended() {
        while (begun === 0 || look() === before) await new Promise(requestAnimationFrame);
        return performance.now() - begun;
      },
    };
  });
  const time = watch.evaluate((one) => one.ended());
  await act();
  return time;
}

const scrollTo = (page: Page, share: number) =>
  page.evaluate(async (to) => {
    dispatchEvent(new Event("bench"));
    const scroller = [...document.querySelectorAll("canvas ~ *")].find(
      ({ scrollHeight }) => scrollHeight > 1_000_000,
    )!;
    scroller.scrollTop = to * (scroller.scrollHeight - scroller.clientHeight);
    await new Promise(requestAnimationFrame);
  }, share);

/** It paints while it hears that it was scrolled. */
const paintTimes = (page: Page) =>
  page.evaluate(async () => {
    const scroller = [...document.querySelectorAll("canvas ~ *")].find(
      ({ scrollHeight }) => scrollHeight > 1_000_000,
    )!;
    const times: number[] = [];
    for (let frame = 0; frame < 60; frame++) {
      scroller.scrollTop = frame * 16;
      const begun = performance.now();
      scroller.dispatchEvent(new Event("scroll"));
      times.push(performance.now() - begun);
      await new Promise(requestAnimationFrame);
    }
    scroller.scrollTop = 0;
    return times;
  });

const paste = (page: Page) =>
  page.evaluate(({ rows, columns }) => {
    const lines = Array.from({ length: rows }, (_, row) =>
      Array.from({ length: columns }, (__, column) =>
        column % 2 === 0 ? `pasted ${row} ${column}` : row,
      ).join("\t"),
    );
    const clipboardData = new DataTransfer();
    clipboardData.setData("text/plain", lines.join("\n"));
    const event = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true });
    document.activeElement!.dispatchEvent(event);
  }, PASTED);

/** How many megabytes of memory a page uses. */
async function heapOf(page: Page): Promise<number> {
  const devtools = await page.context().newCDPSession(page);
  await devtools.send("HeapProfiler.collectGarbage");
  const { usedSize } = await devtools.send("Runtime.getHeapUsage");
  await devtools.detach();
  return usedSize / 1e6;
}
