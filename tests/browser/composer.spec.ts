import { composer, expect, open, test } from "./demo.ts";

test.use({ locale: "en-US" });

test("half-written words come back with the caret behind them, and undo takes back a run of typing", async ({
  demo,
  page,
}) => {
  await open(page, demo);
  await page.keyboard.type("half a thought");
  await page.reload();
  await expect(composer(page)).toBeFocused();
  await page.keyboard.type(" is whole now");
  await expect(composer(page)).toHaveValue("half a thought is whole now");
  await page.keyboard.press("Control+z");
  await expect(composer(page)).toHaveValue("half a thought");
  await page.keyboard.press("Control+Shift+z");
  await expect(composer(page)).toHaveValue("half a thought is whole now");
});

test("a file whose upload broke off goes on with the connection, without a press", async ({ demo, page }) => {
  demo.models.play(() => [{ text: "Nice." }]);
  await open(page, demo);
  const buffer = await page.screenshot({ clip: { x: 0, y: 0, width: 64, height: 48 } });
  demo.norvane.link.takeDown();
  await page.locator("input[type=file]").setInputFiles({ name: "corner.png", mimeType: "image/png", buffer });
  const chip = page.getByRole("button", { name: "corner.png Retry" });
  await expect(chip).toBeVisible();
  await chip.click();
  await expect(chip).toBeVisible();
  demo.norvane.link.restore();
  await expect(chip).toBeHidden();
  await composer(page).fill("Look at this");
  await expect(async () => {
    await composer(page).press("Enter");
    await expect(page.getByText("Nice.")).toBeVisible({ timeout: 500 });
  }).toPass();
  await expect(page.getByRole("button", { name: "View image: corner.png" })).toBeVisible();
});
