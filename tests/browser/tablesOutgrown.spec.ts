import type { Page } from "@playwright/test";
import { RECORD, TABLE } from "#protocol/api/table.ts";
import { LIVE_CELLS } from "#protocol/tables/liveTable.ts";
import type { TableInfo, TableRecord } from "#protocol/tables/model.ts";
import type { Norvane } from "../startNorvane.ts";
import {
  cell,
  copiesWritten,
  expect,
  inFront,
  openAs,
  openDrive,
  openTeamDrive,
  press,
  test,
} from "./norvane.ts";

/** Gives a cell of the first column the keyboard. */
const choose = (page: Page, row: number) =>
  page
    .locator("canvas")
    .locator("..")
    .click({ position: { x: 139, y: 52 + row * 32 } });

/** A table of three records, which the page shows. */
async function openBoats(page: Page, norvane: Norvane) {
  const { backend } = norvane;
  const team = await backend.createTeam();
  const { token } = team.owner;
  const ask = <Data>(path: string, body: object) => backend.request<Data>("POST", path, { token, body });
  const { data: table } = await ask<TableInfo>(String(TABLE.CREATE), {
    organization_id: team.id,
    name: "Boats",
  });
  const fill = (count: number) =>
    ask(String(RECORD.BULK_CREATE), {
      table_id: table!.id,
      records: Array.from({ length: count }, () => ({})),
    });
  const rows = async () =>
    (await backend.request<{ records: TableRecord[] }>("GET", RECORD.LIST(table!.id), { token })).data!
      .records;
  const words = async () => (await rows()).flatMap(({ fields }) => Object.values(fields));
  await fill(3);
  await openAs(team.owner, norvane, page);
  await openTeamDrive(page);
  await page.getByRole("row").filter({ hasText: "Boats" }).click();
  // before the rows are there, a press falls on nothing
  await expect(page.locator("canvas [role=gridcell]").first()).toBeAttached();
  return { ask, fill, rows, words };
}

const LIMITS = { ...LIVE_CELLS };
test.afterEach(() => void Object.assign(LIVE_CELLS, LIMITS));

test("what somebody wrote offline arrives, or is told, when a table has grown too large to be edited together", async ({
  page,
  norvane,
}) => {
  const { ask, fill, rows, words } = await openBoats(page, norvane);
  await choose(page, 0);
  await page.keyboard.type("before");
  await page.keyboard.press("Enter");
  await expect.poll(words).toEqual(["before"]);
  // by now the copy on this computer knows what the server has
  await page.waitForTimeout(3_000);

  norvane.link.takeDown();
  await page.keyboard.type("offline");
  await page.keyboard.press("Enter");
  await page.keyboard.type("in vain");
  await page.keyboard.press("Enter");
  await press(page, "添加记录");
  await page.keyboard.type("made offline");
  await page.keyboard.press("Enter");
  await expect(cell(page, "made offline")).toBeAttached();
  await copiesWritten(page);
  await page.reload();

  Object.assign(LIVE_CELLS, { begins: 4, ends: 5 });
  const [, , third] = await rows();
  const name = Object.keys((await rows())[0]!.fields)[0]!;
  await ask(String(RECORD.BULK_UPDATE), {
    updates: [{ record_id: third!.id, fields: { [name]: "by somebody else" } }],
  });
  await fill(3);
  norvane.link.restore();
  // the window may have come back to its tab of that name already
  await page.getByRole("button", { name: "云文档", exact: true }).first().click();
  await expect.poll(words).toEqual(["before", "offline", "by somebody else", "made offline"]);
  await expect(cell(page, "made offline")).toBeAttached();
  await expect(page.getByRole("region", { name: /^通知/ }).getByText("in vain")).toBeVisible();
});

test("what two windows wrote offline arrives though one was closed and the table has outgrown its document", async ({
  page,
  context,
  norvane,
}) => {
  const { fill, words } = await openBoats(page, norvane);
  const other = await context.newPage();
  await other.goto(page.url());
  await openDrive(other);
  await choose(other, 1);
  await other.keyboard.type("before");
  await other.keyboard.press("Enter");
  await expect(cell(page, "before")).toBeAttached();

  norvane.link.takeDown();
  for (const [window, row, word] of [
    [other, 2, "goes on"],
    [page, 0, "closed"],
  ] as const) {
    await inFront(window);
    await choose(window, row);
    await window.keyboard.type(word);
    await window.keyboard.press("Enter");
    await expect(cell(window, word)).toBeAttached();
  }
  await copiesWritten(page);
  await page.close();
  Object.assign(LIVE_CELLS, { begins: 4, ends: 5 });
  await fill(3);
  norvane.link.restore();
  await inFront(other);
  await expect.poll(words).toEqual(["closed", "before", "goes on"]);
});
