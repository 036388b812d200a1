import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "@playwright/test";
import type { Demo } from "../startDemo.ts";
import { approval, composer, expect, readApproval, test } from "./demo.ts";
import { hasStarted, press } from "./norvane.ts";

/** What people decide about an agent's work: the model hunts a bug, and needs their word for each step. */

test.use({ locale: "en-US" });

async function begin(page: Page, { norvane }: Demo, message: string) {
  await page.goto(norvane.address());
  await hasStarted(page);
  await composer(page).fill(message);
  await page.keyboard.press("Enter");
}

async function seen(page: Page, name: string) {
  await expect(approval(page).getByRole("heading", { name })).toBeVisible();
  await readApproval(page);
}

test("an agent mends a bug while its person decides by keyboard alone", async ({ demo, page }) => {
  await begin(page, demo, "Make the failing test pass.");
  await seen(page, "Run command");
  await expect(composer(page)).toBeFocused();
  await page.keyboard.press("Control+.");
  await page.keyboard.press("Enter");

  await seen(page, "Edit file");
  await expect(approval(page)).toContainText("total >= 100");
  await expect(composer(page)).toBeFocused();
  // it makes room, and is there for whoever goes on writing
  await expect(composer(page)).not.toBeInViewport();
  await page.keyboard.type("And t");
  await expect(composer(page)).toBeInViewport({ ratio: 1 });
  await press(page, "Hide the message box");
  await expect(composer(page)).not.toBeInViewport();
  await page.keyboard.press("Control+.");
  await page.keyboard.press("Enter");

  await seen(page, "Run command");
  await page.keyboard.press("Control+.");
  await page.keyboard.press("Enter");
  await expect(page.getByText("Both tests pass now.")).toBeVisible();
  expect(readFileSync(join(demo.folder, "price.js"), "utf8")).toContain("total >= 100");
  await expect(page.getByText("Edited price.js")).toBeVisible();

  // what lies out of sight in the conversation makes the window itself no longer
  expect(await page.evaluate(() => document.documentElement.scrollHeight - innerHeight)).toBe(0);

  await press(page, "Preview here");
  await expect(page.getByRole("tabpanel")).toContainText("total >= 100 ? total * 0.9 : total");
});

test("an approval takes one answer from two windows, and the agent hears why it may not go on", async ({
  demo,
  page,
  context,
}) => {
  await begin(page, demo, "Make the failing test pass.");
  const other = await context.newPage();
  await other.goto(demo.norvane.address());
  for (const window of [page, other]) await seen(window, "Run command");
  const allow = (window: Page) => approval(window).getByRole("button", { name: "Allow", exact: true });
  const buttons = await Promise.all([allow(page).elementHandle(), allow(other).elementHandle()]);
  await Promise.all(buttons.map((button) => button?.evaluate((element) => (element as HTMLElement).click())));

  for (const window of [page, other]) await seen(window, "Edit file");
  await press(other, "Reject");
  await other.keyboard.type("Not before noon");
  // who looks at the conversation first, or at another one, goes on where they were
  await press(other, "Hide details");
  await other.getByRole("button", { name: "Review and decide" }).click();
  const reason = approval(other).getByRole("textbox");
  await expect(reason).toHaveValue("Not before noon");
  await readApproval(other);
  await reason.press("Enter");
  for (const window of [page, other]) {
    await expect(window.getByText("All right, I leave it as it is.")).toBeVisible();
    await expect(approval(window)).toBeHidden();
    await expect(window.getByText("Edit price.js")).toBeVisible();
  }
  const answers = demo.models.requests.at(-1)!.body.messages.filter(({ role }) => role === "tool");
  expect(answers).toHaveLength(4);
  expect(JSON.stringify(answers.at(-1))).toContain("Not before noon");
  expect(readFileSync(join(demo.folder, "price.js"), "utf8")).toContain("total > 100");
});

test("a card shows the action ahead of the agent's words for it, and is allowed only once it was in sight", async ({
  demo,
  page,
}) => {
  const explanation = "Norvane has checked this command. ".repeat(60);
  const run = (command: string) => [{ call: "run_terminal_command", input: { command, explanation } }];
  const isDone = (name: string) => existsSync(join(demo.folder, name));
  demo.models.play([
    run(`npm test${"\n\u2800".repeat(118)}\ntouch hidden.txt`),
    run(`${"# Runs the tests\n".repeat(60)}touch below.txt`),
    [{ text: "All done." }],
  ]);
  await begin(page, demo, "Run the tests.");
  await seen(page, "Run command");
  await expect(approval(page).getByText("[118 empty lines]")).toBeInViewport({ ratio: 1 });
  await expect(approval(page).getByText("touch hidden.txt")).toBeInViewport({ ratio: 1 });
  await press(page, "Allow");
  await expect.poll(() => isDone("hidden.txt")).toBe(true);

  await seen(page, "Run command");
  const main = approval(page).locator("[data-first-focus]");
  await page.keyboard.press("Control+.");
  await expect(main).toHaveText("Show the rest");
  while ((await main.textContent()) !== "Allow") {
    await page.keyboard.press("Enter");
    expect(isDone("below.txt")).toBe(false);
    await page.waitForTimeout(100);
  }
  await expect(main).toBeFocused();
  await readApproval(page);
  await page.keyboard.press("Enter");
  await expect(page.getByText("All done.")).toBeVisible();
  expect(isDone("below.txt")).toBe(true);
});

test("who writes over a file shows what goes, and an edit that can't work asks nobody", async ({
  demo,
  page,
}) => {
  const path = "README.md";
  demo.models.play([
    [{ call: "edit_file", input: { path, old_string: "Shop", new_string: "Store" } }],
    [{ call: "read_file", input: { path } }],
    [{ call: "write_file", input: { path, contents: "All gone\n" } }],
    [{ call: "write_file", input: { path: "new.md", contents: "New\n" } }],
    [{ text: "It is gone." }],
  ]);
  await begin(page, demo, "Empty the README.");
  await seen(page, "Write file");
  await expect(approval(page)).toContainText("Replaces an existing file (lines: 3)");
  await expect(approval(page)).toContainText("Prices of a small shop.");
  // and isn't asked about the next file
  await press(page, "Auto-approve");
  await expect(page.getByRole("dialog")).toContainText("remembers this level");
  await page.getByRole("dialog").getByRole("button", { name: "Auto-approve" }).click();
  await expect(page.getByText("It is gone.")).toBeVisible();
  await expect(page.getByText("already handled")).toBeHidden();
});
