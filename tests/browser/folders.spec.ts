import { existsSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "@playwright/test";
import type { NorvaneBridge } from "#protocol/host/bridge.ts";
import { expect, openAs, organizationMenu, press, pressInDialog, screenSays, test } from "./norvane.ts";

test.use({ locale: "zh-CN" });

test("a workspace's folder opens only when its person says so, until they take it back", async ({
  norvane,
  page,
}) => {
  const folder = mkdtempSync(join(tmpdir(), "norvane-project-"));
  const file = join(folder, "a.txt");
  await openAs(await norvane.backend.signUp(), norvane, page);
  await expect(organizationMenu(page)).toBeVisible();

  await nameFolder(page, folder);
  await screenSays(page, folder);
  expect(await write(page, file)).toBe(false);
  // whoever was typing answers nothing by their next keys
  await page.keyboard.press("Enter");
  await page.keyboard.press("Space");
  await pressInDialog(page, "允许");
  await expect.poll(() => write(page, file)).toBe(true);
  expect(existsSync(file)).toBe(true);

  await press(page, "个人资料");
  await press(page, "本机文件夹");
  await expect(page.getByText(folder)).toBeVisible();
  await press(page, "移除");
  await expect(page.getByText("还没有文件夹")).toBeVisible();
  expect(await write(page, file)).toBe(false);
  rmSync(folder, { recursive: true });
});

test("a folder beside the workspace's own opens to its agents only when the person says so", async ({
  norvane,
  page,
}) => {
  const folder = mkdtempSync(join(tmpdir(), "norvane-beside-"));
  await openAs(await norvane.backend.signUp(), norvane, page);
  await expect(organizationMenu(page)).toBeVisible();
  const request = { spaceId: "s", path: folder };
  const open = () =>
    page.evaluate((asked) => {
      const { workspace, agentSecurity } = (window as unknown as Window).Norvane;
      return workspace
        .appendSessionAllowedPath(asked)
        .then(({ success }) => success)
        .then(async (success) => [
          success,
          (await agentSecurity.getWorkspaceSnapshot("s")).snapshot?.allowedPaths,
        ]);
    }, request);

  const refused = open();
  await screenSays(page, folder);
  await page.keyboard.press("Tab");
  await page.keyboard.press("Enter");
  expect((await refused)[0]).toBe(false);
  const allowed = open();
  await screenSays(page, folder);
  await page.keyboard.press("Tab");
  await page.keyboard.press("Tab");
  await page.keyboard.press("Enter");
  expect((await allowed)[0]).toBe(true);
  await page.evaluate(() =>
    (window as unknown as Window).Norvane.workspace.notifyPathsChanged({ spaceId: "s", workingDir: null }),
  );
  expect(await open()).toEqual([true, [folder]]);
  rmSync(folder, { recursive: true });
});

type Window = { Norvane: NorvaneBridge };

const nameFolder = (page: Page, folder: string) =>
  page.evaluate(
    (workingDir) =>
      (window as unknown as Window).Norvane.workspace.notifyPathsChanged({ spaceId: "s", workingDir }),
    folder,
  );

const write = async (page: Page, path: string) =>
  (
    await page.evaluate(
      (to) => (window as unknown as Window).Norvane.fileSystem.writeBinaryFile(to, "YQ=="),
      path,
    )
  ).success;
