import type { Page } from "@playwright/test";
import { startNorvane } from "../startNorvane.ts";
import { enterTeam, expect, inFront, openAs, press, rename, test } from "./norvane.ts";

test.use({ locale: "en-US" });

/** A picture of one pixel. */
const DOT =
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";

const openMessages = (page: Page) =>
  page
    .getByRole("navigation", { name: "Main navigation" })
    .getByRole("button", { name: /Messages/ })
    .click();
const shortcuts = (page: Page) => page.getByRole("navigation", { name: "Message shortcuts" });
const about = (page: Page) => page.getByRole("complementary", { name: "Conversation details" });

test("a group is made, named, labelled, looked after and handed over", async ({ norvane, page }) => {
  const { backend } = norvane;
  const team = await backend.createTeam();
  const [ann, ben, cleo] = [team.owner, await team.add("editor"), await team.add("editor")];
  await rename(backend, { Ann: ann, Ben: ben, Cleo: cleo });
  await openAs(ann, norvane, page);
  await enterTeam(page);
  await openMessages(page);

  await press(page, "Create group");
  const dialog = page.getByRole("dialog", { name: "Create group" });
  const cleoStands = () => dialog.getByRole("checkbox", { name: "Cleo" }).boundingBox();
  const before = await cleoStands();
  await dialog.getByRole("checkbox", { name: "Ben" }).press("Space");
  await expect(dialog.getByRole("button", { name: /Ben/ })).toBeVisible();
  // a quick second press reaches who stood there
  expect(await cleoStands()).toEqual(before);
  await dialog.getByRole("textbox", { name: "Group name" }).fill("Launch");
  await dialog.getByRole("button", { name: "Create", exact: true }).click();
  await expect(page.getByRole("heading", { name: "Launch" })).toBeVisible();
  await expect(page.getByRole("textbox", { name: "Write a message…" })).toBeFocused();

  await press(page, "Conversation details");
  await press(page, "Add members");
  const adding = page.getByRole("dialog", { name: "Add members" });
  await adding.getByRole("checkbox", { name: "Cleo" }).press("Space");
  await adding.getByRole("button", { name: "Add member", exact: true }).click();
  await expect(adding).toBeHidden();
  const row = (name: string) => about(page).getByRole("listitem").filter({ hasText: name });
  await row("Cleo").hover();
  await row("Cleo").getByRole("button", { name: "Remove from group" }).click();
  await about(page).getByRole("button", { name: "Confirm" }).click();
  await expect(row("Cleo")).toBeHidden();

  await about(page).getByRole("button", { name: "Change group name" }).click();
  await about(page).getByRole("textbox", { name: "Group name" }).fill("Relaunch");
  await page.keyboard.press("Enter");
  await expect(page.getByRole("heading", { name: "Relaunch" })).toBeVisible();
  await about(page)
    .locator("input[type=file]")
    .setInputFiles({ name: "logo.png", mimeType: "image/png", buffer: Buffer.from(DOT, "base64") });
  await expect(page.getByText("Group picture changed")).toBeVisible();
  await expect(page.getByRole("log")).toContainText("Ann changed the group picture");

  await press(page, "Manage labels");
  const labels = page.getByRole("dialog", { name: "Manage labels" });
  await labels.getByRole("textbox", { name: "New label" }).fill("Customers");
  await page.keyboard.press("Enter");
  await expect(labels.getByRole("textbox", { name: "Label name" })).toHaveValue("Customers");
  await page.keyboard.press("Escape");
  await page.getByRole("group", { name: "Labels" }).getByRole("button", { name: "Customers" }).click();
  const listed = page.getByRole("button", { name: /Relaunch/ });
  await expect(listed).toBeHidden();
  await about(page).getByRole("button", { name: "Labels" }).click();
  await page.getByRole("menuitemcheckbox", { name: "Customers" }).click();
  await expect(listed).toBeVisible();

  await row("Ben").hover();
  await row("Ben").getByRole("button", { name: "Hand over group" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Hand over" }).click();
  await expect(row("Ben")).toContainText("Owner");
  await expect(page.getByRole("log")).toContainText("Ann handed the group over to Ben");
  await about(page).getByRole("button", { name: "Leave group" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Leave group" }).click();
  await expect(listed).toBeHidden();
});

test("somebody of another organisation is invited by number, accepts, and is written to", async ({
  norvane,
  page,
  browser,
}) => {
  const { backend } = norvane;
  const [here, there] = [await backend.createTeam(), await backend.createTeam()];
  const [ann, ben] = [here.owner, there.owner];
  await rename(backend, { Ann: ann, Ben: ben });
  const neighbour = await startNorvane(backend);
  const theirs = await browser.newPage({ locale: "en-US" });
  await openAs(ann, norvane, page);
  await openAs(ben, neighbour, theirs);
  for (const window of [page, theirs]) {
    await enterTeam(await inFront(window));
    await openMessages(window);
    await shortcuts(window).getByRole("button", { name: "Contacts" }).click();
  }

  await press(page, "Add external contact");
  const dialog = page.getByRole("dialog", { name: "Add external contact" });
  await dialog.getByRole("textbox", { name: "Phone number" }).fill(ben.phone);
  await dialog.getByRole("button", { name: "Find" }).click();
  await dialog.getByRole("textbox", { name: /Note/ }).fill("We met in Hamburg");
  await dialog.getByRole("button", { name: "Send invitation" }).click();
  await expect(page.getByRole("group", { name: ben.phone })).toBeVisible();

  await (await inFront(theirs)).getByRole("radio", { name: /Received/ }).click();
  await expect(theirs.getByRole("group", { name: "Ann" })).toContainText("We met in Hamburg");
  await theirs.getByRole("group", { name: "Ann" }).getByRole("button", { name: "Accept" }).click();
  await expect(
    theirs.getByRole("group", { name: "Ann" }).getByRole("button", { name: "Message" }),
  ).toBeVisible();

  await (await inFront(page)).getByRole("radio", { name: "External contacts" }).click();
  await page.getByRole("group", { name: "Ben" }).getByRole("button", { name: "Message" }).click();
  await expect(page.getByRole("heading", { name: "Ben" })).toBeVisible();

  await inFront(theirs);
  await theirs.getByRole("group", { name: "Ann" }).getByRole("button", { name: "More actions" }).click();
  await theirs.getByRole("menuitem", { name: "Remove contact" }).click();
  await theirs.getByRole("dialog").getByRole("button", { name: "Remove contact" }).click();
  await expect(theirs.getByText("No external contacts yet")).toBeVisible();
  await expect((await inFront(page)).getByText("You’re no longer contacts")).toBeVisible();
  await neighbour.close();
});
