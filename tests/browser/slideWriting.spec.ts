/*
 * Tries out writing on a slide and cropping a picture in a deck served by the bench pages, without
 * the demo's backend. Every test begins on page 2 of three, freshly loaded, so changes don't carry
 * over from one to the next. The tests act with mouse and keys as a user would, and look at the
 * outcome both on the page and in the store that window.openedDeck exposes. Some also put their
 * own element into that store first.
 */
import { expect, type Page, test } from "@playwright/test";
import type { SlideElement } from "#protocol/slides/model.ts";
import { serveSlides } from "../../bench/pages/serve.ts";

let pages: Awaited<ReturnType<typeof serveSlides>>;

test.use({ locale: "en-US", viewport: { width: 1440, height: 900 } });
test.beforeAll(async () => {
  pages = await serveSlides();
});
// The closing hook runs even if the server failed to start, and then there is nothing to close.
test.afterAll(() => pages?.close());

// the second page has a table
test.beforeEach(async ({ page }) => {
  await page.goto(`${pages.url}bench/pages/slides.html?pages=3&page=2`);
  await expect(cell(page, 1, 1)).toBeVisible();
});

const onPage = (page: Page, selector: string) => page.locator(`[data-canvas-page] ${selector}`);
const cell = (page: Page, row: number, column: number) =>
  onPage(page, `td[data-row="${row}"][data-column="${column}"]`);
const tool = (page: Page, name: string) => page.getByRole("toolbar").getByRole("button", { name });
/** The panel beside the page has one, too, for the shape as a whole. */
const linkOf = (page: Page) => page.getByRole("dialog").getByRole("textbox", { name: "Link" });
const writing = (page: Page) => onPage(page, "[contenteditable=true]");

/**
 * The type is handed over as an argument because the function runs in the browser and can't see
 * variables of the test. It gives the first element of that type on the current page, and
 * undefined in spite of its type if there is none.
 */
const elementOf = <Type extends SlideElement["type"]>(page: Page, type: Type) =>
  page.evaluate((type) => {
    const elements = window.openedDeck.store.getState().currentPage()!.elements;
    return elements.find((element) => element.type === type) as Extract<SlideElement, { type: Type }>;
  }, type);
/**
 * One string for each row, with a space between cells. Empty cells still show by their spaces: a
 * row of four with words only in the first reads "new" and three spaces.
 */
const wordsIn = async (page: Page) =>
  (await elementOf(page, "table")).data.map((row) => row.map(({ text }) => text).join(" "));

test("words in a shape get their look and a link from the tools above them", async ({ page }) => {
  await onPage(page, "[data-element-id=e2]").dblclick();
  await expect(writing(page)).toBeFocused();
  await page.keyboard.press("Control+a");
  await page.keyboard.type("Next");
  // Typing replaced the old words and left just a caret, so the new word is selected again for the
  // tools to have something to work on.
  await page.keyboard.press("Control+a");
  await tool(page, "Bold").click();
  await tool(page, "Font Size").click();
  await page.getByRole("menuitemradio", { name: "24", exact: true }).click();
  await tool(page, "Link").click();
  // The address is entered without a hash; the stored link is expected to have one.
  await linkOf(page).fill("page-3");
  await page.keyboard.press("Enter");
  await expect(linkOf(page)).toBeHidden();
  await page.keyboard.press("Escape");
  await expect(writing(page)).toBeHidden();
  // The store is read once and not polled, which is why the editor has to be seen closed before.
  const { text } = await elementOf(page, "shape");
  expect(text!.content).toContain('href="#page-3"');
  expect(text!.content).toMatch(/<strong>.*Next/);
  expect(text!.content).toContain("font-size: 24pt");
});

test("whoever types on a chosen text writes there, in place of what a new box says", async ({ page }) => {
  // also while the editor is still on its way
  await page.route(/\/editors-/, (route) => void setTimeout(() => void route.continue(), 2_000));
  await page.reload();
  await expect(cell(page, 1, 1)).toBeVisible();
  await page.evaluate(() => {
    const frame = { x: 400, y: 560, width: 480, height: 48, rotate: 0, opacity: 1, locked: false };
    const look = { defaultFontName: "Inter", defaultColor: "#000000", verticalAlign: "top" } as const;
    const words = { type: "text", content: "<p>双击编辑文字</p>", ...look } as const;
    window.openedDeck.store.getState().addElement({ id: "new", ...words, ...frame });
  });
  await expect(onPage(page, "[data-element-id=new]")).toHaveText("双击编辑文字");
  // nowhere but where its author writes
  await expect(page.locator(".kivslide-slide", { hasText: "双击编辑文字" })).toHaveCount(1);
  // A single click only chooses the box. The first letters typed then replace the sample words,
  // and none of them may get lost while the editor loads.
  await onPage(page, "[data-element-id=new]").click();
  await page.keyboard.type("Pier 4");
  await page.keyboard.press("Escape");
  // Escape leaves the box chosen, so typing goes on in it. This time the words are the author's
  // own and stay: "Pier 4" becomes "Pier 4b".
  await page.keyboard.type("b");
  await page.keyboard.press("Escape");
  await expect(onPage(page, "[data-element-id=new]")).toHaveText("Pier 4b");
});

