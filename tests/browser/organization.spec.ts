import type { Page } from "@playwright/test";
import { AUTH } from "#protocol/api/auth.ts";
import { type DocumentAnswer, DOCUMENT } from "#protocol/api/document.ts";
import { PROJECT } from "#protocol/api/project.ts";
import { RESOURCE_TRASH } from "#protocol/api/resource.ts";
import { projectsIn } from "../../backend/projects/testing.ts";
import type { TestPerson } from "../../backend/testing.ts";
import type { Norvane } from "../startNorvane.ts";
import { expect, openAs, organizationMenu, test } from "./norvane.ts";

test.use({ locale: "en-US" });

/** Opens a person's window in the settings of the organisation that was made last. */
async function openSettings(person: TestPerson, norvane: Norvane, page: Page, name: string) {
  await openAs(person, norvane, page);
  await organizationMenu(page).click();
  await page.getByRole("menuitemradio", { name }).click();
  await expect(organizationMenu(page)).toHaveAttribute("title", name);
  await organizationMenu(page).click();
  await page.getByRole("menuitem", { name: "Organization settings" }).click();
}

const openPage = (page: Page, name: string) =>
  page.getByRole("navigation", { name: "Settings" }).getByRole("button", { name, exact: true }).click();

const named = async ({ backend }: Norvane, person: TestPerson, nickname: string) => {
  await backend.request("PATCH", AUTH.UPDATE_PROFILE, { token: person.token, body: { nickname } });
  return person;
};

test("what a member may use is set in their row, and they read it beside their own use", async ({
  norvane,
  page,
  browser,
}) => {
  const team = await norvane.backend.createTeam();
  const eve = await named(norvane, await team.add("editor"), "Eve");
  await openSettings(team.owner, norvane, page, "Team 1");
  // nobody sells anything on one's own installation
  await expect(page.getByRole("button", { name: "Usage Overview" })).toBeVisible();
  await expect(page.getByRole("button", { name: "Subscription & Billing" })).toBeHidden();
  await openPage(page, "Members");

  await page.getByRole("button", { name: "Edit limit", exact: true }).click();
  const dialog = page.getByRole("dialog");
  await dialog.getByLabel("Per month").fill("300");
  await dialog.getByRole("button", { name: "Save" }).click();
  await expect(page.getByText("300 credits per month")).toBeVisible();

  await page.getByRole("button", { name: "Eve: Edit limit (0 / 300)" }).click();
  await dialog.getByLabel("Their own limits").click();
  await dialog.getByLabel("Per day").fill("50");
  await dialog.getByRole("button", { name: "Save" }).click();
  await expect(page.getByText("Today 0 / 50")).toBeVisible();

  const other = await browser.newPage({ locale: "en-US" });
  await openSettings(eve, norvane, other, "Team 1");
  await openPage(other, "Usage Overview");
  await expect(other.getByText("0 / 50", { exact: true })).toBeVisible();
  await openPage(other, "Members");
  await expect(other.getByText("0 / 300", { exact: true })).toBeVisible();
  await expect(other.getByRole("button", { name: /Edit limit/ })).toHaveCount(0);
  await other.close();
});

test("deleted documents come back or go for good", async ({ norvane, page }) => {
  const { id, owner } = await norvane.backend.createTeam();
  const ask = <Data>(method: string, path: string, body?: object) =>
    norvane.backend.request<Data>(method, path, { token: owner.token, body });
  for (const title of ["Old plan", "Older plan", "Oldest plan"]) {
    const { data } = await ask<DocumentAnswer>("POST", DOCUMENT.CREATE, { organization_id: id, title });
    await ask("POST", RESOURCE_TRASH.kivdoc.TRASH(data!.document.id));
  }
  await openSettings(owner, norvane, page, "Team 1");
  await openPage(page, "Trash");
  const rows = page.getByRole("list", { name: "Trash" }).getByRole("listitem");
  await expect(rows).toHaveCount(3);
  await expect(rows.first()).toContainText("30 days");

  await page.getByRole("button", { name: "Restore: Older plan" }).click();
  await expect(page.getByText("Restored “Older plan”")).toBeVisible();
  await expect(rows).toHaveText([/Oldest plan/, /Old plan/]);

  await page.getByRole("button", { name: "Delete permanently: Old plan" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Delete permanently" }).click();
  await expect(rows).toHaveText([/Oldest plan/]);

  await page.getByRole("button", { name: "Empty Trash" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Delete permanently" }).click();
  await expect(page.getByText("Trash is empty")).toBeVisible();
});

test("a deleted project is found in the trash, and comes back", async ({ norvane, page }) => {
  const { as, found } = projectsIn(norvane.backend);
  const { owner, project } = await found();
  await as(owner, "POST", PROJECT.TRASH(project.id));
  await openSettings(owner, norvane, page, "Team 1");
  await openPage(page, "Trash");
  await expect(page.getByText("Launch", { exact: true })).toBeVisible();
  await expect(page.getByText("Trash is empty")).toBeHidden();
  await page.getByRole("button", { name: "Restore", exact: true }).click();
  await expect(page.getByText("Trash is empty")).toBeVisible();
});

test("an organization gets another name and another owner, and ends when its name is typed", async ({
  norvane,
  page,
}) => {
  const team = await norvane.backend.createTeam();
  await norvane.backend.createTeam(team.owner);
  const eve = await named(norvane, await team.add("editor"), "Eve");
  await openSettings(team.owner, norvane, page, "Team 1");
  await page.getByLabel("Organization name").fill("Kite & Anchor");
  await page.getByRole("button", { name: "Save" }).click();
  await expect(organizationMenu(page)).toHaveAttribute("title", "Kite & Anchor");
  await page.getByLabel("Organization name").fill("Team 2");
  await page.getByRole("button", { name: "Save" }).click();
  await expect(page.getByText(/An organization with this name already exists/)).toBeVisible();

  await page.getByRole("button", { name: /^Transfer ownership/ }).click();
  await page.getByRole("dialog").getByLabel("Eve").click();
  await page.getByRole("dialog").getByRole("button", { name: "Transfer" }).click();
  // who has handed it over may go
  await page.getByRole("button", { name: /^Leave organization/ }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Leave organization" }).click();
  await expect(organizationMenu(page)).toHaveAttribute("title", "Personal account");

  await openSettings(eve, norvane, page, "Kite & Anchor");
  await page.getByRole("button", { name: /^Delete organization/ }).click();
  const end = page.getByRole("dialog").getByRole("button", { name: "Delete permanently" });
  await expect(end).toBeDisabled();
  await page.getByRole("dialog").getByRole("textbox").fill("Kite & Anchor");
  await end.click();
  await expect(organizationMenu(page)).toHaveAttribute("title", "Personal account");
});
