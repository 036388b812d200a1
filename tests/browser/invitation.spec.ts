import type { Page } from "@playwright/test";
import { ORGANIZATION, type OrganizationRecord } from "#protocol/api/organization.ts";
import { startNorvane } from "../startNorvane.ts";
import { expect, openAs, organizationMenu, press, test, tourTarget } from "./norvane.ts";

async function openMembers(page: Page, organization: string) {
  await organizationMenu(page).click();
  await page.getByRole("menuitemradio", { name: organization }).click();
  await tourTarget(page, "me-entry").click();
  await tourTarget(page, "members-entry").click();
}

test("somebody is invited, joins, gets another role, and both windows show it at once", async ({
  norvane,
  page,
  browser,
}) => {
  const { backend } = norvane;
  const [ada, bob] = [await backend.signUp(), await backend.signUp()];
  await backend.request<OrganizationRecord>("POST", ORGANIZATION.CREATE, {
    token: ada.token,
    body: { name: "Design" },
  });
  const neighbour = await startNorvane(backend);
  const theirs = await browser.newPage();
  await openAs(ada, norvane, page);
  await openAs(bob, neighbour, theirs);

  await openMembers(page, "Design");
  await press(page, "邀请成员");
  await page.getByRole("tab", { name: "手机号" }).click();
  await page.getByRole("textbox", { name: "手机号" }).fill(bob.phone);
  await press(page, "发送邀请");
  await press(page, "完成");
  await expect(page.getByText("待接受的邀请（1）")).toBeVisible();

  await press(theirs, "查看邀请");
  await theirs.getByLabel("你在组织中的昵称").fill("Bob from design");
  await press(theirs, "接受邀请");
  await press(theirs, "进入组织");
  await expect(organizationMenu(theirs)).toHaveText(/Design/);

  const row = page.getByRole("listitem").filter({ hasText: "Bob from design" });
  await expect(page.getByText("待接受的邀请（1）")).toHaveCount(0);
  await expect(row.getByText("本月已用")).toBeVisible();
  await row.getByRole("combobox", { name: "Bob from design：角色" }).click();
  await page.getByRole("option", { name: "管理员" }).click();
  await openMembers(theirs, "Design");
  await expect(theirs.getByRole("button", { name: "邀请成员" })).toBeVisible();
  await row.getByRole("button", { name: "Bob from design：更多" }).click();
  await page.getByRole("menuitem", { name: "移除" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "移除" }).click();
  await expect(organizationMenu(theirs)).toHaveText(/个人账号/);
  await neighbour.close();
});
