import { setTimeout as pause } from "node:timers/promises";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import type { Page } from "@playwright/test";
import type { Measure } from "../scripts/bench.ts";
import { composer, open } from "../tests/browser/demo.ts";
import { startDemo } from "../tests/startDemo.ts";

const KINDS = ["Document", "Table", "Presentation", "Terminal", "Changes", "Shop's directory"];
/** How many rounds come first: by then everything is loaded, and as many panes are kept as ever will be. */
const FIRST_ROUNDS = 4;
const ROUNDS = 8;
/** What was closed stays open for a while, in case somebody comes back. */
const REST_MS = 33_000;

/** What a day's work leaves behind in memory: many tabs opened and closed, and many tasks. */
const measureLongDay: Measure = async ({ browser }) => {
  const demo = await startDemo();
  const page = await browser.newPage({ locale: "en-US", viewport: { width: 1440, height: 900 } });
  try {
    demo.models.play(() => [{ text: "What it costs, in a few words. ".repeat(100) }]);
    await open(page, demo);
    const work = async (rounds: number) => {
      for (let round = 0; round < rounds; round++) {
        // a new task begins with the conversation alone
        await page.getByRole("radio", { name: "Chat and files" }).click();
        for (const kind of KINDS) await openAndClose(page, kind);
        await composer(page).fill("What does it cost?");
        await composer(page).press("Enter");
        await page.getByRole("button", { name: "Regenerate" }).waitFor();
        await page.keyboard.press("Control+N");
      }
      await pause(REST_MS);
      return readMemory(page);
    };
    const before = await work(FIRST_ROUNDS);
    const after = await work(ROUNDS);
    const grown = (key: keyof typeof before) => after[key] - before[key];
    return {
      [`long day: a window after ${ROUNDS * KINDS.length} more tabs, ${ROUNDS} tasks`]: `${grown("window").toFixed(1)} MB more, ${grown("nodes")} nodes, ${grown("listeners")} listeners`,
      "long day: host and backend then": `${grown("host").toFixed(1)} MB more`,
    };
  } finally {
    await page.close();
    await demo.close();
  }
};
export default measureLongDay;

async function openAndClose(page: Page, kind: string): Promise<void> {
  const start = page.getByRole("region", { name: "Start with" });
  await start.getByRole("button", { name: kind, exact: true }).click();
  const tab = page.getByRole("tablist", { name: "Open tabs" }).getByRole("tab");
  await tab.waitFor();
  await pause(500);
  // in a terminal the key belongs to the shell
  await tab.click();
  await page.keyboard.press("Control+W");
  await start.waitFor();
}

async function readMemory(page: Page) {
  const devtools = await page.context().newCDPSession(page);
  await devtools.send("HeapProfiler.collectGarbage");
  const { usedSize } = await devtools.send("Runtime.getHeapUsage");
  const { nodes, jsEventListeners: listeners } = await devtools.send("Memory.getDOMCounters");
  await devtools.detach();
  setFlagsFromString("--expose-gc");
  (runInNewContext("gc") as () => void)();
  return { window: usedSize / 2 ** 20, nodes, listeners, host: process.memoryUsage().heapUsed / 2 ** 20 };
}
