/*
 * Lets two windows work on the same deck at once and checks who may change what, and then copies a
 * picture from one deck to another. The two windows share one browser context, so they act as two
 * sessions with the same sign-in. In the first test the state builds up from shapes to a table,
 * pages, notes and the title, so the order of its parts matters. Before keys or clicks go to the
 * other window it is mostly brought to the front with inFront.
 */
import type { Page } from "@playwright/test";
import { expect, open, test } from "./demo.ts";
import { inFront } from "./norvane.ts";

// The copying and pasting of the second test goes through the clipboard, which the browser guards
// with these permissions.
test.use({ permissions: ["clipboard-read", "clipboard-write"] });

const frame = (page: Page, at: number) => page.locator("[data-canvas-page] [data-element-id]").nth(at);
/**
 * Reads the position from the element's own style and not from its place in the window, so values
 * from both windows can be compared.
 */
const placeOf = (page: Page, at: number) =>
  frame(page, at).evaluate((element) => {
    const { left, top } = (element as HTMLElement).style;
    return [parseFloat(left), parseFloat(top)];
  });

/** Creates a deck from the library. */
async function createDeck(page: Page) {
  await page.getByRole("button", { name: "新建" }).last().click();
  await page.getByRole("menuitem", { name: /演示/ }).click();
  // An earlier deck can still be open in another tab, so only a visible canvas counts as the new
  // one.
  await expect(page.locator("[data-canvas-page]:visible")).toBeVisible();
}

/** A point in the window, a little inside of the element's corner. */
async function corner(page: Page, at: number): Promise<[number, number]> {
  const { x, y } = (await frame(page, at).boundingBox())!;
  return [x + 8, y + 8];
}

test("two people move things on one page at the same time, and only one writes in a box", async ({
  page,
  context,
  demo,
}) => {
  await open(page, demo);
  await page.getByRole("button", { name: "云文档", exact: true }).click();
  await createDeck(page);
  await page.getByRole("button", { name: "矩形", exact: true }).first().click();
  await expect(frame(page, 0)).toBeVisible();
  // Duplicates the rectangle, which gives each window a shape of its own to move: the first one
  // for the other window, the copy for this one.
  await page.keyboard.press("Control+d");
  await expect(frame(page, 1)).toBeVisible();
  const [x, y] = await corner(page, 1);
  await page.mouse.move(x, y);
  await page.mouse.down();
  await page.mouse.move(x - 120, y, { steps: 4 });
  await page.mouse.up();

  const other = await context.newPage();
  await other.goto(page.url());
  await other.getByRole("button", { name: "云文档", exact: true }).click();
  await expect(other.getByTestId("slide-peer")).toHaveText("Ada");
  await inFront(other);
  await other.mouse.click(...(await corner(other, 0)));
  await expect(page.getByTestId("slide-peer")).toBeVisible();

  const [firstBefore, secondBefore] = [await placeOf(page, 0), await placeOf(page, 1)];
  await inFront(page);
  const [fromX, fromY] = await corner(page, 1);
  await page.mouse.move(fromX, fromY);
  await page.mouse.down();
  // The button stays down while the other window moves its shape, so that change has to arrive in
  // the middle of a drag without disturbing it.
  await page.mouse.move(fromX, fromY + 40, { steps: 3 });
  await other.keyboard.press("Shift+ArrowUp");
  // Shift with an arrow key moves by 10, and up means a smaller top; left stays the same.
  const raised = [firstBefore[0], firstBefore[1]! - 10];
  await expect.poll(() => placeOf(page, 0)).toEqual(raised);
  await page.mouse.up();
  await expect.poll(() => placeOf(other, 1)).not.toEqual(secondBefore);
  // each takes back only what they did themselves
  await page.keyboard.press("Control+z");
  await expect.poll(() => placeOf(other, 1)).toEqual(secondBefore);
  expect(await placeOf(page, 0)).toEqual(raised);

  await inFront(other);
  await other.mouse.dblclick(...(await corner(other, 0)));
  const written = (window: Page) => window.locator("[data-canvas-page] [contenteditable=true]");
  await expect(written(other)).toBeFocused();
  await other.keyboard.type("Ours");
  // The words show up here while the other window is still writing them, before anything was
  // confirmed.
  await expect(frame(page, 0)).toHaveText("Ours");
  await inFront(page);
  // The box is taken, so a double click here must not open a second editor in it.
  await page.mouse.dblclick(...(await corner(page, 0)));
  await expect(written(page)).toHaveCount(0);
  await inFront(other);
  await other.keyboard.press("Escape");
  await expect(written(other)).toHaveCount(0);
  await inFront(page);
  // The sign beside the peer has to be gone first. Trying again before this window knows that the
  // box is free would be refused like the first time.
  await expect(page.getByTestId("slide-peer").locator("svg")).toHaveCount(0);
  await page.mouse.dblclick(...(await corner(page, 0)));
  await expect(written(page)).toBeFocused();

  // in a table, each has a cell of their own
  await page.keyboard.press("Escape");
  await page.getByRole("tab", { name: "插入", exact: true }).click();
  await page.getByRole("button", { name: "表格", exact: true }).click();
  await page.getByRole("button", { name: "2 × 3 表格" }).click();
  const cell = (window: Page, column: number) =>
    window.locator(`[data-canvas-page] td[data-row="1"][data-column="${column}"]`);
  await cell(page, 0).dblclick();
  await expect(written(page)).toBeFocused();
  await inFront(other);
  // The same rule holds for a single cell: cell 0 is being written in by the first window. Tab
  // still leads on from it to cell 1, which is free and opens for writing.
  await cell(other, 0).dblclick();
  await expect(written(other)).toHaveCount(0);
  await other.keyboard.press("Tab");
  await expect(written(other)).toBeFocused();
  await other.keyboard.type("theirs");
  await inFront(page);
  await page.keyboard.type("mine");
  // Both windows have to end up with both words, so neither cell may have overwritten the other's.
  for (const window of [page, other]) {
    await expect(cell(window, 0)).toHaveText("mine");
    await expect(cell(window, 1)).toHaveText("theirs");
  }

  // what somebody began stays with its page and its name, whatever others do meanwhile
  const tile = (window: Page, number: number) =>
    window.getByRole("button", { name: `第 ${number} 页`, exact: true });
  await page.getByRole("button", { name: "添加幻灯片" }).click();
  // Opens the menu for page 2 and leaves it open. The other window then duplicates a page, which
  // makes three, and the delete command is chosen only after that change has arrived here, leaving
  // two.
  await tile(page, 2).click({ button: "right" });
  await inFront(other);
  await tile(other, 1).click();
  await other.keyboard.press("Control+d");
  await expect(tile(page, 3)).toBeAttached();
  await inFront(page);
  await page.getByRole("menuitem", { name: "删除此页" }).click();
  await expect(tile(other, 3)).toHaveCount(0);

  const notes = (window: Page) => window.getByRole("textbox", { name: "备注", exact: true });
  // Both windows go to the same page and the same panel, since the lock on the notes can only be
  // seen where both show the same notes.
  for (const window of [other, page]) {
    await inFront(window);
    await tile(window, 1).click();
    await window.getByRole("tab", { name: "编辑", exact: true }).click();
  }
  // Writing in the notes holds them for this window, and the other can't edit them. Leaving the
  // field gives them free, with the words already there.
  await notes(page).pressSequentially("Slowly");
  await expect(notes(other)).not.toBeEditable();
  await notes(page).blur();
  await expect(notes(other)).toBeEditable();
  await expect(notes(other)).toHaveValue("Slowly");

  const title = (window: Page) => window.getByRole("textbox", { name: "演示文稿名称" });
  // Both windows have the title open for editing at the same time. The other one stores a new
  // name, and Enter here, on a field where nothing was typed, must not put the old name back.
  await page.getByRole("main").getByRole("button", { name: "未命名演示文稿" }).click();
  await inFront(other);
  await other.getByRole("main").getByRole("button", { name: "未命名演示文稿" }).click();
  await title(other).fill("Theirs");
  await title(other).press("Enter");
  await expect(page.getByRole("tab", { name: "Theirs" })).toBeVisible();
  await inFront(page);
  await title(page).press("Enter");
  await expect(page.getByRole("main").getByRole("button", { name: "Theirs" })).toBeVisible();
});

