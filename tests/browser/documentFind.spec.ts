import { DOCUMENT, type DocumentAnswer } from "#protocol/api/document.ts";
import { expect, openAs, openTeamDrive, test } from "./norvane.ts";

test("what somebody looks for comes into sight, also in a column far to the right", async ({
  norvane,
  page,
}) => {
  const { backend } = norvane;
  const team = await backend.createTeam();
  const columns = Array.from({ length: 30 }, (_, column) => `column ${column}`).join(" | ");
  const markdown = `| ${columns} |\n|${" --- |".repeat(30)}\n\nBelow`;
  await backend.request<DocumentAnswer>("POST", DOCUMENT.CREATE, {
    token: team.owner.token,
    body: { organization_id: team.id, space_id: null, title: "Plan", markdown },
  });
  await openAs(team.owner, norvane, page);
  await openTeamDrive(page);
  await page.getByRole("row").filter({ hasText: "Plan" }).click();
  await page.getByText("Below", { exact: true }).click();
  const last = page.getByText("column 29", { exact: true }).last();
  await expect(last).not.toBeInViewport();
  await page.keyboard.press("ControlOrMeta+f");
  await page.keyboard.type("column 29");
  await expect(page.getByRole("status").getByText("1 / 1")).toBeVisible();
  await expect(last).toBeInViewport();
});
