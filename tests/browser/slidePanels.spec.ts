import type { Page } from "@playwright/test";
import { SLIDE, type SlideProject } from "#protocol/api/slide.ts";
import { expect, open, test } from "./demo.ts";
import { inFront, openDrive } from "./norvane.ts";

/** A second of silence. */
function sound(): Buffer {
  const length = 8000;
  const bytes = Buffer.alloc(44 + length, 128);
  bytes.write("RIFF", 0);
  bytes.write("WAVEfmt ", 8);
  bytes.write("data", 36);
  for (const [at, value] of [
    [4, 36 + length],
    [16, 16],
    [24, length],
    [28, length],
    [40, length],
  ] as const)
    bytes.writeUInt32LE(value, at);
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
  await page.getByRole("button", { name: "公式", exact: true }).click();
  await page.getByRole("button", { name: "插入公式" }).click();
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
  const animated = other.getByRole("listitem").filter({ hasText: "淡入" });
  await expect(animated).toContainText("音频");

  await inFront(page);
  await page.keyboard.press("Control+z");
  await expect(animated).toHaveCount(0);
  await expect(onPage(other)).toHaveCount(3);
  await page.keyboard.press("Control+z");
  await page.keyboard.press("Control+z");
  await expect(onPage(other)).toHaveCount(1);
});
