import type { Page } from "@playwright/test";
import type { NorvaneBridge } from "#protocol/host/bridge.ts";
import { AUTH } from "#protocol/api/auth.ts";
import { startDemo } from "../startDemo.ts";
import {
  expect,
  hasStarted,
  inFront,
  openAs,
  organizationMenu,
  press,
  saveSession,
  screenSays,
  test,
  tourTarget,
} from "./norvane.ts";

type Window = { Norvane: NorvaneBridge };

/** The organisations that the window keeps for the next start. */
const keptOrganizations = (page: Page) =>
  page.evaluate(() => {
    const record = JSON.parse(localStorage.getItem("norvane-organization") ?? "null");
    return record?.state.organizations.length ?? 0;
  });
const isSignedIn = (page: Page) =>
  page.evaluate(async () => (await (window as unknown as Window).Norvane.auth.load()) !== null);

test("a session reaches every window, outlives a restart and ends everywhere", async ({
  norvane,
  page,
  context,
}) => {
  await page.goto(norvane.address());
  await hasStarted(page);
  const other = await context.newPage();
  await other.goto(new URL("/", page.url()).href);

  const ada = await norvane.backend.signUp();
  await saveSession(other, ada);
  await expect.poll(() => keptOrganizations(page)).toBe(1);
  await page.reload();
  await hasStarted(page);
  await other.reload();
  expect(await isSignedIn(page)).toBe(true);

  // as from another device
  await norvane.backend.request("POST", AUTH.LOGOUT, { token: ada.token });
  await expect.poll(() => isSignedIn(other)).toBe(false);
  await expect.poll(() => keptOrganizations(page)).toBe(0);
  await page.reload();
  await hasStarted(page);
  expect(await keptOrganizations(page)).toBe(0);
});

test("after a weekend, whoever signs in again finds their words and tabs in every window", async ({
  page,
  context,
}) => {
  const demo = await startDemo();
  const { person, norvane } = demo;
  const composer = (window: Page) => window.locator("[data-chat-input-textarea]");
  await page.goto(norvane.address());
  await page.getByRole("radio", { name: "对话和文件" }).click();
  await page.keyboard.press("Control+O");
  await screenSays(page, "price.test.js");
  await page.keyboard.type("README");
  await page.keyboard.press("Enter");
  await expect(page.getByRole("tab", { name: "README.md" })).toBeVisible();
  await composer(page).fill("Dear Bob, half a");
  const other = await context.newPage();
  await other.goto(new URL("/", page.url()).href);
  // each window begins a task of its own, beside the same files
  await composer(other).fill("Dear Eve, the other half");

  norvane.backend.skip(31 * 24 * 60 * 60_000);
  await other.reload();
  for (const window of [page, other]) await expect(window.getByText("登录已过期")).toBeVisible();
  await page.getByLabel("邮箱或手机号").fill(person.phone);
  await page.getByLabel("密码", { exact: true }).fill(person.password);
  await page.keyboard.press("Enter");
  await expect(composer(page)).toHaveValue("Dear Bob, half a");
  await expect(composer(other)).toHaveValue("Dear Eve, the other half");
  for (const window of [page, other])
    await expect(window.getByRole("tab", { name: "README.md" })).toBeVisible();
  await demo.close();
});

test("an owner may invite in every window, however often they switch, and leaving leads all home", async ({
  norvane,
  page,
  context,
}) => {
  test.slow();
  const { backend } = norvane;
  const ada = await backend.signUp();
  await backend.createTeam(ada);
  await backend.createTeam(ada);
  await (await backend.createTeam()).add("editor", ada);
  await openAs(ada, norvane, page);
  const other = await context.newPage();
  await other.goto(new URL("/", page.url()).href);
  const windows = [page, other];
  const enter = async (window: Page, organization: string) => {
    await organizationMenu(await inFront(window)).click();
    await window.getByRole("menuitemradio", { name: organization }).click();
    for (const one of windows) await expect(organizationMenu(one)).toContainText(organization);
  };

  await enter(page, "Team 1");
  for (const window of windows) {
    await tourTarget(await inFront(window), "me-entry").click();
    await tourTarget(window, "members-entry").click();
  }
  for (const [round, window] of [page, page, other, page, other, other].entries()) {
    await enter(window, `Team ${2 - (round % 2)}`);
    for (const one of windows) await expect(tourTarget(one, "invite-button")).toBeVisible();
  }

  await enter(other, "Team 3");
  await press(page, "基础信息");
  await page.getByRole("button", { name: /^退出组织/ }).click();
  await page.getByRole("dialog").getByRole("button", { name: "退出组织" }).click();
  for (const window of windows) await expect(organizationMenu(window)).toContainText("个人账号");
  await expect(other.getByText("已被移出")).toHaveCount(0);
});
