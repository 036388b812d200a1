import { DOCUMENT, type DocumentAnswer } from "#protocol/api/document.ts";
import { RESOURCE_SHARING } from "#protocol/api/resource.ts";
import { RECORD, TABLE } from "#protocol/api/table.ts";
import type { TableInfo } from "#protocol/tables/model.ts";
import { startNorvane } from "../startNorvane.ts";
import { cell, expect, openAs, openTeamDrive, press, test } from "./norvane.ts";

test("a table is dragged into a document and edited there, and whoever may only read the document sees it live", async ({
  page,
  browser,
  norvane,
}) => {
  const { backend } = norvane;
  const team = await backend.createTeam();
  const ben = await team.add("editor");
  const ask = async <Data>(path: string, body: object) =>
    (await backend.request<Data>("POST", path, { token: team.owner.token, body })).data!;
  const own = { organization_id: team.id, space_id: null };
  const { document } = await ask<DocumentAnswer>(DOCUMENT.CREATE, { ...own, title: "Plan" });
  const table = await ask<TableInfo>(TABLE.CREATE, { ...own, name: "Boats" });
  await ask(RECORD.BULK_CREATE, { table_id: table.id, records: [{ Name: "Sloop" }], fieldKeyType: "name" });

  await openAs(team.owner, norvane, page);
  await openTeamDrive(page);
  await page.getByRole("row").filter({ hasText: "Plan" }).click();
  const text = page.locator(".kivdoc-text");
  await text.click();
  await page.keyboard.type("What we sail");
  await page.getByText("Boats").first().dragTo(text.getByText("What we sail"));
  await expect(cell(page, "Sloop")).toBeAttached();
  await page.locator("[data-kivdoc-table-embed] canvas").click({ position: { x: 120, y: 50 }, force: true });
  await page.keyboard.type("Cutter");
  await page.keyboard.press("Enter");
  await expect(cell(page, "Cutter")).toBeAttached();
  // the table's own step, not the last one of the text
  await page.keyboard.press("Control+z");
  await expect(cell(page, "Sloop")).toBeAttached();
  await expect(text).toContainText("What we sail");

  // what this computer has of it can be read without a connection, too
  norvane.link.takeDown();
  await page.reload();
  await expect(page.getByText("当前离线，显示的是此电脑上保存的内容")).toBeVisible();
  await expect(cell(page, "Sloop")).toBeAttached();
  norvane.link.restore();
  await expect(page.getByText("当前离线，显示的是此电脑上保存的内容")).toBeHidden();
  await page.locator("[data-kivdoc-table-embed] canvas").click({ position: { x: 120, y: 50 }, force: true });
  await page.keyboard.type("Yawl");
  await page.keyboard.press("Enter");
  await expect(cell(page, "Yawl")).toBeAttached();
  await page.keyboard.press("Control+z");
  await expect(cell(page, "Sloop")).toBeAttached();

  await ask(RESOURCE_SHARING.INVITE("kivdoc", document.id), { user_ids: [ben.id], permission: "viewer" });
  const other = await startNorvane(backend);
  const theirs = await (await browser.newContext({ locale: "zh-CN" })).newPage();
  await openAs(ben, other, theirs);
  await openTeamDrive(theirs);
  await press(theirs, "通知");
  await theirs.getByRole("button", { name: /分享了「Plan」/ }).click();
  await expect(cell(theirs, "Sloop")).toBeAttached();
  await expect(theirs.getByRole("button", { name: "从文档中移除" })).toHaveCount(0);
  await theirs
    .locator("[data-kivdoc-table-embed] canvas")
    .click({ position: { x: 120, y: 50 }, force: true });
  await theirs.keyboard.type("Mine");
  await theirs.keyboard.press("Enter");
  await ask(RECORD.BULK_CREATE, { table_id: table.id, records: [{ Name: "Ketch" }], fieldKeyType: "name" });
  await expect(cell(theirs, "Ketch")).toBeAttached();
  await expect(cell(theirs, "Mine")).not.toBeAttached();
  await other.close();
});
