import { expect, type Page, test } from "@playwright/test";
import { serveComments } from "../../bench/pages/serve.ts";

let pages: Awaited<ReturnType<typeof serveComments>>;

test.describe.configure({ mode: "default" });
test.use({ locale: "en-US", viewport: { width: 900, height: 800 } });

test.beforeAll(async () => {
  pages = await serveComments();
});

test.afterAll(() => pages?.close());

const field = (page: Page) => page.getByRole("textbox");
const newest = (page: Page) => page.locator("[data-comment-id]").last();

test.beforeEach(async ({ page }) => {
  await page.goto(`${pages.url}bench/pages/comments.html`);
  await field(page).click();
});

test("a person is mentioned from the list, goes as one piece, and comes back by undo", async ({ page }) => {
  await page.keyboard.type("Ask @an");
  await expect(page.getByRole("option")).toHaveCount(3);
  await page.keyboard.press("Enter");
  await expect(field(page)).toHaveText("Ask @Anna Keller ");
  await page.keyboard.press("Backspace");
  await expect(field(page)).toHaveText("Ask ");
  await page.keyboard.press("ControlOrMeta+z");
  await page.keyboard.type("or @Mira Sandoval");
  await page.keyboard.press("Shift+Enter");
  await page.keyboard.type("Today");
  await page.keyboard.press("Enter");
  await expect(newest(page)).toContainText("Ask @Anna Keller or @Mira Sandoval\nToday", {
    useInnerText: true,
  });
  await expect(newest(page).locator("[data-mention-user-id]")).toHaveCount(2);
  await expect(field(page)).toBeEmpty();

  await newest(page).getByRole("button", { name: "Show who Mira Sandoval is" }).click();
  await expect(page.getByRole("dialog", { name: "About Mira Sandoval" })).toContainText("@mira");
});

test("with an input method Enter picks a word and sends nothing", async ({ page }) => {
  const devtools = await page.context().newCDPSession(page);
  await devtools.send("Input.imeSetComposition", { text: "hao de", selectionStart: 6, selectionEnd: 6 });
  await page.keyboard.press("Enter");
  await devtools.send("Input.insertText", { text: "好的" });
  await expect(field(page)).toHaveText("好的");
  await page.keyboard.press("Enter");
  await expect(newest(page)).toContainText("好的");
});

test("a half-written answer waits over a reload, and stays when it can't be sent", async ({ page }) => {
  await page.getByRole("button", { name: "Reply to Mira Sandoval’s comment" }).last().click();
  await page.keyboard.type("offline");
  await page.reload();
  await expect(page.getByText("Replying to Mira Sandoval")).toBeVisible();
  await field(page).press("Enter");
  await expect(page.getByRole("alert")).toHaveText("Couldn’t post the comment");
  await field(page).press("End");
  await page.keyboard.type(", then again");
  await page.keyboard.press("Enter");
  await expect(page.getByText("offline, then again")).toBeVisible();
  await page.reload();
  await expect(field(page)).toBeEmpty();
});
