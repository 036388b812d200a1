/*
 * Measures how smoothly a long conversation opens, scrolls and grows in a page that holds nothing
 * else. The page offers `window.conversation`, through which conversations are opened and text is
 * streamed in. The frames at rest are counted first, before any conversation is open, as a base
 * for the later counts. Scrolling works on the last long conversation that the opening step left
 * on the page, so the order of the steps matters.
 */
import type { Page } from "@playwright/test";
import { serveConversation } from "./pages/serve.ts";
import type { Bench } from "../scripts/bench.ts";

const MESSAGES = 5_000;
const PIECES_PER_SECOND = 200;
const STREAM_MS = 10_000;

/** The conversation as people see it, fed by a stand-in for the agent's engine. */
export default async function measureChat({ browser }: Pick<Bench, "browser">) {
  const pages = await serveConversation();
  const page = await browser.newPage({ viewport: { width: 900, height: 900 } });
  try {
    await page.goto(`${pages.url}bench/pages/conversation.html?scene=none`);
    // The page's own script sets this; calling it earlier would fail.
    await page.waitForFunction(() => "conversation" in window);
    return {
      ...(await measureRest(page)),
      ...(await measureOpening(page)),
      ...(await measureScrolling(page)),
      ...(await measureStreaming(page)),
    };
  } finally {
    await page.close();
    await pages.close();
  }
}

/** What the machine does to the frames of a page that has nothing to do. */
async function measureRest(page: Page) {
  const frames = countFrames(page);
  await page.waitForTimeout(3_000);
  return { "chat: frames at rest": await frames() };
}

async function measureOpening(page: Page) {
  const times = await page.evaluate(async (messages) => {
    const taken: number[] = [];
    // Each round opens a conversation under a new name, so none is shown a second time.
    for (let round = 0; round < 5; round++)
      taken.push(await window.conversation.open(`long-${round}`, messages));
    return taken;
  }, MESSAGES);
  // The third of five sorted times, which is their median.
  const [middle] = times.toSorted((a, b) => a - b).slice(2);
  return {
    [`chat: ${MESSAGES.toLocaleString("en")} messages in memory show in`]: `${Math.round(middle!)} ms`,
  };
}

async function measureScrolling(page: Page) {
  const frames = countFrames(page);
  await page.mouse.move(400, 400);
  // as fast as a wheel turns: seven screens a second
  for (let step = 0; step < 300; step++) {
    // 200 steps up and then 100 down, so 20,000 pixels back into the conversation and half of that
    // forward again.
    await page.mouse.wheel(0, step < 200 ? -100 : 100);
    await page.waitForTimeout(16);
  }
  return { "chat: frames while scrolling through them": await frames() };
}

async function measureStreaming(page: Page) {
  await page.evaluate(() => window.conversation.open("stream"));
  // Starts after the conversation has opened, so those frames don't count.
  const frames = countFrames(page);
  await page.evaluate(
    async ({ perSecond, duration }) => {
      const paragraph =
        "The totals are rounded **once**, at the end, by `roundToCents`, as [the notes](https://example.com) say.\n\n- one thing\n- another *thing*\n\n```ts\nconst total = roundToCents(net + tax);\n```\n\n";
      // Six characters for each piece: 10 seconds at 200 pieces make 12,000. `repeat` drops the
      // fraction, so the text ends with a whole paragraph and is somewhat shorter.
      const length = (duration / 1_000) * perSecond * 6;
      await window.conversation.stream("stream", paragraph.repeat(length / paragraph.length), perSecond);
    },
    { perSecond: PIECES_PER_SECOND, duration: STREAM_MS },
  );
  return { [`chat: frames while ${PIECES_PER_SECOND} pieces a second come in`]: await frames() };
}

/** Counts frames until the second call. */
export function countFrames(page: Page): () => Promise<string> {
  // Not awaited here: the promise stays open in the page while the caller scrolls or streams, and
  // the event sent by the second call settles it.
  const counting = page.evaluate(
    () =>
      new Promise<number[]>((resolve) => {
        const frames: number[] = [];
        let last = performance.now();
        let next = requestAnimationFrame(function count(now) {
          frames.push(now - last);
          last = now;
          next = requestAnimationFrame(count);
        });
        const end = () => {
          // what is measured afterwards has a page at rest
          cancelAnimationFrame(next);
          resolve(frames);
        };
        window.addEventListener("frames-counted", end, { once: true });
      }),
  );
  // whatever fails meanwhile closes the page, and says why by itself
  counting.catch(() => undefined);
  return async () => {
    await page.evaluate(() => window.dispatchEvent(new Event("frames-counted")));
    // The first entry runs from the start of the counting to the next frame, which is no whole
    // frame, so it is left out.
    const frames = (await counting).slice(1);
    const total = frames.reduce((sum, frame) => sum + frame, 0);
    // At 60 frames a second one takes about 16.7 ms, so more than 25 ms is over one and a half
    // frames.
    const late = frames.filter((frame) => frame > 25).length;
    // The rate comes from the time the frames really took: 570 frames in 10,000 ms give 57 a
    // second.
    return `${Math.round((frames.length * 1_000) / total)} a second, ${late} of ${frames.length} late, the longest ${Math.round(Math.max(...frames))} ms`;
  };
}
