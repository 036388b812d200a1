import { serveSite } from "../../host/browser/testing.ts";
import { expect, open, test } from "./demo.ts";

test.use({ locale: "en-US" });

test("a web page is typed in, searched, opens another one, and is there again after a reload", async ({
  demo,
  page,
}) => {
  const site = await serveSite({
    "/": `<title>Orders</title><style>* { font: 20px sans-serif; margin: 0 }</style>
      <input autofocus style="display:block;width:300px;height:60px" oninput="document.title = value">
      <a href="/terms" target="_blank" style="display:block;width:300px;height:60px">Terms</a>`,
    "/terms": "<title>Terms</title>",
  });
  await open(page, demo);
  const tab = (name: string) => page.getByRole("tab", { name });
  const address = page.getByRole("textbox", { name: "Enter URL..." });
  await page.keyboard.press("Control+T");
  await expect(address).toBeFocused();
  await page.keyboard.type(site.url.slice("http://".length));
  await page.keyboard.press("Enter");
  await expect(tab("Orders")).toBeVisible();

  await page.keyboard.type("A-47");
  await expect(tab("A-47")).toBeVisible();
  await page.keyboard.press("Control+F");
  await page.keyboard.type("nowhere");
  await page.keyboard.press("Enter");
  await expect(page.getByRole("search")).toContainText("No matches");
  await page.keyboard.press("Escape");

  const picture = page.getByRole("tabpanel").locator("canvas");
  await picture.click({ position: { x: 20, y: 90 } });
  await expect(tab("Terms")).toHaveAttribute("aria-selected", "true");
  await page.reload();
  await expect(tab("Terms")).toHaveAttribute("aria-selected", "true");
  await expect(address.last()).toHaveValue(/terms$/);
  site.close();
});
