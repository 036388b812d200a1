/*
 * Serves a long page, opens it in a tab of the app and times how soon pictures of it follow a key
 * or a wheel. `notePictures` wraps the canvas call that shows a picture and keeps its counts on
 * the app's own `window`, from where `noted` fetches them. So it has to run after the app has
 * loaded, and a reload would lose both wrapper and counts.
 */
import type { Page } from "@playwright/test";
import { serveSite } from "../host/browser/testing.ts";
import type { Measure } from "../scripts/bench.ts";
import { startDemo } from "../tests/startDemo.ts";

const KEYS = 40;
const SCROLL_MS = 3_000;

/** A web page beside a task: somebody types in it, and scrolls through it. */
const measureWebPages: Measure = async ({ browser }) => {
  const demo = await startDemo();
  const text =
    "<p>Each line has some words, and 季度报告 in between, so that there is something to draw.</p>";
  // The focused field takes the typed letters, and 3,000 paragraphs leave enough to scroll.
  const site = await serveSite({ "/": `<title>Long</title><input autofocus>${text.repeat(3_000)}` });
  const page = await browser.newPage({ viewport: { width: 1440, height: 900 } });
  try {
    await page.goto(demo.norvane.address());
    await page.locator('[data-chat-input-textarea="true"]').waitFor();
    await notePictures(page);
    await page.keyboard.press("Control+T");
    await page.locator("[role=tabpanel] input:focus").waitFor();
    await page.keyboard.type(site.url);
    const began = Date.now();
    await page.keyboard.press("Enter");
    await page.getByRole("tab", { name: "Long" }).waitFor();
    const untilThere = Date.now() - began;
    await page.waitForTimeout(1_000);

    for (let count = 0; count < KEYS; count++) {
      await page.keyboard.press("a");
      // what was typed before is drawn sharp
      await page.waitForTimeout(260);
    }
    // The keys that opened the tab and typed the address left waits, too, so just the last 40 are
    // taken.
    const times = (await noted(page)).waits.slice(-KEYS).sort((one, other) => one - other);

    const before = await noted(page);
    const started = Date.now();
    // as a wheel turns, whether the window keeps up or not
    await page.evaluate(async (milliseconds) => {
      // Events go straight to the canvas that shows the page, and bubble so that listeners further
      // up hear them.
      const field = document.querySelector("[role=tabpanel] canvas")!;
      const { left, top } = field.getBoundingClientRect();
      for (const end = performance.now() + milliseconds; performance.now() < end;) {
        const turn = { deltaY: 40, clientX: left + 50, clientY: top + 50, bubbles: true, cancelable: true };
        field.dispatchEvent(new WheelEvent("wheel", turn));
        // At least 12 ms between turns makes at most about 250 in the 3 seconds.
        await new Promise((resolve) => setTimeout(resolve, 12));
      }
    }, SCROLL_MS);
    // Divided below by the time that really passed: 150 pictures in 3 seconds make 50 a second.
    const pictures = (await noted(page)).pictures - before.pictures;
    return {
      "web page: there after": `${untilThere} ms`,
      "web page: a letter shows after, half of them": `${Math.round(times[KEYS / 2]!)} ms`,
      "web page: a letter shows after, 95 of 100": `${Math.round(times[Math.floor(KEYS * 0.95)]!)} ms`,
      "web page: pictures while scrolling": `${Math.round(pictures / ((Date.now() - started) / 1_000))} a second`,
    };
  } finally {
    await page.close();
    site.close();
    await demo.close();
  }
};
export default measureWebPages;

interface Noted {
  pictures: number;
  /** How long each key in our window takes until the first picture after it. */
  waits: number[];
}

const notePictures = (page: Page) =>
  page.evaluate(() => {
    const noted = window as unknown as Noted;
    Object.assign(noted, { pictures: 0, waits: [] } satisfies Noted);
    // 0 means that no key is waiting. A second key before any picture restarts the clock, so the
    // two leave one wait.
    let pressed = 0;
    addEventListener("keydown", () => (pressed = performance.now()), true);
    const { prototype } = ImageBitmapRenderingContext;
    // Taken before it is replaced, since the wrapper has to call the original or nothing would be
    // drawn.
    const draw = Reflect.get(prototype, "transferFromImageBitmap") as (picture: ImageBitmap | null) => void;
    // A `function`, not an arrow, as `this` has to be the context that draws.
    prototype.transferFromImageBitmap = function (picture) {
      noted.pictures++;
      if (pressed) noted.waits.push(performance.now() - pressed);
      pressed = 0;
      draw.call(this, picture);
    };
  });

/**
 * What comes back is a copy, so `before` keeps its count while the page goes on counting.
 */
const noted = (page: Page) =>
  page.evaluate(() => {
    const { pictures, waits } = window as unknown as Noted;
    return { pictures, waits };
  });
