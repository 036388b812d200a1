import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { composer, expect, open, test } from "./demo.ts";

test("a conversation goes on in a copy, and its workspace's files are kept on a press", async ({
  page,
  context,
  demo,
}) => {
  demo.models.play(() => [{ text: "Here is an answer." }]);
  await open(page, demo);
  await composer(page).fill("Think of something");
  await composer(page).press("Enter");
  const answer = page.getByText("Here is an answer.");
  await expect(answer).toBeVisible();

  const rows = page.getByRole("button", { name: "A scripted task" });
  await page.getByRole("button", { name: "导入数据" }).click();
  await rows.first().click({ button: "right" });
  await page.getByRole("menuitem", { name: "分叉对话" }).click();
  await expect(rows).toHaveCount(2);
  await expect(answer).toBeVisible();
  await composer(page).fill("Go on");
  await composer(page).press("Enter");
  await expect(answer).toHaveCount(2);
  // the first one stays above, and can be referred to from its fork
  await rows.first().click();
  await expect(answer).toHaveCount(1);
  await context.grantPermissions(["clipboard-read", "clipboard-write"]);
  await rows.first().click({ button: "right" });
  await page.getByRole("menuitem", { name: "复制引用" }).click();
  await rows.nth(1).click();
  await composer(page).press("ControlOrMeta+V");
  await expect(page.getByRole("button", { name: "移除：A scripted task" })).toBeVisible();
  await expect(composer(page)).toHaveValue("");

  await page.getByText(demo.workspace.name).first().click({ button: "right" });
  await page.getByRole("menuitem", { name: "保存文件快照" }).click();
  await expect(page.getByText("快照已保存")).toBeVisible();
  const [kept, later] = ["package.json", "later.txt"].map((name) => join(demo.folder, name));
  const before = readFileSync(kept!, "utf8");
  writeFileSync(kept!, "{}");
  writeFileSync(later!, "");
  await page.getByText(demo.workspace.name).first().click({ button: "right" });
  await page.getByRole("menuitem", { name: "工作空间快照" }).click();
  const snapshot = page.getByRole("listitem").filter({ hasText: "手动快照" });
  // what was just told stands beside the sheet, whose title it would hide
  const [notice, sheet] = [page.getByText("快照已保存"), page.getByRole("dialog")];
  const title = (await sheet.getByRole("heading").first().boundingBox())!;
  const told = (await notice.boundingBox())!;
  expect(told.x + told.width).toBeLessThan(title.x);
  await snapshot.getByRole("button", { name: "恢复文件" }).click();
  await page.getByRole("checkbox", { name: "later.txt" }).click();
  await page.getByRole("button", { name: "恢复文件" }).click();
  await expect.poll(() => readFileSync(kept!, "utf8")).toBe(before);
  expect(existsSync(later!)).toBe(true);
  await page.getByRole("button", { name: "撤销", exact: true }).click();
  await expect.poll(() => readFileSync(kept!, "utf8")).toBe("{}");
  await snapshot.getByRole("button", { name: "查看对话" }).click();
  await expect(page.getByRole("dialog")).toBeHidden();
});
