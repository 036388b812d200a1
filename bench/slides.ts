import type { Page } from "@playwright/test";
import type { Bench } from "../scripts/bench.ts";
import { countFrames } from "./chat.ts";
import { serveSlides } from "./pages/serve.ts";

const STEPS = 120;
const OTHERS_MS = 50;

/** A deck of 300 pages, and on the one that shows 500 elements, while somebody else moves one 20 times a second. */
export default async function measureSlides({ browser }: Pick<Bench, "browser">) {
  const pages = await serveSlides();
  const page = await browser.newPage({ viewport: { width: 1920, height: 1080 } });
  try {
    await page.goto(`${pages.url}bench/pages/slides.html?pages=300`);
    await page.locator("[data-canvas-page] [data-element-id]").first().waitFor();
    await fillPage(page);
    const figures: Record<string, string> = {};
    const measure = async (name: string, gesture: () => Promise<void>) => {
      const frames = countFrames(page);
      await gesture();
      figures[`slides: frames while ${name}`] = await frames();
    };
    await measure("moving one of 500 elements", () => drag(page, [38, 38], [200, 150]));
    await page.evaluate(() => {
      const { currentPage, selectElements } = window.openedDeck.store.getState();
      selectElements(
        currentPage()!
          .elements.slice(-200)
          .map(({ id }) => id),
      );
    });
    await measure("moving 200 of them", () => drag(page, [1218, 638], [-200, -150]));
    await page.keyboard.press("Escape");
    await measure("resizing one of them", () => resize(page));
    await measure("writing among them", () => write(page));
    await measure("choosing by a rectangle", () => drag(page, [-10, -10], [600, 400]));
    await measure("scrolling through 300 pages", () => scrollPages(page));
    await animatePages(page);
    await page.getByRole("button", { name: "Present" }).first().click();
    await page.locator(".kivslide-show-page").first().waitFor();
    await measure("presenting, with ten things that come in", () => present(page));
    return figures;
  } finally {
    await page.close();
    await pages.close();
  }
}

/** Small copies of what lies on the page, in rows. */
const fillPage = (page: Page) =>
  page.evaluate((pause) => {
    const { store } = window.openedDeck;
    const { currentPage, addElements, clearSelection } = store.getState();
    const shapes = currentPage()!.elements.filter(({ type }) => type === "shape");
    addElements(
      Array.from({ length: 484 }, (_, at) => ({
        ...shapes[at % shapes.length]!,
        id: `small${at}`,
        x: 20 + (at % 31) * 40,
        y: 20 + Math.floor(at / 31) * 42,
        width: 36,
        height: 36,
      })),
    );
    clearSelection();
    setInterval(() => {
      const { presentation, applyRemote } = store.getState();
      const [first, ...others] = presentation!.pages;
      const [moved, ...elements] = first!.elements;
      applyRemote([{ ...first!, elements: [{ ...moved!, x: Math.random() * 300 }, ...elements] }, ...others]);
    }, pause);
  }, OTHERS_MS);

async function resize(page: Page): Promise<void> {
  await page.evaluate(() => {
    const { currentPage, selectElement } = window.openedDeck.store.getState();
    selectElement(currentPage()!.elements.at(-1)!.id);
  });
  const { x, y, width, height } = (await page.locator('[data-handle="1,1"]').boundingBox())!;
  await pull(page, [x + width / 2, y + height / 2], [-300, -200]);
}

const WORDS = "We open in January, and everybody is welcome to come and see it. ";

async function write(page: Page): Promise<void> {
  await page.evaluate(() => {
    const { currentPage, setEditing } = window.openedDeck.store.getState();
    setEditing(currentPage()!.elements.find(({ type }) => type === "text")!.id);
  });
  await page.locator("[data-canvas-page] [contenteditable=true]").waitFor();
  // as fast as people write who do so all day
  await page.keyboard.type(WORDS, { delay: 60 });
  await page.keyboard.press("Escape");
}

/** The row below the slide, from its first page to its last one. */
const scrollPages = (page: Page) =>
  page.evaluate(async (steps) => {
    const list = document.querySelector("[data-page-index]")!.closest(".overflow-x-auto")!;
    for (let step = 0; step <= steps; step++) {
      list.scrollLeft = ((list.scrollWidth - list.clientWidth) * step) / steps;
      await new Promise(requestAnimationFrame);
    }
  }, 3 * STEPS);

/** Pages slide in, and on each of them ten things at once. */
const animatePages = (page: Page) =>
  page.evaluate(() => {
    const { presentation, applyRemote } = window.openedDeck.store.getState();
    applyRemote(
      presentation!.pages.map((each) => ({
        ...each,
        turningMode: "slideX" as const,
        animations: each.elements.slice(2, 12).map(({ id }, at) => ({
          id: `come${at}`,
          elId: id,
          type: "in" as const,
          effect: "fadeInUp",
          duration: 600,
          trigger: at === 0 ? ("auto" as const) : ("meantime" as const),
        })),
      })),
    );
  });

const PRESENTED = 8;

async function present(page: Page): Promise<void> {
  for (let shown = 0; shown < PRESENTED; shown++) {
    await page.keyboard.press("PageDown");
    await page.waitForTimeout(900);
  }
}

/** Drags from a place on the page, in its pixels. */
async function drag(page: Page, [x, y]: [number, number], [dx, dy]: [number, number]): Promise<void> {
  const box = (await page.locator("[data-canvas-page]").boundingBox())!;
  const zoom = await page.evaluate(() => window.openedDeck.store.getState().zoom);
  await pull(page, [box.x + x * zoom, box.y + y * zoom], [dx, dy]);
}

/** Drags in pixels of the window. */
async function pull(page: Page, from: [number, number], [dx, dy]: [number, number]): Promise<void> {
  await page.mouse.move(...from);
  await page.mouse.down();
  for (let step = 1; step <= STEPS; step++) {
    await page.mouse.move(from[0] + (dx * step) / STEPS, from[1] + (dy * step) / STEPS);
    await page.evaluate(() => new Promise(requestAnimationFrame));
  }
  await page.mouse.up();
}
