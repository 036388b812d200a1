import type { Page } from "@playwright/test";
import type { Bench, Measure } from "../scripts/bench.ts";

const RUNS = 5;

/** How soon a new window answers. What its scripts weigh, the build says and limits. */
const measureStart: Measure = async (bench) => {
  const runs = new Array<number>();
  for (let run = 0; run < RUNS; run++) runs.push(await openWindow(bench));
  const times = runs.sort((a, b) => a - b);
  return { "start: window opens until the first screen answers": `${Math.round(times[RUNS >> 1]!)} ms` };
};
export default measureStart;

/** Opens a window with an empty cache, as on a fresh installation. */
async function openWindow({ norvane, browser }: Bench): Promise<number> {
  const context = await browser.newContext();
  const startedAt = performance.now();
  const page = await context.newPage();
  await page.goto(norvane.address(), { waitUntil: "commit" });
  await firstScreen(page);
  const time = performance.now() - startedAt;
  await context.close();
  return time;
}

/** The boot screen has gone and the browser has drawn what came instead. */
async function firstScreen(page: Page): Promise<void> {
  await page.waitForFunction(() => {
    const root = document.getElementById("root");
    return root?.firstElementChild && !root.querySelector(".boot-screen");
  });
  await page.evaluate(() => new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn))));
}
