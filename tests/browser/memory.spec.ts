import type { Page } from "@playwright/test";
import { AUTH, type LoginResult } from "#protocol/api/auth.ts";
import { type ModelRequest, textOf } from "../models/scriptedServer.ts";
import { startNorvane } from "../startNorvane.ts";
import { composer, expect, open, test } from "./demo.ts";
import { inFront, openAs, press } from "./norvane.ts";

const MINUTE = 60_000;
const memory = (page: Page) => page.getByRole("region", { name: "记忆" });
const row = (page: Page, text: string) => memory(page).getByRole("listitem").filter({ hasText: text });

test("an agent learns who its person is, who corrects it on one device and has it forgotten on another", async ({
  page,
  browser,
  demo,
}) => {
  const { backend } = demo.norvane;
  const heard = new Array<string>();
  let agentId = "";
  demo.models.play(({ messages, stream }: ModelRequest) => {
    const last = textOf(messages.at(-1)!.content);
    if (stream) {
      heard.push(last);
      [, agentId = agentId] = /resource\/agent\/([\w-]+)/.exec(textOf(messages[0]!.content)) ?? [];
      return [
        {
          text:
            agentId && heard.length === 1
              ? `Switch it on: [Memory](norvane://resource/agent/${agentId})`
              : "All right.",
        },
      ];
    }
    const quote = "I run a boat yard";
    const note = { type: "about_you", content: "Ada runs a boat yard.", quote, importance: 4 };
    return [{ text: JSON.stringify({ notes: last.includes(quote) ? [note] : [] }) }];
  });
  const say = async (words: string) => {
    await press(page, "任务");
    await page.getByRole("button", { name: /^新建任务/ }).click();
    await composer(page).fill(words);
    await composer(page).press("Enter");
    await expect(page.getByText(/All right|Switch it on/)).toBeVisible();
  };
  await open(page, demo);

  // the agent itself leads to the switch
  await say("Remember me");
  await page.getByRole("link", { name: "Memory" }).click();
  await memory(page).getByRole("switch").click();
  await expect(memory(page).getByText("Pellor 还在认识你")).toBeVisible();

  await say("I run a boat yard");
  backend.skip(31 * MINUTE);
  // which is longer than a sign-in lasts without being renewed
  await page.reload();
  await say("Good morning");
  await press(page, "AI 分身");
  await memory(page).getByRole("tab", { name: "全部记录" }).click();
  await expect(row(page, "Ada runs a boat yard.")).toBeVisible();
  // an agent goes on without its notes rather than wait for them
  await expect(async () => {
    await say("Which boats?");
    expect(heard.at(-1)).toMatch(
      /<context type="memory">\n.*allow nothing\.\n- \[\d+\] .*Ada runs a boat yard\./,
    );
  }).toPass();

  const other = await startNorvane(backend);
  const second = await (await browser.newContext({ locale: "zh-CN" })).newPage();
  const { phone: username, password } = demo.person;
  const again = await backend.request<LoginResult>("POST", AUTH.LOGIN, {
    body: { username, password, remember_me: false },
  });
  await openAs({ ...demo.person, ...again.data! }, other, second);
  await press(second, "AI 分身");
  await memory(second).getByRole("tab", { name: "全部记录" }).click();

  await inFront(page);
  await press(page, "AI 分身");
  await memory(page).getByRole("tab", { name: "全部记录" }).click();
  await row(page, "boat yard").hover();
  await row(page, "boat yard").getByRole("button", { name: "纠正" }).click();
  await memory(page).getByRole("textbox", { name: "纠正" }).fill("Ada sells boats.");
  await press(page, "保存");

  await inFront(second);
  await row(second, "Ada sells boats.").hover();
  await row(second, "Ada sells boats.").getByRole("button", { name: "忘记" }).click();
  await second.getByRole("dialog").getByRole("button", { name: "忘记" }).click();
  await inFront(page);
  await expect(row(page, "boats")).toHaveCount(0);
  await expect(memory(page).getByText("这个 AI 分身还没有记忆记录")).toBeVisible();
  await other.close();
});
