import type { Page } from "@playwright/test";
import { RECORD, RECORD_COMMENT, TABLE } from "#protocol/api/table.ts";
import type { TableInfo, TableRecord } from "#protocol/tables/model.ts";
import { startNorvane } from "../startNorvane.ts";
import {
  cell,
  columnStart,
  copiesWritten,
  enterTeam,
  expect,
  inFront,
  openAs,
  openDrive,
  press,
  rename,
  test,
} from "./norvane.ts";

async function openTable(page: Page, name: string): Promise<void> {
  await openDrive(page);
  await page.getByRole("row").filter({ hasText: name }).click();
  await expect(page.locator("canvas")).toBeVisible();
}

/** Gives a cell the keyboard. */
const choose = async (page: Page, column: number, row: number) => {
  await inFront(page);
  await page
    .locator("canvas")
    .locator("..")
    .click({ position: { x: columnStart(column) + 75, y: 36 + row * 32 + 16 } });
};

test("two people edit a table at once, see each other, and lose nothing when one is without a connection", async ({
  page,
  browser,
  norvane,
}) => {
  const { backend } = norvane;
  const team = await backend.createTeam();
  const ben = await team.add("admin");
  await rename(backend, { Ada: team.owner, Ben: ben });
  const ask = <Data>(method: string, path: string, body: object) =>
    backend.request<Data>(method, path, { token: team.owner.token, body });
  const { data: table } = await ask<TableInfo>("POST", String(TABLE.CREATE), {
    organization_id: team.id,
    name: "Boats",
  });
  await ask("POST", String(RECORD.BULK_CREATE), { table_id: table!.id, records: [{}, {}, {}] });
  await ask("POST", `/context/resources/kivdata/${table!.id}/collaborators`, {
    user_ids: [ben.id],
    permission: "editor",
  });

  await openAs(team.owner, norvane, page);
  await enterTeam(page);
  await openTable(page, "Boats");
  const other = await startNorvane(backend);
  const theirs = await (await browser.newContext({ locale: "zh-CN" })).newPage();
  await openAs(ben, other, theirs);
  await press(theirs, "通知");
  await theirs.getByRole("button", { name: /Ada 与你分享了「Boats」/ }).click();
  await expect(theirs.locator("canvas [role=gridcell]").first()).toBeAttached();
  await choose(theirs, 0, 1);
  await theirs.keyboard.type("Sails");
  await theirs.keyboard.press("Enter");
  await expect(cell(page, "Sails")).toBeAttached();
  await expect(page.getByText("2 人在线")).toBeVisible();

  norvane.link.takeDown();
  await choose(page, 0, 0);
  await page.keyboard.type("offline");
  await page.keyboard.press("Enter");
  await press(page, "添加记录");
  await page.keyboard.type("made offline");
  await page.keyboard.press("Enter");
  await expect(cell(page, "made offline")).toBeAttached();
  await expect(page.getByText("连接已断开", { exact: true })).toBeVisible();
  await expect(cell(theirs, "offline")).toHaveCount(0);
  // what the server lacks is on this computer's disk
  await page.reload();
  norvane.link.restore();
  await openDrive(page);
  await inFront(theirs);
  await expect(cell(theirs, "offline")).toHaveCount(1);
  await expect(cell(theirs, "made offline")).toHaveCount(1);
  await inFront(page);
  await expect(cell(page, "made offline")).toHaveCount(1);
  await expect(page.getByText("2 人在线")).toBeVisible();

  // who loses the right in the middle of a word learns that it isn't saved, and still has it
  await choose(theirs, 0, 2);
  await theirs.keyboard.type("half a ");
  const share = (permission: string) =>
    backend.request("PATCH", `/context/resources/kivdata/${table!.id}/collaborators/${ben.id}`, {
      token: team.owner.token,
      body: { permission },
    });
  await share("viewer");
  await expect(theirs.getByText("仅可查看")).toBeVisible();
  await theirs.keyboard.type("word");
  await theirs.keyboard.press("Enter");
  await expect(theirs.getByRole("region", { name: /^通知/ }).getByText("half a word")).toBeVisible();
  await expect(cell(theirs, "half a word")).toHaveCount(0);

  // so does who wrote without a connection while it was taken from them
  await share("editor");
  await expect(theirs.getByText("仅可查看", { exact: true })).toHaveCount(0);
  await expect(page.getByText("2 人在线")).toBeVisible();
  other.link.takeDown();
  await choose(theirs, 0, 2);
  await theirs.keyboard.type("on a train");
  await theirs.keyboard.press("Enter");
  await expect(theirs.getByText("连接已断开", { exact: true })).toBeVisible();
  await share("viewer");
  other.link.restore();
  await expect(theirs.getByRole("region", { name: /^通知/ }).getByText("on a train")).toBeVisible();

  // and what somebody writes as their table goes to the trash stays in sight
  await share("editor");
  await expect(theirs.getByText("仅可查看", { exact: true })).toHaveCount(0);
  await choose(theirs, 0, 2);
  await theirs.keyboard.type("written ");
  await backend.request("POST", `/kivdata/tables/${table!.id}/trash`, { token: team.owner.token });
  await expect(theirs.getByText("此表格已在回收站中")).toBeVisible();
  await theirs.keyboard.type("too late");
  await theirs.keyboard.press("Enter");
  await expect(theirs.getByRole("region", { name: /^通知/ }).getByText("written too late")).toBeVisible();
  // once it is back, both are in it again
  await backend.request("POST", `/kivdata/tables/${table!.id}/restore-from-trash`, {
    token: team.owner.token,
  });
  await expect(theirs.getByText("此表格已在回收站中")).toHaveCount(0);
  await inFront(page);
  await page.getByRole("row").filter({ hasText: "Boats" }).click();
  await expect(page.getByText("2 人在线")).toBeVisible();
  await expect(page.getByText("此表格已在回收站中")).toHaveCount(0);
  await theirs.getByTitle("关闭标签").last().click();
  await expect(page.getByText("2 人在线")).toHaveCount(0);
  await other.close();
});

