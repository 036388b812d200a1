import { chmodSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { startPlanService } from "../models/planService.ts";
import { startDemo } from "../startDemo.ts";
import { composer, open } from "./demo.ts";
import { expect, press, test } from "./norvane.ts";

test("a person signs in to their own plan, and an agent works with its model", async ({ page }) => {
  const service = await startPlanService();
  // the system's way to the person's own browser, in which they say yes
  const folder = mkdtempSync(join(tmpdir(), "norvane-browser-"));
  const opener = join(folder, "xdg-open");
  writeFileSync(opener, `#!${process.execPath}\nfetch(process.argv[2]);\n`);
  chmodSync(opener, 0o755);
  const { PATH } = process.env;
  process.env.PATH = folder + delimiter + PATH;
  const demo = await startDemo({ settings: service.settings });
  await open(page, demo);
  await page.getByRole("combobox", { name: /^模型：/ }).click();
  await press(page, "连接模型服务");
  await press(page, "ChatGPT（Codex 登录）");
  await press(page, "在浏览器中登录");
  await expect(page.getByText("已连接 ChatGPT")).toBeVisible();
  await expect(page.getByText("GPT Plan", { exact: true })).toBeVisible();
  await press(page, "返回任务");
  await page.getByRole("combobox", { name: /^模型：/ }).click();
  await page.getByRole("option", { name: /GPT Plan/ }).click();
  await composer(page).fill("Hello");
  await composer(page).press("Enter");
  await expect(page.getByText("From your plan.")).toBeVisible();
  // the conversation keeps it, though no server knows of it
  await page.reload();
  await expect(page.getByRole("combobox", { name: "模型：GPT Plan" })).toBeVisible();
  expect(demo.models.requests).toHaveLength(0);

  process.env.PATH = PATH;
  await demo.close();
  await service.close();
  rmSync(folder, { recursive: true });
});
