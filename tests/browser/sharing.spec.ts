import type { Page } from "@playwright/test";
import { DOCUMENT } from "#protocol/api/document.ts";
import { RESOURCE_SHARING, RESOURCE_TRASH } from "#protocol/api/resource.ts";
import { RECORD, RECORD_COMMENT, TABLE } from "#protocol/api/table.ts";
import type { TableInfo } from "#protocol/tables/model.ts";
import { startNorvane } from "../startNorvane.ts";
import {
  expect,
  inFront,
  openAs,
  openDrive,
  openTeamDrive,
  organizationMenu,
  press,
  rename,
  test,
} from "./norvane.ts";

const textOf = (page: Page) => page.locator(".kivdoc-text");

test("a document is shared, the colleague asks to edit it, and writes as soon as that is allowed", async ({
  page,
  browser,
  norvane,
}) => {
  const { backend } = norvane;
  const team = await backend.createTeam();
  const ben = await team.add("editor");
  await rename(backend, { Ada: team.owner, Ben: ben });
  const { token } = team.owner;
  const made = await backend.request<{ document: { id: string } }>("POST", String(DOCUMENT.CREATE), {
    token,
    body: { organization_id: team.id, title: "Plan", space_id: null },
  });

  await openAs(team.owner, norvane, page);
  await openTeamDrive(page);
  await page.getByRole("row").filter({ hasText: "Plan" }).click();
  await press(page, "分享");
  await page.getByRole("searchbox", { name: "添加组织成员" }).click();
  await page.getByRole("checkbox", { name: "Ben" }).press("Space");
  await press(page, "添加");
  await expect(page.getByRole("combobox", { name: "Ben 的权限" })).toHaveText("可查看");

  const other = await startNorvane(backend);
  const theirs = await (await browser.newContext({ locale: "zh-CN" })).newPage();
  await openAs(ben, other, theirs);
  await openTeamDrive(theirs);
  await press(theirs, "通知");
  await theirs.getByRole("button", { name: /Ada 与你分享了「Plan」/ }).click();
  await expect(theirs.getByText("仅可查看")).toBeVisible();
  await press(theirs, "申请编辑");
  await expect(theirs.getByRole("button", { name: "已申请编辑" })).toBeVisible();

  await press(page, "通知");
  await page.getByRole("button", { name: /Ben 申请编辑「Plan」/ }).click();
  await press(page, "批准");
  await expect(page.getByText("已授予编辑权限")).toBeVisible();

  await expect(page.getByRole("combobox", { name: "Ben 的权限" })).toHaveText("可编辑");
  await inFront(theirs);
  await expect(textOf(theirs)).toHaveAttribute("contenteditable", "true");
  await textOf(theirs).click();
  await theirs.keyboard.type("Ben was here");
  await expect(textOf(page)).toContainText("Ben was here");
  await press(page, "移除");
  const cover = theirs.getByRole("alertdialog", { name: "您没有《Plan》的权限" });
  // nothing shines through
  await expect(cover).toHaveCSS("background-color", /^rgb\(/);

  await inFront(page);
  await page.getByRole("combobox", { name: "谁可以打开" }).click();
  await page.getByRole("option", { name: "知道链接的任何人" }).click();
  const link = page.getByRole("textbox", { name: "链接" });
  await expect(link).toBeVisible();
  expect(await (await fetch(await link.inputValue())).text()).toContain("Ben was here");
  // in another window, say
  await backend.request("DELETE", RESOURCE_SHARING.REMOVE_LINK("doc", made.data!.document.id), { token });
  await expect(link).toBeHidden();

  // the server has all that Ben wrote
  await expect(cover).not.toContainText("已保留在本地");
  await press(theirs, "申请查看");
  await press(page, "通知");
  await page.getByRole("button", { name: /Ben 申请查看「Plan」/ }).click();
  await press(page, "批准");
  await expect(theirs.getByRole("alertdialog")).toHaveCount(0);
  await expect(textOf(theirs)).toContainText("Ben was here");

  // nor does the copy on this computer, once the document lies in the trash
  await theirs.goto("about:blank");
  await backend.request("POST", RESOURCE_TRASH.kivdoc.TRASH(made.data!.document.id), { token });
  await theirs.goto(other.address());
  await openDrive(theirs);
  await expect(theirs.getByText("文档不存在或已被删除")).toBeVisible();
  await expect(textOf(theirs)).toHaveCount(0);
  await other.close();
});

test("whoever has a table's link reads it without signing in", async ({ page, browser, norvane }) => {
  const team = await norvane.backend.createTeam();
  await norvane.backend.request("POST", String(TABLE.CREATE), {
    token: team.owner.token,
    body: { organization_id: team.id, name: "Customers", space_id: null },
  });
  await openAs(team.owner, norvane, page);
  await openTeamDrive(page);
  await page.getByRole("row").filter({ hasText: "Customers" }).click();
  await press(page, "分享");
  await page.getByRole("combobox", { name: "谁可以打开" }).click();
  await page.getByRole("option", { name: "知道链接的任何人" }).click();
  await press(page, "公开");
  const link = page.getByRole("textbox", { name: "链接" });
  await expect(link).toBeVisible();
  const stranger = await (await browser.newContext()).newPage();
  await stranger.goto(await link.inputValue());
  await expect(stranger.getByRole("heading", { name: "Customers" })).toBeVisible();
});

test("whoever is mentioned in a comment finds it by the bell, and answers there", async ({
  page,
  norvane,
}) => {
  const { backend } = norvane;
  const team = await backend.createTeam();
  const ben = await team.add("editor");
  const ask = async <Data>(path: unknown, body: object): Promise<Data> =>
    (await backend.request<Data>("POST", String(path), { token: team.owner.token, body })).data!;
  const table = await ask<TableInfo>(TABLE.CREATE, { organization_id: team.id, name: "Launch plan" });
  const record = await ask<{ id: string }>(RECORD.CREATE, { table_id: table.id, fields: {} });
  await ask(RESOURCE_SHARING.INVITE("kivdata", table.id), { user_ids: [ben.id], permission: "viewer" });
  await ask(RECORD_COMMENT.CREATE(table.id, record.id), {
    body: `@${ben.user.nickname} 日期对吗？`,
    mention_user_ids: [ben.id],
  });

  await openAs(ben, norvane, page);
  await press(page, "通知");
  await page.getByRole("button", { name: /在「Launch plan」的评论中提到了你/ }).click();
  const asked = page.locator("[data-highlighted=true]");
  await expect(asked).toContainText("日期对吗？");
  await page.getByRole("button", { name: /^回复/ }).click();
  await page.keyboard.type("对的");
  await page.keyboard.press("Enter");
  await expect(page.getByRole("article").last()).toContainText("对的");
  await ask(RECORD_COMMENT.CREATE(table.id, record.id), { body: "谢谢" });
  await expect(page.getByRole("article")).toHaveText([/日期对吗/, /对的/, /谢谢/]);
});

test("a link for members leads from any browser into the window, which asks before it changes the organization", async ({
  page,
  browser,
  norvane: { backend, ...norvane },
}) => {
  const team = await backend.createTeam();
  const ask = (path: string, body: object) =>
    backend.request<{ document?: { id: string }; share?: { share_id: string } }>("POST", path, {
      token: team.owner.token,
      body,
    });
  const made = await ask(String(DOCUMENT.CREATE), {
    organization_id: team.id,
    title: "Plan",
    space_id: null,
  });
  const id = made.data!.document!.id;
  const shared = await ask(RESOURCE_SHARING.SET_LINK("doc", id), { share_type: "organization" });

  await openAs(team.owner, { backend, ...norvane }, page);
  await expect(organizationMenu(page)).toBeVisible();
  const elsewhere = await (await browser.newContext({ locale: "zh-CN" })).newPage();
  await elsewhere.goto(`${backend.url}/shared/docs/${shared.data!.share!.share_id}`);
  await press(elsewhere, "在 Norvane 中打开");
  await expect(elsewhere.getByRole("status")).toBeVisible();

  await inFront(page);
  await page.frameLocator(`iframe[src="/overlay.html"]`).getByRole("button", { name: "切换并打开" }).click();
  await expect(page.getByRole("tab", { name: "Plan" })).toHaveAttribute("aria-selected", "true");
  await expect(organizationMenu(page)).toHaveText(/Team/);
});
