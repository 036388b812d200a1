import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "@playwright/test";
import { ORGANIZATION } from "#protocol/api/organization.ts";
import { RESOURCE_TRASH } from "#protocol/api/resource.ts";
import { expect, open, test } from "./demo.ts";

/** Presses an entry of "New" that asks for files, and gives it these. */
async function choose(page: Page, entry: string, files: string | { name: string; text: string }[]) {
  await page.getByRole("button", { name: "新建" }).last().click();
  const asked = page.waitForEvent("filechooser");
  await page.getByRole("menuitem", { name: entry }).click();
  const given =
    typeof files === "string"
      ? files
      : files.map(({ name, text }) => ({ name, mimeType: "text/plain", buffer: Buffer.from(text) }));
  await (await asked).setFiles(given);
}

test("a list becomes a table in the open folder, and a chosen folder comes with those in it", async ({
  page,
  demo,
}) => {
  await open(page, demo);
  await page.getByRole("button", { name: "云文档", exact: true }).click();
  await choose(page, "导入并编辑…", [
    { name: "名单.csv", text: "姓名,城市\n李雷,杭州\n" },
    { name: "影片.mov", text: "x" },
  ]);
  await expect(page.getByText("不支持的文件类型")).toBeVisible();
  await expect(page.getByRole("tab", { name: "名单" })).toHaveAttribute("aria-selected", "true");
  // the cells are painted; what reads them aloud finds them here
  await expect(page.getByText("李雷").first()).toBeAttached();

  await page.getByRole("tab", { name: "云文档" }).click();
  const folder = join(mkdtempSync(join(tmpdir(), "norvane-folder-")), "合同");
  mkdirSync(join(folder, "旧"), { recursive: true });
  for (const path of ["a.txt", "b.txt", "旧/c.txt"]) writeFileSync(join(folder, path), path);
  await choose(page, "上传文件夹…", folder);
  await expect(page.getByText("「合同」：成功 3，失败 0，跳过 0")).toBeVisible();
  await expect(page.getByRole("row").filter({ hasText: "合同" })).toContainText("3 项");
  rmSync(join(folder, ".."), { recursive: true });
});

test("a file whose document lies in the trash brings that back, in place of a second one", async ({
  page,
  demo,
}) => {
  await open(page, demo);
  await page.getByRole("button", { name: "云文档", exact: true }).click();
  await choose(
    page,
    "上传文件…",
    join(import.meta.dirname, "../../backend/docs/transfer/samples/worksheet.docx"),
  );
  await page.getByRole("row").filter({ hasText: "worksheet.docx" }).dblclick();
  const edit = page.getByRole("button", { name: "在 Norvane文档中编辑" });
  await edit.click();
  await expect(page.locator(".ProseMirror")).toBeVisible();

  const { organization_id } = demo.workspace;
  const ask = <Data>(method: string, path: string) =>
    demo.norvane.backend.request<Data>(method, path, { token: demo.person.token });
  const address = `${ORGANIZATION.CONTEXT_ITEMS(organization_id)}?item_type=kivdoc`;
  const documents = async () => (await ask<{ items: { resource_id: string }[] }>("GET", address)).data!.items;
  const [made] = await documents();
  await ask("POST", RESOURCE_TRASH.kivdoc.TRASH(made!.resource_id));
  expect(await documents()).toEqual([]);

  await page.getByRole("tab", { name: "worksheet.docx" }).click();
  await edit.click();
  await page.getByRole("button", { name: "恢复并编辑" }).click();
  await expect.poll(documents).toMatchObject([{ resource_id: made!.resource_id }]);
  await expect(page.locator(".ProseMirror")).toBeVisible();
});
