import type { Page } from "@playwright/test";
import { SLIDE, type SlideProject } from "#protocol/api/slide.ts";
import { slidePagesToProjectPages } from "#protocol/slides/record.ts";
import type { Bench } from "../scripts/bench.ts";
import { TEST_BROWSER } from "../host/browser/testing.ts";
import { type Demo, startDemo } from "../tests/startDemo.ts";
import { countFrames } from "./chat.ts";
import { largeDeck } from "./pages/largeDeck.ts";

const RUNS = 5;
const MOVES = 20;

/** Two windows of one person, with a real host and backend behind them. */
export default async function measureSlideWindows({ browser }: Pick<Bench, "browser">) {
  const demo = await startDemo({ browser: TEST_BROWSER.path });
  const context = await browser.newContext({ locale: "en-US", viewport: { width: 1440, height: 900 } });
  try {
    // the first one brings the editor's scripts along
    await addDecks(demo, "Warm", 1, 1);
    await addDecks(demo, "Short", 10, RUNS);
    const last = await addDecks(demo, "Long", 300, RUNS);
    const page = await context.newPage();
    await page.goto(demo.norvane.address());
    await openDrive(page);
    await openDeck(page, "Warm 1");
    const short = await measureOpening(page, "Short");
    const long = await measureOpening(page, "Long");

    // what the keys move from now on
    await firstElement(page).click({ position: { x: 5, y: 5 } });
    const exporting = await measureExport(page, demo, last);

    const other = await context.newPage();
    await other.goto(page.url());
    await openDrive(other);
    // the tab that was open shows there, too
    await firstElement(other).waitFor();
    return {
      "slides: a deck of ten pages opens in": short,
      "slides: one of 300 pages opens in": long,
      "slides: frames while its PDF is made and somebody moves things": exporting,
      "slides: a change is in the other window after": await measureMoves(page, other),
    };
  } finally {
    await context.close();
    await demo.close();
  }
}

/** Adds decks, and answers the id of the last one. */
async function addDecks({ person, workspace, norvane }: Demo, name: string, length: number, count: number) {
  const { organization_id } = workspace;
  const pages = slidePagesToProjectPages(largeDeck(length).pages);
  let id = "";
  for (let number = 1; number <= count; number++) {
    const body = { organization_id, name: `${name} ${number}`, pages };
    const { data } = await norvane.backend.request<SlideProject>("POST", SLIDE.CREATE, {
      token: person.token,
      body,
    });
    id = data!.id;
  }
  return id;
}

async function openDrive(page: Page): Promise<void> {
  await page.locator("[data-chat-input-textarea]").waitFor();
  // what a window loads ahead comes behind its first drawing
  await page.waitForTimeout(3_000);
  await page.getByRole("navigation").getByRole("button", { name: "Drive" }).click();
}

/** Opens a deck, and answers how long it took until the first page was drawn. */
async function openDeck(page: Page, name: string): Promise<number> {
  const row = page.getByRole("row").filter({ hasText: name });
  await row.waitFor();
  await row.click();
  const begun = performance.now();
  await page.keyboard.press("Enter");
  await firstElement(page).waitFor();
  return performance.now() - begun;
}

const firstElement = (page: Page) => page.locator("[data-canvas-page]:visible [data-element-id]").first();

async function measureOpening(page: Page, name: string): Promise<string> {
  const times = [];
  for (let run = 1; run <= RUNS; run++) {
    await page.getByRole("tab", { name: "Drive", exact: true }).click();
    times.push(await openDeck(page, `${name} ${run}`));
  }
  return `${Math.round(times.toSorted((a, b) => a - b)[RUNS >> 1]!)} ms`;
}

/** Measures the export of the long deck that was opened last. */
async function measureExport(page: Page, { person, norvane }: Demo, id: string): Promise<string> {
  const frames = countFrames(page);
  let isDone = false;
  const exported = norvane.backend
    .request("POST", SLIDE.EXPORT(id), { token: person.token, body: { format: "pdf" } })
    .finally(() => (isDone = true));
  while (!isDone) await page.keyboard.press("ArrowRight", { delay: 50 });
  await exported;
  return frames();
}

/** How long it takes from a key that moves something until it has moved on the other's page. */
async function measureMoves(page: Page, other: Page): Promise<string> {
  await page.bringToFront();
  const shown = (await firstElement(other).elementHandle())!;
  const times = [];
  for (let move = 0; move < MOVES; move++) {
    const moved = shown.evaluate(
      (element) =>
        new Promise<number>((resolve) => {
          const look = new MutationObserver(() => {
            look.disconnect();
            resolve(performance.timeOrigin + performance.now());
          });
          look.observe(element, { attributes: true, attributeFilter: ["style"] });
        }),
    );
    const pressed = page.evaluate(
      () =>
        new Promise<number>((resolve) =>
          window.addEventListener("keydown", ({ timeStamp }) => resolve(performance.timeOrigin + timeStamp), {
            once: true,
            capture: true,
          }),
        ),
    );
    // both listen
    await Promise.all([page.evaluate(() => 0), other.evaluate(() => 0)]);
    await page.keyboard.press("ArrowRight");
    times.push((await moved) - (await pressed));
    await page.waitForTimeout(100);
  }
  const sorted = times.toSorted((a, b) => a - b);
  return `${Math.round(sorted[MOVES >> 1]!)} ms, the longest ${Math.round(sorted.at(-1)!)} ms`;
}
