import type { Page, Request } from "@playwright/test";
import type { Bench, Measure } from "../scripts/bench.ts";

const RUNS = 5;

/** How soon a new window answers, and what its scripts weigh on the way there. */
const measureStart: Measure = async (bench) => {
  const runs = [];
  for (let run = 0; run < RUNS; run++) runs.push(await openWindow(bench));
  const times = runs.map(({ time }) => time).sort((a, b) => a - b);
  return {
    "start: window opens until the first screen answers": `${Math.round(times[RUNS >> 1]!)} ms`,
    "start: scripts of the first screen, compressed": `${Math.round(runs[0]!.weight / 1000)} kB`,
  };
};
export default measureStart;

/** With an empty cache, as on a fresh installation. */
async function openWindow({ norvane, browser }: Bench): Promise<{ time: number; weight: number }> {
  const context = await browser.newContext();
  const scripts = new Array<Request>();
  const startedAt = performance.now();
  const page = await context.newPage();
  page.on("request", (request) => request.resourceType() === "script" && scripts.push(request));
  await page.goto(norvane.address(), { waitUntil: "commit" });
  await firstScreen(page);
  const time = performance.now() - startedAt;

  const sizes = await Promise.all(scripts.map((request) => request.sizes()));
  await context.close();
  return { time, weight: sizes.reduce((sum, { responseBodySize }) => sum + responseBodySize, 0) };
}

/** The boot screen has gone and the browser has drawn what came instead. */
async function firstScreen(page: Page): Promise<void> {
  await page.waitForFunction(() => {
    const root = document.getElementById("root");
    return root?.firstElementChild && !root.querySelector(".boot-screen");
  });
  await page.evaluate(() => new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn))));
}
