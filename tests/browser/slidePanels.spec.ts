/*
 * Checks two things about editing a deck that was created through the backend: what is inserted or
 * animated in one window reaches a second one, and each undo takes back one whole step. The first
 * test compares two windows on the same deck, with a generated sound as the media file. The second
 * reads the deck from the backend after each change, so its checks wait until a change is stored
 * and not merely drawn.
 */
import type { Page } from "@playwright/test";
import sharp from "sharp";
import { SLIDE, type SlideProject } from "#protocol/api/slide.ts";
import { expect, open, test } from "./demo.ts";
import { inFront, openDrive } from "./norvane.ts";

/** A second of silence. */
function sound(): Buffer {
  // At 8000 samples a second and one byte a sample, 8000 bytes last one second. Unsigned 8-bit
  // sound has its middle at 128, so filling with that value gives silence; the first 44 bytes
  // become the header.
  const length = 8000;
  const bytes = Buffer.alloc(44 + length, 128);
  bytes.write("RIFF", 0);
  bytes.write("WAVEfmt ", 8);
  bytes.write("data", 36);
  // The size at 4 leaves out the first eight bytes: 44 + 8000 - 8 = 8036. Rate and bytes per
  // second, at 24 and 28, are equal because a sample takes one byte.
  for (const [at, value] of [
    [4, 36 + length],
    [16, 16],
    [24, length],
    [28, length],
    [40, length],
  ] as const)
    bytes.writeUInt32LE(value, at);
  // Plain PCM, one channel, one byte per sample frame, 8 bits per sample. With the names and the
  // 32-bit numbers these cover the whole header, so none of the filling 128s is left in it.
  for (const [at, value] of [
    [20, 1],
    [22, 1],
    [32, 1],
    [34, 8],
  ] as const)
    bytes.writeUInt16LE(value, at);
  return bytes;
}

const onPage = (page: Page) => page.locator("[data-canvas-page] [data-element-id]");
const chooseTab = (page: Page, name: string) => page.getByRole("tab", { name, exact: true }).click();

test("what is put onto a slide from beside it shows to others, and goes back step by step", async ({
  page,
  context,
  demo,
}) => {
  const { norvane, person, workspace } = demo;
  const body = {
    organization_id: workspace.organization_id,
    name: "Harbour",
    pages: [{ id: "p1", elements: [] }],
  };
  await norvane.backend.request<SlideProject>("POST", String(SLIDE.CREATE), { token: person.token, body });
  await open(page, demo);
  await openDrive(page);
  await page.getByRole("row").filter({ hasText: "Harbour" }).dblclick();
  const other = await context.newPage();
  await other.goto(page.url());
  await openDrive(other);
  await inFront(page);

  await chooseTab(page, "插入");
  await page.getByRole("button", { name: "表格", exact: true }).click();
  await page.getByRole("button", { name: "2 × 3 表格" }).click();
  const formula = page.getByRole("textbox", { name: "公式" });
  await page.getByRole("button", { name: "公式", exact: true }).click();
  await formula.fill("E = mc^2");
  // Going to another panel and back must not lose the formula that was typed but not yet inserted.
  await page.getByRole("button", { name: "图表", exact: true }).click();
  await page.getByRole("button", { name: "公式", exact: true }).click();
  await expect(formula).toHaveValue("E = mc^2");
  await page.getByRole("button", { name: "插入公式" }).click();
  // The table and the formula; the chart panel was only opened and added nothing.
  await expect(onPage(page)).toHaveCount(2);
  const choosing = page.waitForEvent("filechooser");
  await page.getByRole("button", { name: "视频", exact: true }).click();
  await (await choosing).setFiles({ name: "quiet.wav", mimeType: "audio/wav", buffer: sound() });
  await expect(onPage(page)).toHaveCount(3);

  await chooseTab(page, "动画");
  await page.getByRole("button", { name: "添加动画" }).click();
  await page.getByRole("menuitem", { name: "入场" }).press("ArrowRight");
  await page.getByRole("menuitem", { name: "淡入", exact: true }).click();
  await inFront(other);
  await expect(onPage(other)).toHaveCount(3);
  await chooseTab(other, "动画");
  // The animation was added without choosing an element first, so it has to belong to the sound
  // that was just inserted, and the entry in the other window has to say so.
  const animated = other.getByRole("listitem").filter({ hasText: "淡入" });
  await expect(animated).toContainText("音频");

  await inFront(page);
  // The first undo takes only the animation, and all three elements stay. The next two take the
  // sound and the formula, which leaves the table.
  await page.keyboard.press("Control+z");
  await expect(animated).toHaveCount(0);
  await expect(onPage(other)).toHaveCount(3);
  await page.keyboard.press("Control+z");
  await page.keyboard.press("Control+z");
  await expect(onPage(other)).toHaveCount(1);
});

