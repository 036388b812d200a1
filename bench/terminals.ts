/*
 * Drives one browser page against a demo host that runs in this same process, and returns the
 * figures as labelled text. The stages share one page and follow each other: typed letters, an
 * endless `yes`, a large `base64` stream, then idle terminals, so each starts from the shell that
 * the one before left. What the screen shows is read from the text of `.xterm-rows`. Figures of
 * the window come through DevTools sessions, those of the host from `process` and the event loop's
 * delay.
 */
import { monitorEventLoopDelay } from "node:perf_hooks";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import type { Page } from "@playwright/test";
import type { Measure } from "../scripts/bench.ts";
import { startDemo } from "../tests/startDemo.ts";
import { countFrames } from "./chat.ts";

/**
 * Has to be even, as the median is read at `times[KEYS / 2]`: with 40 that is index 20, while 41
 * would give 20.5 and no value.
 */
const KEYS = 40;
const IDLE = 20;
/**
 * How long a terminal takes to rest: until then the caret blinks, what was printed gets saved, and the browser tidies
 * up its memory.
 */
const UNTIL_REST_MS = 30_000;

/** A terminal beside a task: somebody types, a program prints without end, a build prints 100 MB. */
const measureTerminals: Measure = async ({ browser }) => {
  const demo = await startDemo();
  const page = await browser.newPage();
  try {
    await page.goto(demo.norvane.address());
    await page.locator('[data-chat-input-textarea="true"]').waitFor();
    await page.keyboard.press("Control+`");
    await page.locator(".xterm-rows", { hasText: /[$#%]/ }).waitFor();
    // A fixed prompt lets the patterns below match whatever the shell's own looks like, and
    // `clear` takes away the lines above it, which `^\$\s*$` wouldn't allow.
    await enter(page, "PS1='$ '; clear");
    await shows(page, /^\$\s*$/);

    const times: number[] = [];
    for (let count = 0; count < KEYS; count++) times.push(await typeLetter(page));
    // Sorted by number, index 20 is the median, index 38 the 95 of 100, and the last one the
    // maximum.
    times.sort((one, other) => one - other);
    // Empties the line of the 40 letters, or the shell would get them in front of `yes`.
    await page.keyboard.press("Control+U");

    await enter(page, "yes");
    const floodFrames = countFrames(page);
    await page.waitForTimeout(2_000);
    const flood = await floodFrames();
    const stopped = Date.now();
    await page.keyboard.press("Control+C");
    // what the program has printed since may stand between the "^C" and the prompt
    await shows(page, /\n\$\s*$/);
    const untilStopped = Date.now() - stopped;

    // Taken after the flood, so what that left in use isn't charged to the build.
    const memoryBefore = await measureMemory(page);
    // Samples each millisecond but reports nanoseconds, hence the division by 1e6 in the result.
    const pauses = monitorEventLoopDelay({ resolution: 1 });
    pauses.enable();
    const began = Date.now();
    // Base64 makes 4 characters of 3 bytes, so 75,000,000 bytes become 100,000,000 characters,
    // line breaks aside. The quotes inside the last word keep the typed command from matching
    // `all-done`; just its output does.
    await enter(page, "head -c 75000000 /dev/urandom | base64; echo 'all-'done");
    const buildFrames = countFrames(page);
    await shows(page, /all-done/);
    const build = await buildFrames();
    const took = ((Date.now() - began) / 1_000).toFixed(1);
    pauses.disable();
    const memory = (await measureMemory(page)).map((bytes, at) =>
      Math.round((bytes - memoryBefore[at]!) / 1e6),
    );
    // Begins at 1 because the terminal used so far counts, too: 19 more make 20.
    for (let count = 1; count < IDLE; count++) {
      await page.keyboard.press("Control+`");
      await page.locator(".xterm-rows:visible", { hasText: /[$#%]/ }).waitFor();
    }
    await page.waitForTimeout(UNTIL_REST_MS);
    const idle = await measureIdle(page);
    return {
      "terminal: a letter shows after": `${Math.round(times[KEYS / 2]!)} ms, 95 of 100 ${Math.round(times[Math.floor(KEYS * 0.95)]!)} ms, at most ${Math.round(times.at(-1)!)} ms`,
      "terminal: frames in a flood": flood,
      "terminal: Ctrl+C ends it after": `${untilStopped} ms`,
      "terminal: 100 MB of output": `${took} s, ${build}`,
      "terminal: the host meanwhile": `busy for ${Math.round(pauses.max / 1e6)} ms at most, 99 of 100 ${Math.round(pauses.percentile(99) / 1e6)} ms`,
      "terminal: memory after it": `${memory[0]} MB more in the window, ${memory[1]} MB in the host`,
      [`terminal: ${IDLE} with nothing running cost`]: idle,
    };
  } finally {
    await page.close();
    await demo.close();
  }
};
export default measureTerminals;

/** What is in use in the window and in the host, in bytes. */
async function measureMemory(page: Page): Promise<[window: number, host: number]> {
  const devtools = await page.context().newCDPSession(page);
  // Without a collection first, the figure would include garbage and depend on when the browser
  // last tidied up.
  await devtools.send("HeapProfiler.collectGarbage");
  const { usedSize } = await devtools.send("Runtime.getHeapUsage");
  await devtools.detach();
  // The flag works on contexts created after it is set, so `gc` is fetched from a new one and not
  // from this global scope.
  setFlagsFromString("--expose-gc");
  (runInNewContext("gc") as () => void)();
  // Buffers lie outside the JavaScript heap, so `heapUsed` alone would miss their contents.
  const { heapUsed, external } = process.memoryUsage();
  return [usedSize, heapUsed + external];
}

/** The host works in this process. */
async function measureIdle(page: Page): Promise<string> {
  const devtools = await page.context().newCDPSession(page);
  await devtools.send("Performance.enable");
  const worked = async () => {
    const { metrics } = await devtools.send("Performance.getMetrics");
    // The browser gives this as a running total in seconds, so two readings have to be subtracted.
    return metrics.find(({ name }) => name === "TaskDuration")!.value * 1_000;
  };
  const before = { window: await worked(), host: process.cpuUsage() };
  await page.waitForTimeout(5_000);
  // Given an earlier reading, it returns the difference in microseconds: 250,000 become 250 ms,
  // and over the 5 seconds 50 ms a second.
  const { user, system } = process.cpuUsage(before.host);
  const perSecond = (ms: number) => `${Math.round(ms / 5)} ms a second`;
  return `${perSecond((await worked()) - before.window)} in the window, ${perSecond((user + system) / 1_000)} in the host`;
}

const enter = async (page: Page, line: string) => {
  await page.keyboard.type(line);
  await page.keyboard.press("Enter");
};

/**
 * The pattern crosses into the page as its source, so flags would be lost: `^` and `$` stand for
 * the ends of the whole text. It looks at the first terminal in the document.
 */
const shows = (page: Page, words: RegExp) =>
  page.waitForFunction(
    ([source]) => new RegExp(source!).test(document.querySelector<HTMLElement>(".xterm-rows")!.innerText),
    [words.source],
    { timeout: 300_000 },
  );

/** How long a letter takes from the key to the changed screen, in milliseconds. */
async function typeLetter(page: Page): Promise<number> {
  // Not awaited yet: the listener and the observer have to stand before the key is pressed, or the
  // promise would never resolve.
  const time = page.evaluate(
    () =>
      new Promise<number>((resolve) => {
        let pressed = 0;
        addEventListener("keydown", () => (pressed = performance.now()), { capture: true, once: true });
        const observer = new MutationObserver(() => {
          // Changes before the key, such as a blinking caret, don't count.
          if (!pressed) return;
          observer.disconnect();
          resolve(performance.now() - pressed);
        });
        const rows = document.querySelector(".xterm-rows")!;
        observer.observe(rows, { childList: true, subtree: true, characterData: true });
      }),
  );
  // Keeps a failure during the wait or the press from counting as an unhandled rejection; whoever
  // awaits the returned promise still gets it.
  time.catch(() => undefined);
  await page.waitForTimeout(50);
  await page.keyboard.press("x");
  return time;
}
