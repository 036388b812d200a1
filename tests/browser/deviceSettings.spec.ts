import { composer, expect, open, test } from "./demo.ts";

test("people see what Norvane keeps on their computer, clear it, and keep their own things", async ({
  page,
  demo,
}) => {
  await open(page, demo);
  await page.evaluate(
    async ([spaceId, url]) => {
      await window.Norvane!.browserEnv!.bindSpace!({ spaceId: spaceId!, name: "客户" });
      const size = { width: 400, height: 300, scale: 1 };
      await window.Norvane!.browserView!.open!({ viewId: "one", spaceId: spaceId!, url: url!, ...size });
    },
    [demo.workspace.id, demo.norvane.backend.url],
  );
  await composer(page).fill("还没写完");
  await page.getByRole("button", { name: "个人资料" }).click();
  const settings = page.getByRole("navigation", { name: "设置" });
  await settings.getByRole("button", { name: "本机存储" }).click();
  await expect(page.getByText(/Norvane 在这台电脑上占用了/)).toBeVisible();
  await expect(page.getByRole("region", { name: "未保存的草稿" })).toContainText("未发送的消息和评论");

  await page.getByRole("button", { name: "删除：客户" }).click();
  const dialog = page.getByRole("dialog");
  const confirm = dialog.getByRole("button", { name: "确认删除" });
  await expect(confirm).toBeDisabled();
  await dialog.getByRole("textbox").fill("客户");
  await dialog.getByRole("checkbox").click();
  await confirm.click();
  await expect(page.getByText(/^已释放/)).toBeVisible();
  await expect(page.getByRole("button", { name: "删除：客户" })).toHaveCount(0);

  await settings.getByRole("button", { name: "返回任务" }).click();
  await expect(composer(page)).toHaveValue("还没写完");
});

test("larger text and a green frame stay over a start, on every screen", async ({ page, demo }) => {
  await open(page, demo);
  const size = () => composer(page).evaluate((field) => parseFloat(getComputedStyle(field).fontSize));
  const usual = await size();
  await page.getByRole("button", { name: "个人资料" }).click();
  await page.getByRole("navigation", { name: "设置" }).getByRole("button", { name: "外观与语言" }).click();
  await page.getByRole("radio", { name: "大" }).click();
  await page.getByRole("radio", { name: "绿色" }).click();
  await page.reload();
  await expect(page.getByRole("radio", { name: "绿色" })).toBeChecked();
  await page.getByRole("button", { name: "返回任务" }).click();
  await expect(composer(page)).toBeVisible();
  expect(await size()).toBeGreaterThan(usual);
  await expect(page.locator("html")).toHaveAttribute("data-sidebar-theme", "forest");
});
