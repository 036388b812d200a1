import { startDemo } from "../startDemo.ts";
import { expect, hasStarted, press, screenSays, test } from "./norvane.ts";

test.use({ locale: "en-US", actionTimeout: 8000 });

test("a conversation gets a name, goes into the archive, and comes back from the toast and the settings", async ({
  page,
}) => {
  const demo = await startDemo();
  const title = page.getByRole("heading", { name: "Discount" });
  const choose = async (entry: string) => {
    await page.locator("header").getByRole("button", { name: "More" }).click();
    await page.getByRole("menuitem", { name: entry }).click();
  };
  try {
    demo.models.play([[{ text: "Hello from the model." }]]);
    await page.goto(demo.norvane.address());
    await hasStarted(page);
    const composer = page.locator('[data-chat-input-textarea="true"]');
    await composer.fill("Say hello");
    await composer.press("Enter");
    await expect(page.getByText("Hello from the model.")).toBeVisible();

    await choose("Rename");
    await page.getByRole("textbox", { name: "Conversation name" }).fill("Discount");
    await page.keyboard.press("Enter");
    await expect(title).toBeVisible();
    await choose("Archive");
    await expect(title).toBeHidden();
    await press(page, "Restore conversation");
    await expect(title).toBeVisible();

    await page.keyboard.press("Control+O");
    await screenSays(page, "price.test.js");
    await page.keyboard.type("README.md");
    await page.keyboard.press("Enter");
    await expect(page.getByText("Prices of a small shop")).toBeVisible();
    await choose("Archive");
    await expect(title).toBeHidden();
    // one click no longer brings it back
    await expect(page.getByRole("button", { name: "Restore conversation" })).toBeHidden();
    await page.reload();
    await press(page, "Profile and settings");
    await press(page, "Archived Chats");
    await expect(page.getByRole("button", { name: /^Discount/ })).toBeVisible();
    await page.getByRole("button", { name: /^Discount/ }).click();
    await expect(page.getByText("Hello from the model.")).toBeVisible();
    await expect(page.getByText("Prices of a small shop")).toBeVisible();
    demo.models.play([[{ text: "Hello again." }]]);
    await composer.fill("Go on");
    await composer.press("Enter");
    await expect(page.getByText("Hello again.")).toBeVisible();
    await page.getByRole("button", { name: "New task" }).first().click();
    await expect(title).toBeHidden();
    await page.reload();
    // whoever leaves before the agent has ended finds its row unread
    await page.getByRole("button", { name: /Discount/ }).click();
    await expect(title).toBeVisible();
  } finally {
    await demo.close();
  }
});
