import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { SITE, type SiteRecord } from "#protocol/api/site.ts";
import { expect, open, test } from "./demo.ts";

test("a site is made in the workspace, shows each change, and opens to others by its password", async ({
  page,
  demo,
  browser,
}) => {
  await open(page, demo);
  await page.keyboard.press("Control+k");
  await page.getByRole("dialog").getByRole("combobox").fill("新建站点");
  await page.getByRole("option", { name: "新建站点" }).click();
  await page.getByRole("textbox", { name: "站点名称" }).fill("春季");
  await page.keyboard.press("Enter");
  const shown = page.frameLocator('iframe[title="春季"]').first().locator("body");
  await expect(shown).toContainText("春季");
  writeFileSync(
    join(demo.folder, "sites", "春季", "index.html"),
    "<link rel=stylesheet href=new.css><p>新的",
  );
  writeFileSync(join(demo.folder, "sites", "春季", "new.css"), "p { color: rgb(1, 2, 3) }");
  await expect(shown).toContainText("新的");

  await page.getByRole("button", { name: "发布", exact: true }).click();
  await expect(page.getByText("站点已发布")).toBeVisible();
  await page.getByRole("button", { name: "站点设置" }).click();
  await page.getByPlaceholder("设置访问密码").fill("芝麻开门");
  await page.keyboard.press("Enter");
  await expect(page.getByText("已设置密码保护")).toBeVisible();

  const address = `${SITE.LIST}?space_id=${demo.workspace.id}`;
  const { token } = demo.person;
  const { data } = await demo.norvane.backend.request<{ sites: SiteRecord[] }>("GET", address, { token });
  const visitor = await (await browser.newContext()).newPage();
  await visitor.goto(data!.sites[0]!.url!);
  await visitor.locator("input[type=password]").fill("芝麻开门");
  await visitor.keyboard.press("Enter");
  await expect(visitor.getByText("新的")).toHaveCSS("color", "rgb(1, 2, 3)");
  await visitor.context().close();
});
