import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { Page } from "@playwright/test";
import type { Demo } from "../startDemo.ts";
import { expect, open, test } from "./demo.ts";
import { press } from "./norvane.ts";

const row = (page: Page, name: string) =>
  page.getByRole("treeitem").and(page.getByTitle(name, { exact: true }));
const unsaved = (page: Page, name: string) => row(page, name).getByRole("img", { name: "有未保存改动" });

async function openFolder(page: Page, demo: Demo) {
  mkdirSync(join(demo.folder, "docs"));
  mkdirSync(join(demo.folder, "src"));
  await open(page, demo);
  // the files have the whole window
  await page.getByRole("radio").last().click();
  await press(page, "Shop的目录");
  await expect(row(page, "docs")).toBeVisible();
}

test("a folder's tab shows what happens on the disk, and comes back after a reload as it was", async ({
  page,
  demo,
}) => {
  await openFolder(page, demo);
  writeFileSync(join(demo.folder, "docs", "plan.md"), "# A plan");
  await row(page, "docs").click();
  await row(page, "plan.md").click();
  await expect(page.getByRole("heading", { name: "A plan" })).toBeVisible();
  writeFileSync(join(demo.folder, "docs", "second.md"), "");
  await expect(row(page, "second.md")).toBeVisible();
  rmSync(join(demo.folder, "docs", "second.md"));
  await expect(row(page, "second.md")).toBeHidden();

  await page.reload();
  await expect(row(page, "plan.md")).toHaveAttribute("aria-selected", "true");
  await expect(page.getByRole("heading", { name: "A plan" })).toBeVisible();

  renameSync(demo.folder, `${demo.folder}-moved`);
  await expect(page.getByText("目录不可访问")).toBeVisible();
  renameSync(`${demo.folder}-moved`, demo.folder);
  await expect(row(page, "plan.md")).toBeVisible();
});

test("people make, rename, move and delete files by keyboard and by mouse", async ({ page, demo }) => {
  process.env["XDG_DATA_HOME"] = join(dirname(demo.folder), "data");
  const isThere = (...path: string[]) => expect.poll(() => existsSync(join(demo.folder, ...path)));
  await openFolder(page, demo);
  await press(page, "新建文件");
  await page.getByRole("textbox", { name: "文件名" }).fill("price.js");
  await page.keyboard.press("Enter");
  await expect(page.getByText("此名称已存在")).toBeVisible();
  await page.getByRole("textbox", { name: "文件名" }).fill("draft.md");
  await page.keyboard.press("Enter");
  await expect(row(page, "draft.md")).toHaveAttribute("aria-selected", "true");

  const tree = page.getByRole("tree");
  await tree.press("Shift+F10");
  await page.getByRole("menuitem", { name: "重命名" }).press("Enter");
  await expect(page.getByRole("textbox", { name: "文件名" })).toBeFocused();
  await page.keyboard.type("notes");
  await page.keyboard.press("Enter");
  await isThere("notes.md").toBe(true);
  await expect(row(page, "notes.md")).toHaveAttribute("aria-selected", "true");

  await tree.press("ControlOrMeta+x");
  await tree.press("Home");
  await tree.press("ControlOrMeta+v");
  await isThere("docs", "notes.md").toBe(true);
  await tree.press("ArrowRight");
  // for a moment it may show in both places
  const levels = () => row(page, "notes.md").evaluateAll((rows) => rows.map(({ ariaLevel }) => ariaLevel));
  await expect.poll(levels).toEqual(["2"]);
  await row(page, "notes.md").dragTo(row(page, "src"));
  await isThere("src", "notes.md").toBe(true);
  await expect(row(page, "notes.md")).toBeHidden();

  await row(page, "src").click();
  await row(page, "notes.md").click({ button: "right" });
  await page.getByRole("menuitem", { name: "删除" }).click();
  await press(page, "删除");
  await isThere("src", "notes.md").toBe(false);
  await expect(row(page, "notes.md")).toBeHidden();
});

test("what isn't saved goes along with a file that gets another name, and is asked about before its folder closes", async ({
  page,
  demo,
}) => {
  await openFolder(page, demo);
  await row(page, "price.js").click();
  const text = page.locator(".cm-content");
  await text.click();
  await page.keyboard.press("ControlOrMeta+End");
  await page.keyboard.type("// more");
  await expect(unsaved(page, "price.js")).toBeVisible();
  const tab = page.getByRole("tab", { name: "shop" });
  await expect(tab.getByRole("img", { name: "有未保存改动" })).toBeVisible();
  await page.getByRole("tree").press("F2");
  await page.getByRole("textbox", { name: "文件名" }).fill("cost.js");
  await page.keyboard.press("Enter");
  await expect(unsaved(page, "cost.js")).toBeVisible();
  await expect(text).toContainText("// more");

  await row(page, "README.md").click();
  await page.getByRole("tab", { name: "shop" }).press("Delete");
  await expect(page.getByRole("dialog")).toContainText("cost.js");
  await press(page, "保存并继续");
  await expect.poll(() => readFileSync(join(demo.folder, "cost.js"), "utf8")).toContain("// more");
  await expect(page.getByRole("tab")).toHaveCount(0);
});
