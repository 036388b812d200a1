/*
 * Takes a presentation from another program through the whole round in the browser. A sample pptx
 * is laid into the demo's folder, a scripted model answer links to it, and the link leads to the
 * editor. From there the deck is exported to one file, copied and imported again. The title and
 * the two pictures are checked after both ways in.
 */
import { copyFileSync } from "node:fs";
import { join } from "node:path";
import { composer, expect, open, test } from "./demo.ts";

test.use({ locale: "en-US", viewport: { width: 1440, height: 900 } });

const SAMPLE = join(import.meta.dirname, "../../backend/slides/import/samples/school-open-day.pptx");

test("another program's presentation gets edited, and goes with its pictures into one file and back", async ({
  demo,
  page,
}) => {
  copyFileSync(SAMPLE, join(demo.folder, "open-day.pptx"));
  demo.models.play(() => [{ text: "[open-day.pptx](open-day.pptx)" }]);
  await open(page, demo);
  await composer(page).fill("Where?");
  await composer(page).press("Enter");
  await page.getByRole("link", { name: "open-day.pptx" }).click();
  await page.getByRole("button", { name: "Edit as presentation" }).click();

  const canvas = page.locator("[data-canvas-page]").filter({ visible: true });
  // the logo lies beneath each page, the house on the first one
  const arePicturesThere = () =>
    canvas
      .locator("img")
      .evaluateAll((images) => images.map((image) => (image as HTMLImageElement).naturalWidth > 0));
  await expect(canvas.getByText("Open day at Lindenhain School")).toBeVisible();
  // naturalWidth stays 0 until a picture has loaded, and also when it is broken, so this asks for
  // exactly two that were really decoded.
  await expect.poll(arePicturesThere).toEqual([true, true]);

  await page.getByRole("button", { name: "More" }).last().click();
  await page.getByRole("menuitem", { name: "Export", exact: true }).hover();
  // The wait starts before the click, or a quick download could be missed.
  const download = page.waitForEvent("download");
  await page.getByRole("menuitem", { name: "Save as Norvane file" }).click();
  const file = await (await download).path();
  expect((await download).suggestedFilename()).toBe("open-day.kivslide.json");
  const kept = join(demo.folder, "kept.kivslide.json");
  // The browser keeps a download under a name of its own, so the copy gives it back the ending it
  // was offered with.
  copyFileSync(file, kept);

  await page.getByRole("button", { name: "More" }).last().click();
  const chooser = page.waitForEvent("filechooser");
  await page.getByRole("menuitem", { name: "Import", exact: true }).click();
  await (await chooser).setFiles(kept);
  // The exported deck has the same title, so the tabs are counted before the title is looked for.
  await expect(page.getByRole("tab", { name: /open-day/ })).toHaveCount(3);
  await expect(canvas.getByText("Open day at Lindenhain School")).toBeVisible();
  await expect.poll(arePicturesThere).toEqual([true, true]);
});