test("a row that a closed window made without a connection comes by another one that shows the same table", async ({
  page,
  context,
  norvane,
}) => {
  const { backend, link } = norvane;
  const team = await backend.createTeam();
  const { token } = team.owner;
  const { data: table } = await backend.request<TableInfo>("POST", String(TABLE.CREATE), {
    token,
    body: { organization_id: team.id, name: "Boats" },
  });
  const words = async () => {
    const { data } = await backend.request<{ records: TableRecord[] }>("GET", RECORD.LIST(table!.id), {
      token,
    });
    return data!.records.flatMap(({ fields }) => Object.values(fields));
  };
  const make = async (name: string) => {
    await press(page, "添加记录");
    await page.keyboard.type(name);
    await page.keyboard.press("Enter");
  };

  await openAs(team.owner, norvane, page);
  await enterTeam(page);
  await openTable(page, "Boats");
  const other = await context.newPage();
  await other.goto(page.url());
  await openDrive(other);
  await expect(other.locator("canvas")).toBeVisible();
  await inFront(page);
  await make("before");
  await expect(cell(other, "before")).toBeAttached();

  link.takeDown();
  await make("made offline");
  await expect(cell(page, "made offline")).toBeAttached();
  await copiesWritten(page);
  await page.close();
  link.restore();
  await inFront(other);
  await expect(cell(other, "made offline")).toBeAttached();
  await expect.poll(words).toEqual(["before", "made offline"]);
});

test("what somebody says about a record while others are without a connection shows once they are back", async ({
  page,
  norvane,
}) => {
  const { backend, link } = norvane;
  const team = await backend.createTeam();
  const { token } = team.owner;
  const ask = <Data>(path: string, body: object) => backend.request<Data>("POST", path, { token, body });
  const { data: table } = await ask<TableInfo>(String(TABLE.CREATE), {
    organization_id: team.id,
    name: "Boats",
  });
  const { data: made } = await ask<{ records: TableRecord[] }>(String(RECORD.BULK_CREATE), {
    table_id: table!.id,
    records: [{}],
  });
  const say = (body: string) => ask(RECORD_COMMENT.CREATE(table!.id, made!.records[0]!.id), { body });

  await openAs(team.owner, norvane, page);
  await enterTeam(page);
  await openTable(page, "Boats");
  await expect(page.locator("canvas [role=gridcell]").first()).toBeAttached();
  await choose(page, 0, 0);
  await page.keyboard.press("Shift+F10");
  await page.getByRole("menuitem", { name: "评论" }).click();
  const comments = page.getByRole("region", { name: "评论" });
  await say("Heard");
  await expect(comments.getByText("Heard")).toBeVisible();

  link.takeDown();
  await expect(page.getByText("连接已断开", { exact: true })).toBeVisible();
  await say("Missed");
  link.restore();
  await expect(comments.getByText("Missed")).toBeVisible();
});
