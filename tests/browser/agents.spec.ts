import type { Page } from "@playwright/test";
import { composer, expect, open, test as demoTest } from "./demo.ts";
import { startNorvane } from "../startNorvane.ts";
import { enterTeam, inFront, openAs, press, test } from "./norvane.ts";

async function openAgents(page: Page): Promise<void> {
  await enterTeam(page);
  await press(page, "AI 分身");
}

const row = (page: Page, name: string) =>
  page.getByTestId("sidebar-agents-panel").getByRole("button", { name: new RegExp(`^${name}`) });
const heading = (page: Page) => page.getByRole("main").getByRole("heading", { level: 2 });

test("somebody makes an agent, which colleagues see at once; it rests and comes back as it was", async ({
  page,
  browser,
  norvane,
}) => {
  const team = await norvane.backend.createTeam();
  const ben = await team.add("viewer");
  await openAs(team.owner, norvane, page);
  await openAgents(page);
  const other = await startNorvane(norvane.backend);
  const theirs = await (await browser.newContext({ locale: "zh-CN" })).newPage();
  await openAs(ben, other, theirs);
  await openAgents(theirs);
  await expect(theirs.getByTestId("sidebar-agents-create-button")).toBeDisabled();

  await press(page, "开新分身");
  await page.getByRole("button", { name: /^记账/ }).click();
  await page.getByRole("textbox", { name: "名称" }).fill("Ledger");
  await press(page, "创建");
  await expect(heading(page)).toHaveText("Ledger");

  // what holds for everybody, a viewer reads; what they ask of it themselves, nobody else does
  await inFront(theirs);
  await row(theirs, "Ledger").click();
  await expect(theirs.getByText(/金额精确到分/)).toBeVisible();
  await expect(theirs.getByRole("button", { name: "编辑" })).toHaveCount(1);
  await press(theirs, "编辑");
  await theirs.getByRole("textbox", { name: "只对我" }).fill("Call me Ben");
  // not saved yet, and still there
  await theirs.reload();
  await press(theirs, "AI 分身");
  await expect(row(theirs, "Ledger")).toContainText("未保存");
  await row(theirs, "Ledger").click();
  await press(theirs, "保存规则");
  await expect(row(theirs, "Ledger")).not.toContainText("未保存");

  await inFront(page);
  await expect(page.getByText("Call me Ben")).toHaveCount(0);
  await press(page, "更多操作");
  await page.getByRole("menuitem", { name: "停用 AI 分身" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "停用" }).click();
  await expect(row(page, "Ledger")).toHaveCount(0);
  await expect(row(theirs, "Ledger")).toHaveCount(0);
  await press(page, "已停用");
  await press(page, "恢复");
  await expect(heading(page)).toHaveText("Ledger");
  await expect(row(theirs, "Ledger")).toHaveCount(1);
  await other.close();
});

demoTest("an agent does what its page and its workspace allow, and no more", async ({ page, demo }) => {
  await open(page, demo);
  await press(page, "AI 分身");
  await page.getByRole("combobox", { name: "运行命令" }).click();
  await page.getByRole("option", { name: "从不" }).click();
  await expect(page.getByRole("combobox", { name: "运行命令" })).toHaveText("从不");
  await press(page, "新建任务");
  await expect(composer(page)).toBeFocused();
  await page.keyboard.type("Find the bug");
  await page.keyboard.press("Enter");
  await expect
    .poll(() => JSON.stringify(demo.models.requests.at(-1)?.body.messages), { timeout: 30_000 })
    .toContain("You may never do this");

  await press(page, "AI 分身");
  await expect(page.getByRole("region", { name: "最近任务" })).toContainText("Shop");

  await press(page, "新建任务");
  await page.getByText("Shop", { exact: true }).first().click({ button: "right" });
  await page.getByRole("menuitem", { name: "工作空间设置…" }).click();
  const sheet = page.getByRole("dialog");
  await sheet.getByRole("combobox", { name: "工作空间设置" }).click();
  await page.getByRole("option", { name: "现场规则" }).click();
  await sheet.getByRole("textbox", { name: "现场规则" }).fill("Write British English.");
  // it covers no other part of the window, and waits there with what is written
  await press(page, "AI 分身");
  await expect(sheet).toBeHidden();
  await page.getByRole("navigation").getByRole("button", { name: /^任务/ }).click();
  await expect(sheet.getByRole("textbox", { name: "现场规则" })).toHaveValue("Write British English.");
  // the conversation beside it goes on
  await composer(page).fill("Hello");
  await sheet.getByRole("button", { name: "保存" }).click();
  await expect(sheet.getByRole("status")).toHaveText("规则已保存");
  await composer(page).press("Enter");
  await expect
    .poll(() => JSON.stringify(demo.models.requests.at(-1)?.body.messages[0]), { timeout: 30_000 })
    .toContain("Write British English.");
});
