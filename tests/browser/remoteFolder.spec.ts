import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { composer, expect, open, startElsewhere, test } from "./demo.ts";

/** A workspace as its person sees it on a device on which it doesn't work. */

test.use({ locale: "en-US" });

test("files and changes of a workspace are there to read on another device, as long as its own one answers", async ({
  demo,
  page,
  browser,
}) => {
  const finished = Promise.withResolvers<void>();
  demo.models.play([
    [{ call: "read_file", input: { path: "price.js" } }],
    [{ text: "Hello!" }],
    [{ text: "Once upon" }, { until: finished.promise }, { text: " a time." }],
  ]);
  await open(page, demo);
  await composer(page).fill("Hello");
  await page.keyboard.press("Enter");
  await expect(page.getByText("Hello!")).toBeVisible();
  writeFileSync(join(demo.folder, "price.js"), "export const price = 1;\n");
  writeFileSync(join(demo.folder, ".env"), "TOKEN=secret\n");

  const elsewhere = await startElsewhere(demo);
  const other = await browser.newPage({ locale: "en-US", viewport: { width: 1440, height: 900 } });
  await other.goto(elsewhere.address());
  await other.getByRole("group", { name: "Conversations" }).getByText("A scripted task").click();
  // what the agent names is there to read as well
  await other.getByRole("button", { name: "Read price.js" }).click();
  await other.getByRole("button", { name: "price.js", exact: true }).click();
  await expect(other.getByText("export const price = 1;")).toBeVisible();
  await other.getByRole("button", { name: "Show sidebar" }).last().click();
  const tree = other.getByRole("tree");
  await tree.getByText("README.md").click();
  await expect(other.getByText("Prices of a small shop.")).toBeVisible();
  await other.getByRole("button", { name: "Show sidebar" }).last().click();
  // by keyboard
  for (const key of ["ArrowUp", "Home", "Enter"]) await tree.press(key);
  await expect(other.getByText("This path can’t be accessed on the execution device")).toBeVisible();

  await other.getByRole("button", { name: "Changes: " }).click();
  await other.getByRole("button", { name: "Modified price.js" }).click();
  await expect(other.getByText("+export const price = 1;")).toBeVisible();
  await other.keyboard.press("Escape");

  await other.getByRole("button", { name: "Show sidebar" }).last().click();
  await composer(page).fill("Tell a story");
  await page.keyboard.press("Enter");
  await expect(other.getByRole("button", { name: "Stop the Agent" })).toBeVisible();
  writeFileSync(join(demo.folder, "story.md"), "Once upon a time\n");
  finished.resolve();
  await expect(tree.getByText("story.md")).toBeVisible();

  demo.norvane.link.takeDown();
  await expect(async () => {
    await other.getByRole("button", { name: "Refresh" }).click();
    await expect(other.getByText("The execution device is offline").first()).toBeVisible({ timeout: 1_000 });
  }).toPass();
  await expect(other.getByRole("button", { name: "Changes: " })).toBeHidden();
  demo.norvane.link.restore();
  const retry = other.getByRole("button", { name: "Retry" });
  await expect(async () => {
    // it goes with the first answer, however late that comes
    if (await retry.isVisible()) await retry.click();
    await expect(tree.getByText("README.md")).toBeVisible({ timeout: 1_000 });
  }).toPass();
  await other.close();
  await elsewhere.close();
});