test("words too long for the columns of their shape make these longer, and stay between its sides", async ({
  page,
}) => {
  const width = await page.evaluate(() => {
    const { currentPage, updateElement } = window.openedDeck.store.getState();
    const shape = currentPage()!.elements.find(({ id }) => id === "e2")!;
    // 22 characters thirty times make 660, more than the two columns hold at the shape's first
    // height.
    const words = "A pier and its boats. ".repeat(30);
    if (shape.type === "shape")
      updateElement("e2", { text: { ...shape.text!, content: `<p>${words}</p>`, columns: 2 } });
    return shape.width;
  });
  const words = onPage(page, "[data-element-id=e2] .kivslide-text-content");
  // The scroll sizes include whatever runs over. Words that didn't fit could flow into a third
  // column at the side, which would show as a width beyond that of the shape.
  const size = await words.evaluate((words) => [words.scrollWidth, words.scrollHeight]);
  expect(size[0]).toBeLessThanOrEqual(width);
  expect(size[1]).toBeGreaterThan(200);
});

test("a table is filled in by the keyboard, gets a row at its end, and cells become one with all their words", async ({
  page,
}) => {
  // Rows and columns count from 0, so this is the third cell of the last row, which reads 3 4 5 6.
  // Its 5 is selected and replaced by "a". Tab then goes to the 6, where "b" is added behind it,
  // and one more Tab at the end of the table creates row 4.
  await cell(page, 3, 2).dblclick();
  await expect(writing(page)).toBeFocused();
  await page.keyboard.press("Control+a");
  await page.keyboard.type("a");
  await page.keyboard.press("Tab");
  await page.keyboard.type("b");
  await page.keyboard.press("Tab");
  await expect(cell(page, 4, 0).locator("[contenteditable=true]")).toBeFocused();
  await page.keyboard.type("new");
  // Ends the writing in the new row, and is also the first corner of the block that is merged
  // below.
  await cell(page, 3, 0).click();
  await expect
    .poll(() => wordsIn(page))
    .toEqual(["Column 1 Column 2 Column 3 Column 4", "1 2 3 4", "2 3 4 5", "3 4 a 6b", "new   "]);

  // The block covers rows 3 and 4 in columns 0 and 1. Its words 3, 4 and new go into the first
  // cell, one to a line, and the empty cell adds no line. The other three cells are left empty,
  // which is why the last row is nothing but spaces.
  await cell(page, 4, 1).click({ modifiers: ["Shift"] });
  await tool(page, "Table").click();
  await page.getByRole("menuitem", { name: "Merge cells" }).click();
  await expect.poll(async () => (await wordsIn(page)).slice(3)).toEqual(["3\n4\nnew  a 6b", "   "]);
  await page.keyboard.press("Control+z");
  await expect.poll(async () => (await wordsIn(page)).at(-1)).toBe("new   ");
});

test("a part of a picture is chosen by its edges, and Escape leaves it as it was", async ({ page }) => {
  await page.evaluate(() => {
    // The picture is as large as its frame, 200 by 100, so it is shown in its own proportions.
    const canvas = document.createElement("canvas");
    Object.assign(canvas, { width: 200, height: 100 });
    const frame = { x: 400, y: 560, width: 200, height: 100, rotate: 0, opacity: 1, locked: false };
    const picture = {
      id: "pic",
      type: "image",
      src: canvas.toDataURL(),
      fixedRatio: true,
      ...frame,
    } as const;
    window.openedDeck.store.getState().addElement(picture);
  });
  // Opens the cropping and drags the left edge 50 units of the slide to the right. The mouse moves
  // in screen pixels, hence the factor of the zoom. Whether the crop is kept is left to the key
  // that the caller presses next.
  const cutLeft = async () => {
    await onPage(page, "[data-element-id=pic]").dblclick();
    const edge = onPage(page, "[data-crop=left]");
    const { x, y, width, height } = (await edge.boundingBox())!;
    const zoom = await page.evaluate(() => window.openedDeck.store.getState().zoom);
    await page.mouse.move(x + width / 2, y + height / 2);
    await page.mouse.down();
    await page.mouse.move(x + width / 2 + 50 * zoom, y + height / 2, { steps: 3 });
    await page.mouse.up();
  };
  await cutLeft();
  await page.keyboard.press("Escape");
  await expect(onPage(page, "[data-crop=left]")).toBeHidden();
  expect(await elementOf(page, "image")).toMatchObject({ x: 400, width: 200 });
  await cutLeft();
  await page.keyboard.press("Enter");
  // Cutting 50 from the left moves the edge from 400 to 450 and leaves 150 of the 200 in width.
  // Values are rounded because a drag in whole pixels rarely hits a whole unit at a given zoom.
  await expect.poll(async () => Math.round((await elementOf(page, "image")).x)).toBe(450);
  expect(Math.round((await elementOf(page, "image")).width)).toBe(150);
  await tool(page, "Remove Crop").click();
  await expect.poll(async () => Math.round((await elementOf(page, "image")).width)).toBe(200);
});
