import type { Page } from "@playwright/test";
import { huntBug } from "../models/bugHunt.ts";
import { textOf } from "../models/scriptedServer.ts";
import { approval, composer, expect, startElsewhere, test } from "./demo.ts";
import { hasStarted, screenSays } from "./norvane.ts";

/** What a window says of agents whose conversation isn't on screen. */

test.use({ locale: "en-US" });

const list = (page: Page) => page.getByRole("group", { name: "Conversations" });
const sign = (page: Page, name: string) => list(page).getByRole("img", { name });
const bell = (page: Page) => page.getByRole("button", { name: "Notifications" });

async function begin(page: Page, message: string) {
  await composer(page).fill(message);
  await page.keyboard.press("Enter");
}

test("a window that was loaded anew shows who works and who waits, and tells when they end", async ({
  demo,
  page,
}) => {
  let finish = () => {};
  const finished = new Promise<void>((resolve) => (finish = resolve));
  demo.models.play((request) => {
    const isStory = request.messages.some(({ content }) => textOf(content).includes("Tell a story"));
    return isStory
      ? [{ text: "Once upon a time" }, { until: finished }, { text: ", the end." }]
      : huntBug(request);
  });
  await page.goto(demo.norvane.address());
  await hasStarted(page);
  await begin(page, "Make the failing test pass.");
  await expect(approval(page)).toBeVisible();
  await page.keyboard.press("Control+N");
  await begin(page, "Tell a story");
  await expect(page.getByText("Once upon a time")).toBeVisible();
  await page.keyboard.press("Control+N");

  await page.reload();
  await expect(sign(page, "Agent is waiting for you")).toBeVisible();
  await expect(sign(page, "Agent is working")).toBeVisible();
  await expect(bell(page)).toHaveAccessibleDescription("1");
  finish();
  await expect(sign(page, "Run finished, unread")).toBeVisible();
  await expect(bell(page)).toHaveAccessibleDescription("2");
  await screenSays(page, "An Agent has finished: A scripted task");
});

test("an agent stops when its task is archived on another device", async ({ demo, page, browser }) => {
  const elsewhere = await startElsewhere(demo);
  const other = await browser.newPage({ locale: "en-US" });
  demo.models.play([[{ text: "Once upon a time" }, "hang"]]);
  await page.goto(demo.norvane.address());
  await hasStarted(page);
  await begin(page, "Tell a story");
  await expect(page.getByText("Once upon a time")).toBeVisible();

  await other.goto(elsewhere.address());
  await list(other).getByText("A scripted task").click({ button: "right" });
  await other.getByRole("menuitem", { name: "Archive" }).click();
  await expect.poll(() => demo.models.requests.at(-1)!.closedEarly).toBe(true);
  await other.close();
  await elsewhere.close();
});

test("whoever stays when the last window would close sees which tasks it stops", async ({
  demo,
  page: tab,
}) => {
  demo.models.play([[{ text: "Once upon a time" }, "hang"]]);
  // a page may close only what a page has opened
  await tab.goto(demo.norvane.address());
  await hasStarted(tab);
  const opened = tab.waitForEvent("popup");
  await tab.evaluate(() => void open(location.href));
  const page = await opened;
  await tab.close();
  const asked = new Array<string>();
  page.on("dialog", (dialog) => {
    asked.push(dialog.type());
    void dialog.dismiss();
  });
  await hasStarted(page);
  await begin(page, "Tell a story");
  await expect(page.getByText("Once upon a time")).toBeVisible();
  await expect(list(page).getByText("A scripted task")).toBeVisible();
  const question = page.frameLocator('iframe[src="/overlay.html"]').getByRole("dialog");
  // until the overlay has loaded, the page asks by itself
  await expect(async () => {
    await page.close({ runBeforeUnload: true });
    await expect(question).toBeVisible({ timeout: 2_000 });
  }).toPass();
  await expect(question).toContainText("Closing the last window stops these tasks: “A scripted task”.");
  expect(asked[0]).toBe("beforeunload");
  const closed = page.waitForEvent("close");
  await question.getByRole("button", { name: "Stop and close" }).click();
  await closed;
});

test("a start without a connection opens what lies on this computer", async ({ demo, page }) => {
  demo.models.play([[{ text: "Hello from the model." }]]);
  await page.goto(demo.norvane.address());
  await hasStarted(page);
  await begin(page, "Say hello");
  await expect(page.getByText("Hello from the model.")).toBeVisible();
  await expect(list(page).getByText("A scripted task")).toBeVisible();
  demo.norvane.link.takeDown();
  await page.reload();
  await expect(page.getByText("Hello from the model.")).toBeVisible();
  demo.norvane.link.restore();
  await expect(page.getByRole("button", { name: "Connection status: Connected" })).toBeVisible();
  await expect(page.getByText("Hello from the model.")).toBeVisible();
});
