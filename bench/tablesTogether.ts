import type { Page } from "@playwright/test";
import { FIELD, RECORD, TABLE } from "#protocol/api/table.ts";
import type { TableField, TableInfo } from "#protocol/tables/model.ts";
import type { Bench } from "../scripts/bench.ts";
import { startTestBackend } from "../backend/testing.ts";
import { enterTeam, hasStarted, inFront, openAs } from "../tests/browser/norvane.ts";
import { startNorvane } from "../tests/startNorvane.ts";
import { untilDrawn } from "./tableWindow.ts";

/** As large as a table gets that people edit in one document: 50,000 cells. */
const [RECORDS, COLUMNS] = [1_250, 40];
const ROUNDS = 20;

/** A table as two people see it at their own computers. */
export default async function measureTablesTogether({ browser }: Pick<Bench, "browser">) {
  const backend = await startTestBackend();
  const { id: organization_id, owner } = await backend.createTeam();
  const ask = async <Data>(path: string, body: object) =>
    (await backend.request<Data>("POST", path, { token: owner.token, body })).data!;
  const make = (name: string) => ask<TableInfo>(String(TABLE.CREATE), { organization_id, name });
  const { id: table_id } = await make("Orders");
  await ask(String(FIELD.BULK_CREATE(table_id)), {
    fields: Array.from({ length: COLUMNS - 1 }, (_, column) => ({
      name: `Column ${column}`,
      field_type: "text",
    })),
  });
  const { fields } = (
    await backend.request<{ fields: TableField[] }>("GET", String(FIELD.LIST(table_id)), {
      token: owner.token,
    })
  ).data!;
  for (let row = 0; row < RECORDS; row += RECORDS / 2)
    await ask(String(RECORD.BULK_CREATE), {
      table_id,
      records: Array.from({ length: RECORDS / 2 }, (_, index) =>
        Object.fromEntries(fields.map(({ id }, column) => [id, `Order ${row + index} ${column}`])),
      ),
    });
  await make("Nothing");

  const windows: Window[] = [];
  try {
    const opened: number[] = [];
    for (let number = 0; number < 2; number++) {
      const norvane = await startNorvane(backend);
      const page = await browser.newPage({ locale: "en-US", viewport: { width: 1440, height: 900 } });
      windows.push({ norvane, page });
      await openAs(owner, norvane, page);
      await hasStarted(page);
      await enterTeam(await inFront(page));
      await page.getByRole("button", { name: "Drive" }).click();
      const inDrive = (name: string) => page.getByRole("row").filter({ hasText: name }).first();
      // the first table of all also loads what draws tables
      await inDrive("Nothing").click();
      await page.locator("canvas").waitFor();
      await page.waitForTimeout(1_000);
      await page.getByRole("tab", { name: "Drive" }).first().click();
      opened.push(await untilDrawn(page, () => inDrive("Orders").click()));
      // until the document is there, which everybody edits
      await page.waitForTimeout(3_000);
    }
    const times = await measureWay(windows[0]!.page, windows[1]!.page);
    return {
      "tables: 50,000 cells edited together open in": `${Math.round(Math.max(...opened))} ms`,
      "tables: from Enter to another window": `${Math.round(times.toSorted((a, b) => a - b)[times.length >> 1]!)} ms`,
    };
  } finally {
    for (const { norvane, page } of windows) {
      await page.close();
      await norvane.close();
    }
    await backend.close();
  }
}

interface Window {
  norvane: Awaited<ReturnType<typeof startNorvane>>;
  page: Page;
}

/** Milliseconds from one person's Enter until the first cell looks different to the other. */
async function measureWay(from: Page, to: Page): Promise<number[]> {
  const times: number[] = [];
  await from.bringToFront();
  const box = (await from.locator("canvas").filter({ visible: true }).boundingBox())!;
  await inFront(to);
  for (let round = 0; round < ROUNDS; round++) {
    const shown = to.evaluate(async () => {
      const canvas = [...document.querySelectorAll("canvas")].find((one) =>
        one.checkVisibility({ visibilityProperty: true }),
      )!;
      const look = () =>
        new Uint32Array(canvas.getContext("2d")!.getImageData(64, 40, 130, 24).data.buffer).join();
      const before = look();
      while (look() === before) await new Promise(requestAnimationFrame);
      return Date.now();
    });
    await from.mouse.click(box.x + 140, box.y + 52);
    await from.keyboard.type(`${round} times`);
    const sentAt = Date.now();
    await from.keyboard.press("Enter");
    times.push((await shown) - sentAt);
    await to.waitForTimeout(100);
  }
  return times;
}
