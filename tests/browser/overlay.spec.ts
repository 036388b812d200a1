import type { Page } from "@playwright/test";
import { expect, test } from "./norvane.ts";

interface Notify {
  toast(options: { title: string; duration?: number; action?: { label: string; onClick(): void } }): void;
  confirm(options: { title: string }): Promise<boolean>;
}
type Window = { __norvaneNotify: Notify; Norvane: { overlay: { onConfirmResult?: unknown } } };

const overlayOf = (page: Page) => page.frameLocator('iframe[src="/overlay.html"]');

test("a toast lies over the page and leaves it usable", async ({ norvane, page }) => {
  await page.goto(norvane.address());
  // at once: the overlay itself may still be loading
  await page.waitForFunction(() => (window as unknown as Window).__norvaneNotify);
  await page.evaluate(() =>
    (window as unknown as Window).__norvaneNotify.toast({
      title: "Saved",
      duration: 0,
      action: { label: "Undo", onClick: () => (document.title = "undone") },
    }),
  );
  const overlay = overlayOf(page);
  await expect(overlay.getByText("Saved")).toBeVisible({ timeout: 20_000 });

  const topmost = () =>
    page.evaluate(() => document.elementFromPoint(innerWidth / 2, innerHeight / 2)?.tagName);
  expect(await topmost()).not.toBe("IFRAME");
  await overlay.getByRole("button", { name: "Undo" }).click();
  await expect(page).toHaveTitle("undone");
  await expect(overlay.getByText("Saved")).toHaveCount(0);
  // the tab key passes by a frame that shows nothing
  await expect(page.locator("iframe")).toHaveJSProperty("inert", true);
});

test("questions are asked one after the other, and the keyboard returns to where it was", async ({
  norvane,
  page,
}) => {
  await page.goto(norvane.address());
  await page.waitForFunction(() => (window as unknown as Window).Norvane.overlay.onConfirmResult);
  const overlay = overlayOf(page);
  await page.evaluate(() => {
    document.body.insertAdjacentHTML("beforeend", '<input id="before" />');
    document.getElementById("before")!.focus();
  });
  const answers = page.evaluate(() => {
    const { confirm } = (window as unknown as Window).__norvaneNotify;
    return Promise.all([confirm({ title: "First?" }), confirm({ title: "Second?" })]);
  });

  await expect(overlay.getByRole("dialog", { name: "First?" })).toBeVisible();
  await page.keyboard.press("Enter");
  await expect(overlay.getByRole("dialog", { name: "Second?" })).toBeVisible();
  await page.keyboard.press("Escape");
  expect(await answers).toEqual([true, false]);
  await expect(page.locator("#before")).toBeFocused();

  // one that comes in the middle of a sentence takes no letter of it, and no blank for an answer
  await page.keyboard.type("this goes");
  const unasked = page.evaluate(() =>
    (window as unknown as Window).__norvaneNotify.confirm({ title: "End it?" }),
  );
  await page.keyboard.type(" on to its end ", { delay: 50 });
  await expect(overlay.getByRole("dialog", { name: "End it?" })).toBeVisible();
  await expect(page.locator("#before")).toHaveValue("this goes on to its end ");
  await page.keyboard.press("Space");
  await overlay.getByRole("button", { name: "确认" }).click();
  expect(await unasked).toBe(true);
});