test("one step takes back words with the room that they needed, and brings back the picture that was there", async ({
  page,
  demo,
}) => {
  const { norvane, person, workspace } = demo;
  const words = { id: "w", type: "text", autoFit: "resize", width: 300, height: 48, content: "<p>Pier</p>" };
  const pages = [{ id: "p1", elements: [words] }];
  const body = { organization_id: workspace.organization_id, name: "Harbour", pages };
  const { token } = person;
  const { data } = await norvane.backend.request<SlideProject>("POST", String(SLIDE.CREATE), { token, body });
  // Asks the backend anew at each call, so that polling it sees a change only once it has been
  // saved.
  const stored = async () => {
    const deck = await norvane.backend.request<SlideProject>("GET", SLIDE.DETAIL(data!.id), { token });
    return deck.data!.pages![0]!.elements;
  };
  await open(page, demo);
  await openDrive(page);
  await page.getByRole("row").filter({ hasText: "Harbour" }).dblclick();
  const canvas = page.getByRole("application").locator("[data-canvas-page]");

  await canvas.getByText("Pier").dblclick({ position: { x: 5, y: 5 } });
  await expect(canvas.locator("[contenteditable=true]")).toBeFocused();
  await page.keyboard.press("End");
  // 18 characters eight times are 144, too many for one line in a box 300 wide, so the box has to
  // grow beyond its 48.
  await page.keyboard.type(" and all its boats".repeat(8));
  await page.keyboard.press("Escape");
  await expect.poll(async () => (await stored())[0]!.height).toBeGreaterThan(60);
  // The height followed from the typing, so a single undo has to bring back both it and the words.
  await page.keyboard.press("Control+z");
  await expect.poll(stored).toMatchObject([{ height: 48, content: "<p>Pier</p>" }]);

  const choose = async (button: string, color: string) => {
    const choosing = page.waitForEvent("filechooser");
    await page.getByRole("button", { name: button, exact: true }).click();
    // Both pictures have the same name and size and differ only in colour, so a replacement can't
    // be told by its file name.
    const create = { width: 300, height: 200, channels: 3 as const, background: color };
    const buffer = await sharp({ create }).png().toBuffer();
    await (await choosing).setFiles({ name: "photo.png", mimeType: "image/png", buffer });
  };
  // The words are element 0 and the picture comes after them as element 1. Until it is stored the
  // answer is an empty string, which lets the polls go on.
  const source = async () => ((await stored())[1] as { src?: string } | undefined)?.src ?? "";
  await chooseTab(page, "插入");
  await choose("图片", "#ff0000");
  await expect.poll(source).toMatch(/asset\/[\w-]+$/);
  const first = await source();
  await canvas.locator("img").click();
  await choose("替换图片", "#0000ff");
  // The old address also fits the pattern, so it takes both conditions to know that the second
  // picture has been stored.
  await expect
    .poll(async () => /asset\/[\w-]+$/.test(await source()) && (await source()) !== first)
    .toBe(true);
  await page.keyboard.press("Control+z");
  await expect.poll(source).toBe(first);
});
