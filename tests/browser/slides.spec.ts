/*
 * Follows one deck from its creation in the drive through writing, sorting, notes and naming to a
 * reload, and checks that all of it is still there. Afterwards it moves the focus between panel
 * and page by keys, and renames the deck right before its tab is closed. The steps build on each
 * other, so a later check relies on the pages and the name made earlier.
 */
import { expect, open, test } from "./demo.ts";

test.use({ locale: "en-US", viewport: { width: 1440, height: 900 } });

test("A deck is made, written on and put in order, and is there after a reload", async ({ page, demo }) => {
  await open(page, demo);
  await page.getByRole("button", { name: "Drive" }).click();
  await page.getByRole("button", { name: "New", exact: true }).last().click();
  await page.getByRole("menuitem", { name: "Presentation" }).click();

  const canvas = page.locator("[data-canvas-page]");
  const pages = page.locator("[data-page-index]");
  await page.getByRole("button", { name: "Text", exact: true }).click();
  await canvas.getByText("Double-click to edit text").dblclick();
  // at once, in the place of the sample text
  await page.keyboard.type("We open in January");
  await expect(canvas).toHaveText("We open in January");

  await page.getByRole("button", { name: "Add slide" }).click();
  await expect(pages).toHaveCount(2);
  // Drops the new, empty page near the top of the first one, so it goes before it and the written
  // page becomes the second.
  await pages.nth(1).dragTo(pages.nth(0), { targetPosition: { x: 10, y: 40 } });
  await expect(pages.nth(1)).toContainText("We open in January");

  // whoever goes through the pages by the keys can write notes to them
  await pages.nth(0).getByRole("button", { name: "Slide 1" }).focus();
  await page.keyboard.press("ArrowRight");
  await page.keyboard.press("Tab");
  await page.keyboard.press("Enter");
  await page.keyboard.type("Pause here");
  await page.keyboard.press("Escape");

  await page.getByRole("button", { name: "Untitled presentation", exact: true }).last().click();
  await page.keyboard.type("Launch");
  await page.keyboard.press("Enter");
  // The reload would otherwise race with the saving, and the last changes could be missing for
  // that reason alone.
  await expect(page.getByRole("status").getByText("Saved")).toBeVisible();

  await page.reload();
  await page.getByRole("button", { name: "Drive" }).click();
  // The deck isn't opened from the list again; its tab has to come back by itself.
  await expect(page.getByRole("button", { name: "Launch", exact: true }).last()).toBeVisible();
  await expect(pages).toHaveCount(2);
  await expect(pages.nth(1)).toContainText("We open in January");
  await expect(page.getByRole("textbox", { name: "Notes" })).toHaveValue("Pause here");

  // keys lead from the panel to the page and back
  const panel = page.getByRole("tab", { name: "Edit", exact: true });
  await panel.focus();
  // Shift+F6 and F6 are opposites, so the second has to return to the very tab that had the focus.
  await page.keyboard.press("Shift+F6");
  await expect(page.getByRole("application", { name: /^Slide \d/ })).toBeFocused();
  await page.keyboard.press("F6");
  await expect(panel).toBeFocused();

  // a name counts also when its tab closes by a key
  await page.getByRole("button", { name: "Launch", exact: true }).last().click();
  // No Enter follows here: closing the tab has to store the name that is still being typed.
  await page.keyboard.type("Relaunch");
  await page.keyboard.press("ControlOrMeta+w");
  await expect(pages).toHaveCount(0);
  await expect(page.getByRole("row").filter({ hasText: "Relaunch" })).toBeVisible();
});
