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
