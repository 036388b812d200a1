import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "@playwright/test";
import { SLIDE, type SlideProject } from "#protocol/api/slide.ts";
import type { Demo } from "../startDemo.ts";
import { expect, open, test } from "./demo.ts";
import { copiesWritten, inFront, openDrive } from "./norvane.ts";

const FONT = join(
  import.meta.dirname,
  "../../node_modules/pdfjs-dist/standard_fonts/LiberationSans-Regular.ttf",
);

async function addDeck({ norvane, person, workspace }: Demo): Promise<void> {
  const text = (id: string, content: string, y = 100) => ({
    id,
    type: "text",
    x: 100,
    y,
    width: 800,
    height: 120,
    defaultFontSize: 40,
    defaultFontName: "Harbour Sans",
    content: `<p>${content}</p>`,
  });
  const body = {
    organization_id: workspace.organization_id,
    name: "Harbour",
    pages: [
      { id: "p1", elements: [text("e1", "Two boats"), text("e3", "Low tide", 640)] },
      { id: "p2", elements: [text("e2", "A pier")] },
    ],
    embedded_fonts: [
      {
        name: "Harbour Sans",
        style: "regular",
        format: "truetype",
        data_base64: readFileSync(FONT, "base64"),
      },
    ],
  };
  await norvane.backend.request<SlideProject>("POST", String(SLIDE.CREATE), { token: person.token, body });
}

const onPage = (page: Page, words: string) =>
  page.locator("[data-canvas-page]").getByText(words, { exact: true });

async function write(page: Page, before: string, more: string): Promise<void> {
  await inFront(page);
  await onPage(page, before).dblclick();
  await expect(page.locator("[data-canvas-page] [contenteditable=true]")).toBeFocused();
  await page.keyboard.press("End");
  await page.keyboard.type(more);
  await page.keyboard.press("Escape");
}

test("what somebody writes on a slide shows in every window, can be taken back, and outlasts a window without a connection", async ({
  page,
  context,
  demo,
}) => {
  await addDeck(demo);
  await open(page, demo);
  await openDrive(page);
  await page.getByRole("row").filter({ hasText: "Harbour" }).dblclick();
  // the deck brings its font along
  const fonts = () =>
    page.evaluate(() =>
      [...document.fonts].flatMap(({ status, family }) =>
        status === "loaded" ? family.replaceAll('"', "") : [],
      ),
    );
  await expect.poll(fonts).toContain("deck-Harbour Sans");
  const other = await context.newPage();
  await other.goto(page.url());
  await openDrive(other);
  await write(page, "Two boats", " sail");
  await expect(onPage(other, "Two boats sail")).toBeVisible();
  await page.keyboard.press("Control+z");
  await expect(onPage(other, "Two boats")).toBeVisible();
  await write(other, "Two boats", " home");
  await expect(onPage(page, "Two boats home")).toBeVisible();
  await other.close();
  // words that go on beyond the page leave it where it is
  await inFront(page);
  const place = () => onPage(page, "Two boats home").boundingBox();
  const before = await place();
  await onPage(page, "Low tide").dblclick();
  await page.keyboard.press("End");
  for (let line = 0; line < 5; line++) await page.keyboard.press("Enter");
  await page.keyboard.type("mud");
  // its tools go with the tab
  const tools = page.getByRole("toolbar", { name: "文本" });
  await expect(tools).toBeVisible();
  await page.getByRole("tab", { name: "云文档" }).click();
  await expect(tools).toBeHidden();
  await page.getByRole("tab", { name: "Harbour" }).click();
  expect(await place()).toEqual(before);
  // whoever comes back by the tab goes on in the deck
  await page.keyboard.press("Control+z");
  await expect(onPage(page, "mud")).toBeHidden();

  await page.routeWebSocket(/\/slide-collaboration/, (socket) => socket.close());
  await page.reload();
  await openDrive(page);
  await write(page, "Two boats home", " at night");
  await expect(page.getByText("已保存在此电脑，联网后自动同步")).toBeVisible();
  await copiesWritten(page);
  const address = page.url();
  await page.close();

  const later = await context.newPage();
  await later.goto(address);
  await openDrive(later);
  await expect(onPage(later, "Two boats home at night")).toBeVisible();
  await later.getByRole("button", { name: "更多" }).last().click();
  await later.getByRole("menuitem", { name: "版本历史" }).click();
  await expect(later.getByText("共 2 页")).toBeVisible();
});
