import type { Page } from "@playwright/test";
import { startDemo } from "../startDemo.ts";
import { expect, hasStarted, test as base } from "./norvane.ts";

/** A signed-in person with a workspace, and a model that answers as its script says. */
const test = base.extend<{ demo: Awaited<ReturnType<typeof startDemo>> }>({
  // oxlint-disable-next-line no-empty-pattern -- Playwright reads from it that no other fixture is needed
  demo: async ({}, provide) => {
    const demo = await startDemo();
    await provide(demo);
    await demo.close();
  },
});

test.use({ locale: "zh-CN" });

const composer = (page: Page) => page.locator('[data-chat-input-textarea="true"]');

async function open(page: Page, { norvane }: Awaited<ReturnType<typeof startDemo>>) {
  await page.goto(norvane.address());
  await hasStarted(page);
  await expect(composer(page)).toBeVisible();
}

test("a message reaches the agent, and its answer is still there after a reload", async ({ demo, page }) => {
  demo.models.play([[{ text: "Hello from the model." }]]);
  await open(page, demo);
  await composer(page).fill("Say hello");
  await composer(page).press("Enter");
  await expect(page.getByText("Hello from the model.")).toBeVisible();
  await expect(composer(page)).toHaveValue("");
  expect(demo.models.requests).toHaveLength(1);

  await page.reload();
  await expect(page.getByText("Say hello")).toBeVisible();
  await expect(page.getByText("Hello from the model.")).toBeVisible();
});