test("pictures that are dropped on a slide and copied into another deck are files of that one", async ({
  page,
  demo,
}) => {
  await open(page, demo);
  await page.getByRole("button", { name: "云文档", exact: true }).click();
  await createDeck(page);
  // The file is made inside the browser, as a drop event needs a DataTransfer from the page
  // itself. The picture is 300 wide, which is how its copy is recognised at the end.
  await page.locator("[data-canvas-page]").evaluate(async (target) => {
    const canvas = new OffscreenCanvas(300, 200);
    canvas.getContext("2d")!.fillRect(0, 0, 300, 200);
    const dataTransfer = new DataTransfer();
    dataTransfer.items.add(new File([await canvas.convertToBlob()], "photo.png", { type: "image/png" }));
    // The events come in the order of a real drag. They bubble so that a handler further up can
    // take them, and can be cancelled, as accepting a drop requires.
    for (const type of ["dragenter", "dragover", "drop"])
      target.dispatchEvent(new DragEvent(type, { dataTransfer, bubbles: true, cancelable: true }));
  });
  await expect(frame(page, 0).locator("img")).toBeVisible();
  await expect(page.getByText("已保存", { exact: true })).toBeVisible();
  // Nothing is clicked before this, so the dropped picture has to be chosen already for the copy
  // to contain it.
  await page.keyboard.press("Control+c");

  await page.getByRole("tab", { name: "云文档", exact: true }).click();
  await createDeck(page);
  const canvas = page.locator("[data-canvas-page]:visible");
  // A click on an empty place near the corner gives the new deck the focus, so that the paste goes
  // to it.
  await canvas.click({ position: { x: 9, y: 9 } });
  await page.keyboard.press("Control+v");
  const copy = canvas.locator("[data-element-id] img");
  // it is loaded from the storage, which knows it as one of this deck's
  await expect(copy).toHaveAttribute("src", /\/stored\//);
  // An address alone would not prove much; a natural width of 300 shows that the stored file can
  // be loaded and is the same picture.
  await expect.poll(() => copy.evaluate((image) => (image as HTMLImageElement).naturalWidth)).toBe(300);
});
