import { setTimeout as pause } from "node:timers/promises";
import type { Page } from "@playwright/test";
import type { Measure } from "../scripts/bench.ts";
import { startDemo } from "../tests/startDemo.ts";
import { prepareImport } from "./beside.ts";
import { composer, open } from "../tests/browser/demo.ts";
import type { Turn } from "../tests/models/scriptedServer.ts";

const TASKS = 6;
const KEYS = 60;
/** Rows of 40 cells; they come in for about as long as somebody types. */
const IMPORTED = 100_000;
const BETWEEN_KEYS_MS = 90;

/** How soon a letter shows while everything works at once: six agents answer, a terminal is flooded, and at last a file comes in. */
const measureBusyWindow: Measure = async ({ browser }) => {
  const demo = await startDemo();
  const page = await browser.newPage({ locale: "en-US", viewport: { width: 1440, height: 900 } });
  try {
    demo.models.play(() => answer);
    await open(page, demo);
    for (let task = 0; task < TASKS; task++) {
      await page.keyboard.press("Control+N");
      await composer(page).fill("Tell me all about it");
      await page.keyboard.press("Enter");
      await page.getByText("word 5").first().waitFor();
    }
    await page.getByRole("radio", { name: "Chat and files" }).click();
    await openNew(page, "Terminal", ".xterm");
    await page.keyboard.type("yes 'one line after the other'\n");
    await composer(page).click();
    const inMessage = await type(page);
    await openNew(page, "Document", ".kivdoc-text");
    await page.locator(".kivdoc-text:visible").click();
    const inDocument = await type(page);
    await openNew(page, "Table", "[role=tabpanel]:not([data-behind]) canvas");
    await page
      .locator("[role=tabpanel]:not([data-behind]) canvas")
      .first()
      .click({ position: { x: 120, y: 50 }, force: true });
    const inCell = await type(page);
    const { token } = demo.person;
    const importing = prepareImport(demo.norvane.backend, token, demo.workspace.organization_id, IMPORTED)();
    await composer(page).click();
    const besideImport = await type(page);
    await importing;
    return {
      [`busy window: a letter in a message, ${TASKS} agents at work`]: inMessage,
      "busy window: a letter in a document then": inDocument,
      "busy window: a letter in a table's cell then": inCell,
      "busy window: a letter in a message while a file comes in": besideImport,
    };
  } finally {
    await page.close();
    await demo.close();
  }
};
export default measureBusyWindow;

/** Some 60 words a second, for longer than this takes. */
const answer: Turn = Array.from({ length: 10_000 }, (_, at) => [
  { text: at % 40 === 0 ? `\n\n## Part ${at}\n\n` : `word ${at} ` },
  { wait: 15 },
]).flat();

async function openNew(page: Page, name: string, shown: string): Promise<void> {
  const start = page.getByRole("region", { name: "Start with" });
  if (!(await start.isVisible())) await page.getByRole("button", { name: "New tab" }).click();
  await start.getByRole("button", { name, exact: true }).click();
  await page.locator(`${shown} >> visible=true`).first().waitFor();
  // what comes with it
  await pause(1_500);
}

/** How long a letter takes from the key to the frame that shows it, as the browser measures it, in steps of 8 ms. */
async function type(page: Page): Promise<string> {
  await page.evaluate(() => {
    const times = ((window as unknown as { times: number[] }).times = []) as number[];
    new PerformanceObserver((list) => {
      for (const { name, duration } of list.getEntries()) if (name === "keydown") times.push(duration);
    }).observe({ type: "event", durationThreshold: 16 } as PerformanceObserverInit);
  });
  for (let key = 0; key < KEYS; key++) {
    await page.keyboard.press("abcdefgh"[key % 8]!);
    await pause(BETWEEN_KEYS_MS);
  }
  await pause(300);
  const times = await page.evaluate(() => (window as unknown as { times: number[] }).times);
  // it tells only of those that took 16 ms or more
  while (times.length < KEYS) times.push(16);
  times.sort((one, other) => one - other);
  return `${times[KEYS >> 1]} ms, 95 of 100 ${times[Math.floor(KEYS * 0.95)]} ms`;
}
