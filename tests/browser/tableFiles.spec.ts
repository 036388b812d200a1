import { expect, open, test } from "./demo.ts";
import { cell, openDrive, screenSays } from "./norvane.ts";

const ORDERS = "Boat,Status,Length\nSloop,进行中,9\nKetch,已完成,long\nYawl,,12";

test("rows of a file come into a table where the person wants them, and out again as a workbook", async ({
  demo,
  page,
}) => {
  await open(page, demo);
  await openDrive(page);
  await page.getByRole("button", { name: /新建/ }).first().click();
  await page.getByRole("menuitem", { name: /表格/ }).first().click();
  const more = () => page.getByRole("button", { name: "更多" }).last().click();
  await more();
  await page.getByRole("menuitem", { name: "导入" }).click();
  const sheet = page.getByRole("dialog", { name: "导入数据" });
  await sheet
    .locator("input[type=file]")
    .setInputFiles({ name: "orders.csv", mimeType: "text/csv", buffer: Buffer.from(ORDERS) });

  const choose = async (column: string, field: string) => {
    await sheet.getByRole("combobox", { name: `「${column}」导入到` }).click();
    await page.getByRole("option", { name: field, exact: true }).click();
  };
  await choose("Boat", "名称");
  await choose("Length", "新建：数字");
  await sheet.getByRole("button", { name: "导入 3 行" }).click();
  await expect(sheet).toContainText("没有写入任何记录");
  await sheet.getByRole("button", { name: "返回修改" }).click();
  await sheet.getByText("跳过不符合字段要求的行").click();
  await sheet.getByRole("button", { name: "导入 3 行" }).click();
  await expect(sheet).toContainText("已导入 2 条记录");
  await sheet.getByRole("button", { name: "关闭" }).last().click();
  await expect(cell(page, "Length", "columnheader")).toBeAttached();
  await expect(cell(page, "Yawl")).toBeAttached();
  await expect(cell(page, "Ketch")).not.toBeAttached();

  await more();
  await page.getByRole("menuitem", { name: "导出" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "导出" }).click();
  // the host's own dialog, with the file already made
  await screenSays(page, ".xlsx");
});
