import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "@playwright/test";
import { composer, expect, open, test } from "./demo.ts";
import { pressInDialog, screenSays } from "./norvane.ts";

test.use({ locale: "en-US" });

test("half-written words come back with the caret behind them, and undo takes back a run of typing", async ({
  demo,
  page,
}) => {
  await open(page, demo);
  await page.keyboard.type("half a thought");
  await page.reload();
  await expect(composer(page)).toBeFocused();
  // a part of the window that comes later would begin a new step of undo
  await expect(composer(page)).toHaveAttribute("placeholder", "Give Pellor a task");
  await page.waitForLoadState("networkidle");
  await page.keyboard.type(" is whole now");
  await expect(composer(page)).toHaveValue("half a thought is whole now");
  await page.keyboard.press("Control+z");
  await expect(composer(page)).toHaveValue("half a thought");
  await page.keyboard.press("Control+Shift+z");
  await expect(composer(page)).toHaveValue("half a thought is whole now");
  // undo in another field takes back nothing here
  await page.keyboard.press("Control+k");
  await expect(page.getByRole("combobox", { name: "Search" })).toBeFocused();
  await page.keyboard.press("Control+z");
  await page.keyboard.press("Escape");
  await expect(composer(page)).toHaveValue("half a thought is whole now");
  await page.getByRole("list", { name: "Suggestions to get started" }).getByRole("button").first().click();
  await expect(composer(page)).toHaveValue(/^half a thought is whole now\n\n./);
  await page.keyboard.press("Control+z");
  await expect(composer(page)).toHaveValue("half a thought is whole now");
});

test("who types faster than the window loads finds every word where it was meant", async ({ demo, page }) => {
  demo.models.play(() => [{ text: "Nice." }]);
  const wait = () => new Promise((done) => setTimeout(done, 300));
  await page.route(/\.js/, async (route) => {
    await wait();
    await route.continue();
  });
  await page.routeWebSocket(/./, (socket) => {
    socket.connectToServer().onMessage((message) => void wait().then(() => socket.send(message)));
  });
  await open(page, demo);
  await page.keyboard.press("Control+k");
  await page.keyboard.type("boats");
  await expect(page.getByRole("combobox", { name: "Search" })).toHaveValue("boats");
  await page.keyboard.press("Escape");
  await expect(composer(page)).toBeFocused();

  await page.keyboard.type("/tab");
  await page.keyboard.press("Enter");
  await page.keyboard.type("for Ada");
  await expect(composer(page)).toHaveValue("/tables for Ada");

  await page.keyboard.press("Enter");
  await page.keyboard.type("and for Ben");
  await page.keyboard.press("Enter");
  await expect(page.getByText("and for Ben", { exact: true })).toBeVisible();
  await expect(page.getByText("Nice.")).toHaveCount(2);
  await expect(composer(page)).toHaveValue("");

  await page.keyboard.press("Control+n");
  await page.keyboard.type("Count the boats");
  await page.keyboard.press("Enter");
  await page.keyboard.press("Control+n");
  await page.keyboard.type("Paint them");
  await expect.poll(() => demo.models.requests.length).toBeGreaterThan(2);
  await expect(composer(page)).toHaveValue("Paint them");
  await expect(page.getByText("Count the boats")).toHaveCount(0);

  await page.getByTestId(/^space-tree-header/).hover();
  await composer(page).press("Enter");
  await page.getByRole("button", { name: "New task in this Workspace" }).click();
  await composer(page).pressSequentially("Sell them");
  await expect.poll(() => demo.models.requests.length).toBeGreaterThan(3);
  await expect(composer(page)).toHaveValue("Sell them");
  await expect(page.getByText("Paint them")).toHaveCount(0);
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

test.describe("with a home folder", () => {
  // the host runs in this process
  const ownHome = process.env.HOME;
  let home: string;
  test.beforeEach(() => {
    home = realpathSync(mkdtempSync(join(tmpdir(), "norvane-home-")));
    process.env.HOME = home;
  });
  test.afterEach(() => {
    process.env.HOME = ownHome;
    rmSync(home, { recursive: true });
  });

  test("a dropped folder goes along as a whole, once its person has opened it to the agent", async ({
    demo,
    page,
  }) => {
    demo.models.play(() => [{ text: "Good." }]);
    const folder = join(home, "Documents", "receipts");
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, "taxi.txt"), "12.50");
    await open(page, demo);
    await dropFile(page, folder);
    await screenSays(page, folder);
    await pressInDialog(page, "Allow");
    await expect(page.getByRole("button", { name: "Remove: receipts" })).toBeVisible();
    await page.keyboard.type("What did I spend?");
    await expect(composer(page)).toHaveValue("What did I spend?");
    await page.keyboard.press("Enter");
    await expect(page.getByText("Good.")).toBeVisible();
    expect(JSON.stringify(demo.models.requests.at(-1)!.body.messages)).toContain(folder);
  });

  test("a file that went with a message can be had again, also one that no tab can show", async ({
    demo,
    page,
  }) => {
    demo.models.play(() => [{ text: "Good." }]);
    mkdirSync(join(home, "Downloads"));
    const buffer = Buffer.from("PK\0\0prices");
    await open(page, demo);
    await page.locator("input[type=file]").setInputFiles({ name: "prices.xlsx", mimeType: XLSX, buffer });
    await expect(page.getByRole("button", { name: "prices.xlsx", exact: true })).toBeVisible();
    await page.keyboard.press("Enter");
    await expect(page.getByText("Good.")).toBeVisible();

    await page.getByRole("button", { name: "prices.xlsx", exact: true }).click();
    const preview = page.getByRole("dialog", { name: "Resource preview" });
    await preview.getByRole("button", { name: "Download" }).first().click();
    await screenSays(page, "Save file");
    await page.keyboard.press("Enter");
    await expect(page.getByText(/^Saved to/)).toBeVisible();
    expect(readFileSync(join(home, "Downloads", "prices.xlsx"))).toEqual(buffer);
  });
});

