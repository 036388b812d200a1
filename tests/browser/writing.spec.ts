import { expect, type Page, test } from "@playwright/test";
import { serveDocument } from "../../bench/pages/serve.ts";

let pages: Awaited<ReturnType<typeof serveDocument>>;

test.describe.configure({ mode: "default" });
test.use({ locale: "en-US", viewport: { width: 1000, height: 1000 } });

test.beforeAll(async () => {
  pages = await serveDocument();
});

test.afterAll(() => pages?.close());

const text = (page: Page) => page.getByRole("textbox", { name: "Document text" });
const blocks = (page: Page) => text(page).locator(":scope > *");

async function open(page: Page) {
  await page.goto(`${pages.url}bench/pages/document.html`);
  await expect(text(page)).toBeVisible();
}

const markdown = (page: Page) => page.evaluate(() => window.openedDocument.draft().markdown);

test("with an input method, one key opens the menu of blocks, and the word that is being written finds one", async ({
  page,
}) => {
  await open(page);
  await text(page).getByText("Until then.").click();
  await page.keyboard.press("End");
  await page.keyboard.press("Enter");
  const devtools = await page.context().newCDPSession(page);
  await devtools.send("Input.insertText", { text: "、" });
  await expect(page.getByRole("option")).toHaveCount(12);
  for (const syllables of ["d", "dai", "dai'ban"])
    await devtools.send("Input.imeSetComposition", {
      text: syllables,
      selectionStart: syllables.length,
      selectionEnd: syllables.length,
    });
  await page.getByRole("option", { name: "To-do list" }).click();
  for (const letters of ["m", "mai", "mai niu nai"])
    await devtools.send("Input.imeSetComposition", {
      text: letters,
      selectionStart: letters.length,
      selectionEnd: letters.length,
    });
  await devtools.send("Input.insertText", { text: "买牛奶" });
  await expect.poll(() => markdown(page)).toMatch(/Until then\.\n\n- \[ \] 买牛奶\s*$/);
});

test("selected words get marks, colours and links, and give the keyboard back", async ({ page }) => {
  await open(page);
  await text(page).getByText("Until then.").click({ clickCount: 3 });
  await page.getByRole("button", { name: "Italic" }).click();
  await page.getByRole("button", { name: "Text color" }).click();
  await page.getByRole("menuitemradio", { name: "Blue" }).first().click();
  await page.keyboard.press("ControlOrMeta+Shift+K");
  await page.getByRole("textbox", { name: "Paste or type a link" }).fill("example.org");
  await page.keyboard.press("Enter");
  await expect(text(page).locator("a em", { hasText: "Until then." })).toHaveCount(1);
  await expect(text(page).locator("[data-tint=blue]")).toHaveText("Until then.");
  await page.keyboard.press("ArrowRight");
  await page.keyboard.type("!");
  await expect(blocks(page).last()).toHaveText("Until then.!");
});

test("blocks and items are carried by their handle", async ({ page }) => {
  await open(page);
  const carry = async (words: string, to: string) => {
    await text(page).getByText(words, { exact: true }).hover();
    const grip = page.getByRole("button", { name: "Drag to move" });
    const target = text(page).getByText(to, { exact: true });
    await grip.dragTo(target, { targetPosition: { x: 4, y: 2 } });
  };
  await carry("Sow", "Dig");
  await expect.poll(() => markdown(page)).toContain("1. Sow\n2. Dig\n3. Rake");
  await carry("Until then.", "Spring in the garden");
  await expect(blocks(page).first()).toHaveText("Until then.");
});

test("a table grows and shrinks by mouse, and the keyboard leaves it", async ({ page }) => {
  await open(page);
  const cells = () => text(page).locator("tr").allInnerTexts();
  await text(page).getByText("Beans", { exact: true }).hover();
  await page.getByRole("button", { name: "Insert row" }).last().click();
  await page.keyboard.type("Peas");
  await page.keyboard.press("Tab");
  await page.keyboard.type("3");
  await expect.poll(async () => (await cells()).at(-1)).toMatch(/Peas\s+3/);
  await text(page).getByText("Weeks", { exact: true }).hover();
  await page.getByRole("button", { name: "Select column" }).click();
  await page.getByRole("button", { name: "Delete this column" }).click();
  await expect(text(page).getByText("Weeks", { exact: true })).toHaveCount(0);
  await text(page).getByText("Peas", { exact: true }).click();
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("Home");
  await page.keyboard.type("Below: ");
  await expect(text(page)).toContainText("Below: The area is");
});
