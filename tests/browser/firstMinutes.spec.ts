import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import type { Page } from "@playwright/test";
import { startScriptedServer, type ScriptedServer } from "../models/scriptedServer.ts";
import { expect, screenSays, test as base } from "./norvane.ts";

const test = base.extend<{ models: ScriptedServer; folder: string }>({
  // oxlint-disable-next-line no-empty-pattern -- Playwright reads from it that no other fixture is needed
  models: async ({}, provide) => {
    const models = await startScriptedServer({ script: [[{ text: "There is one letter in here." }]] });
    await provide(models);
    await models.close();
  },
  // oxlint-disable-next-line no-empty-pattern
  folder: async ({}, provide) => {
    const folder = mkdtempSync(join(tmpdir(), "letters-"));
    writeFileSync(join(folder, "letter.txt"), "Dear Bob");
    await provide(folder);
    rmSync(folder, { recursive: true });
  },
});

test.use({ locale: "en-US" });

test("from the sign-up to an agent's first words about one's own folder, by keyboard alone", async ({
  norvane,
  page,
  models,
  folder,
}) => {
  const { keyboard } = page;
  const type = async (field: string, text: string) => {
    await reach(page, field);
    await keyboard.type(text);
  };
  await page.goto(norvane.address());
  await type("Email or phone number", "lin@example.com");
  await type("Password", "Wolke-7-Regen");
  await type("Confirm password", "Wolke-7-Regen");
  await reach(page, "Send code");
  await keyboard.press("Enter");
  const [code = ""] = /\d{6}/.exec(await page.getByText(/\d{6}/).innerText()) ?? [];
  await type("Code", code);
  await keyboard.press("Enter");

  await reach(page, "Connect a model");
  await keyboard.press("Enter");
  await reach(page, "This computer");
  await keyboard.press("Enter");
  await type("Address", models.url);
  await keyboard.press("Enter");
  await reach(page, "Back to tasks");
  await keyboard.press("Enter");

  await reach(page, "Open folder…");
  await keyboard.press("Enter");
  await screenSays(page, "Choose folder");
  await type("Location", folder);
  await keyboard.press("Enter");
  await screenSays(page, "letter.txt");
  await reach(page, "Choose");
  await keyboard.press("Enter");
  await expect(page.getByTitle(folder).first()).toBeVisible();
  await expect(page.locator("[data-chat-input-textarea]")).toBeFocused();
  await keyboard.type("What is in here?");
  await keyboard.press("Enter");
  await expect(page.getByText("There is one letter in here.")).toBeVisible();
  expect(JSON.stringify(models.requests[0]!.body.messages)).toContain(basename(folder));

  // once the answer has been read, the tour speaks of organisations, and the keyboard finds it
  const card = page.getByRole("dialog", { name: "You’re in your personal account" });
  await expect(page.getByRole("button", { name: "Regenerate" })).toBeVisible();
  await expect(card).toBeHidden();
  await keyboard.press("ControlOrMeta+n");
  await expect(card).toBeVisible();
  await keyboard.press("Tab");
  await expect(card.getByRole("button", { name: "Continue" })).toBeFocused();
});

/** Goes on by Tab until the control with this name has the focus, also in the dialogs that pages can't look into. */
async function reach(page: Page, name: string): Promise<void> {
  const devtools = await page.context().newCDPSession(page);
  const isFocused = async () => {
    const { nodes } = await devtools.send("Accessibility.getFullAXTree");
    return nodes.some(
      (node) =>
        node.name?.value === name &&
        node.properties?.some((property) => property.name === "focused" && property.value.value === true),
    );
  };
  await screenSays(page, name);
  for (let steps = 0; !(await isFocused()); steps++) {
    expect(steps, `“${name}” can't be reached by Tab`).toBeLessThan(60);
    await page.keyboard.press("Tab");
  }
  await devtools.detach();
}
