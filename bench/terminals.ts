import type { Page } from "@playwright/test";
import type { Measure } from "../scripts/bench.ts";
import { startDemo } from "../tests/startDemo.ts";
import { countFrames } from "./chat.ts";

const KEYS = 40;
const IDLE = 20;
/** Until then the caret blinks, and what was printed gets saved. */
const UNTIL_REST_MS = 17_000;

/** A terminal beside a task: somebody types, a program prints without end, a build prints 100 MB. */
const measureTerminals: Measure = async ({ browser }) => {
  const demo = await startDemo();
  const page = await browser.newPage();
  try {
    await page.goto(demo.norvane.address());
    await page.locator('[data-chat-input-textarea="true"]').waitFor();
    await page.keyboard.press("Control+`");
    await page.locator(".xterm-rows", { hasText: /[$#%]/ }).waitFor();
    await enter(page, "PS1='$ '; clear");
    await shows(page, /^\$\s*$/);

    const times: number[] = [];
    for (let count = 0; count < KEYS; count++) times.push(await typeLetter(page));
    await page.keyboard.press("Control+U");

    await enter(page, "yes");
    const floodFrames = countFrames(page);
    await page.waitForTimeout(2_000);
    const flood = await floodFrames();
    const stopped = Date.now();
    await page.keyboard.press("Control+C");
    await shows(page, /\^C[^]*\$\s*$/);
    const untilStopped = Date.now() - stopped;

    const began = Date.now();
    await enter(page, "head -c 75000000 /dev/urandom | base64; echo 'all-'done");
    const buildFrames = countFrames(page);
    await shows(page, /all-done/);
    const build = await buildFrames();
    const took = ((Date.now() - began) / 1_000).toFixed(1);
    for (let count = 1; count < IDLE; count++) {
      await page.keyboard.press("Control+`");
      await page.locator(".xterm-rows:visible", { hasText: /[$#%]/ }).waitFor();
    }
    await page.waitForTimeout(UNTIL_REST_MS);
    const idle = await measureIdle(page);
    return {
      "terminal: a letter shows after, at most": `${Math.round(Math.max(...times))} ms`,
      "terminal: frames in a flood": flood,
      "terminal: Ctrl+C ends it after": `${untilStopped} ms`,
      "terminal: 100 MB of output": `${took} s, ${build}`,
      [`terminal: ${IDLE} with nothing running cost`]: idle,
    };
  } finally {
    await page.close();
    await demo.close();
  }
};
export default measureTerminals;

/** The host works in this process. */
async function measureIdle(page: Page): Promise<string> {
  const devtools = await page.context().newCDPSession(page);
  await devtools.send("Performance.enable");
  const worked = async () => {
    const { metrics } = await devtools.send("Performance.getMetrics");
    return metrics.find(({ name }) => name === "TaskDuration")!.value * 1_000;
  };
  const before = { window: await worked(), host: process.cpuUsage() };
  await page.waitForTimeout(5_000);
  const { user, system } = process.cpuUsage(before.host);
  const perSecond = (ms: number) => `${Math.round(ms / 5)} ms a second`;
  return `${perSecond((await worked()) - before.window)} in the window, ${perSecond((user + system) / 1_000)} in the host`;
}

const enter = async (page: Page, line: string) => {
  await page.keyboard.type(line);
  await page.keyboard.press("Enter");
};

const shows = (page: Page, words: RegExp) =>
  page.waitForFunction(
    ([source]) => new RegExp(source!).test(document.querySelector<HTMLElement>(".xterm-rows")!.innerText),
    [words.source],
    { timeout: 300_000 },
  );

/** From the key to the changed screen, in milliseconds. */
async function typeLetter(page: Page): Promise<number> {
  const time = page.evaluate(
    () =>
      new Promise<number>((resolve) => {
        let pressed = 0;
        addEventListener("keydown", () => (pressed = performance.now()), { capture: true, once: true });
        const observer = new MutationObserver(() => {
          if (!pressed) return;
          observer.disconnect();
          resolve(performance.now() - pressed);
        });
        const rows = document.querySelector(".xterm-rows")!;
        observer.observe(rows, { childList: true, subtree: true, characterData: true });
      }),
  );
  await page.waitForTimeout(50);
  await page.keyboard.press("x");
  return time;
}