const XLSX = "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet";

/** Drops a file as the system's file manager does. */
async function dropFile(page: Page, path: string) {
  const devtools = await page.context().newCDPSession(page);
  const { x, y } = (await composer(page).boundingBox())!;
  const data = { items: [], files: [path], dragOperationsMask: 1 };
  for (const type of ["dragEnter", "dragOver", "drop"] as const)
    await devtools.send("Input.dispatchDragEvent", { type, x: x + 5, y: y + 5, data });
  await devtools.detach();
}

test("“@” points the agent to an open file, by keyboard and by the button", async ({ demo, page }) => {
  demo.models.play(() => [{ text: "[price.js](price.js) [package.json](package.json)" }]);
  await open(page, demo);
  await composer(page).fill("Hello");
  await page.keyboard.press("Enter");
  for (const name of ["price.js", "package.json"])
    await page.getByRole("link", { name, exact: true }).click();
  await composer(page).click();
  await page.keyboard.type("Compare @pri");
  await expect(page.getByRole("option")).toHaveText(["price.js"]);
  await page.keyboard.press("Enter");
  await page.keyboard.type("with the text");
  await expect(composer(page)).toHaveValue("Compare with the text");
  await expect(page.getByRole("button", { name: "Remove: price.js" })).toBeVisible();
  await page.getByRole("button", { name: "Mention" }).click();
  await page.getByRole("option", { name: "package.json" }).click();
  await expect(page.getByRole("button", { name: "Remove: package.json" })).toBeVisible();
  await expect(composer(page)).toBeFocused();
});

test("a text that is too long to be sent isn't pasted", async ({ demo, page }) => {
  await open(page, demo);
  await page.keyboard.type("Read this: ");
  await composer(page).evaluate((field) => {
    const clipboardData = new DataTransfer();
    clipboardData.setData("text/plain", "x".repeat(100_001));
    field.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
  });
  await expect(page.getByText("100,000")).toBeVisible();
  await expect(composer(page)).toHaveValue("Read this: ");
});

test("“/” names a skill of the agent, which is taken away as a whole and comes back by undo", async ({
  demo,
  page,
}) => {
  await open(page, demo);
  await composer(page).focus();
  await page.keyboard.type("/");
  await expect(page.getByRole("option", { name: /^\/documents/ })).toBeVisible();
  await page.keyboard.type("tab");
  await expect(page.getByRole("option")).toHaveCount(1);
  await page.keyboard.press("Enter");
  await page.keyboard.type("for /home/ada");
  await expect(page.getByRole("option")).toHaveCount(0);
  await expect(composer(page)).toHaveValue("/tables for /home/ada");
  await page.keyboard.press("Home");
  await page.keyboard.press("Delete");
  await expect(composer(page)).toHaveValue(" for /home/ada");
  await page.keyboard.press("Control+z");
  await expect(composer(page)).toHaveValue("/tables for /home/ada");
});

test("who presses Enter twice leaves the agent at its work, with the message waiting behind it", async ({
  demo,
  page,
}) => {
  const read = Promise.withResolvers<void>();
  demo.models.play([
    [{ text: "Once upon" }, { until: read.promise }, { text: " a time." }],
    [{ text: "La la la." }],
  ]);
  await open(page, demo);
  await composer(page).fill("Tell me a story");
  await composer(page).press("Enter");
  await expect(page.getByText("Once upon")).toBeVisible();
  await composer(page).fill("Then sing");
  await composer(page).press("Enter");
  await page.waitForFunction(() => document.querySelector("textarea")?.value === "");
  await page.keyboard.press("Enter");
  await expect(page.getByText("Queued messages: 1")).toBeVisible();
  read.resolve();
  await expect(page.getByText("Once upon a time.")).toBeVisible();
  await expect(page.getByText("La la la.")).toBeVisible();
});

test("a double click sends, and doesn't stop the agent that begins", async ({ demo, page }) => {
  const pressed = Promise.withResolvers<void>();
  demo.models.play([
    [{ text: "Hello." }],
    [{ text: "Once upon" }, { until: pressed.promise }, { text: " a time." }],
  ]);
  await open(page, demo);
  await composer(page).fill("Hello");
  await composer(page).press("Enter");
  await expect(page.getByText("Hello.", { exact: true })).toBeVisible();
  await composer(page).fill("Tell me a story");
  const { x, y, width, height } = (await page.getByRole("button", { name: "Send (Enter)" }).boundingBox())!;
  const middle = [x + width / 2, y + height / 2] as const;
  await page.mouse.click(...middle);
  await expect(page.getByRole("button", { name: "Stop the Agent" })).toBeVisible();
  await page.mouse.down({ clickCount: 2 });
  await page.mouse.up({ clickCount: 2 });
  pressed.resolve();
  await expect(page.getByText("Once upon a time.")).toBeVisible();
});
