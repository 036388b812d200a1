import type { Page } from "@playwright/test";
import { IM } from "#protocol/api/im.ts";
import { GATEWAY_MESSAGE, GATEWAY_PATH } from "#protocol/gateway.ts";
import { newId } from "#protocol/ids.ts";
import { IM_PATH } from "#protocol/im.ts";
import { enterTeam, expect, openAs, test } from "./norvane.ts";

/** The longest wait between two attempts, after a short interruption. */
const COMES_BACK_MS = 15_000;

test("a window says when it is cut off, and comes back by itself with what it missed", async ({
  norvane,
  page,
}) => {
  const { backend, link } = norvane;
  const team = await backend.createTeam();
  const [ada, ben] = [team.owner, await team.add("editor")];
  const { data: talk } = await backend.request<{ conversation_id: string }>("POST", IM.DIRECT, {
    token: ben.token,
    body: { organization_id: team.id, user_id: ada.id },
  });
  const signIns = countSignIns(page);
  await openAs(ada, norvane, page);
  await enterTeam(page);

  const indicator = page.getByRole("button", { name: /^连接状态/ });
  await indicator.click();
  await expectConnected(page);
  await page.keyboard.press("Escape");

  link.takeDown();
  await expect(indicator).toHaveText("Agent 服务连接已断开，正在尝试重连...");
  await backend.request("POST", IM.SEND(talk!.conversation_id), {
    token: ben.token,
    body: { client_request_id: newId(), content: "Are you back?" },
  });
  await page.getByRole("button", { name: "手动重连" }).click();
  await expect(page.getByText("重连失败，请稍后重试")).toBeVisible();
  link.restore();
  await expect(page.getByRole("button", { name: /^消息/ })).toContainText("1", { timeout: COMES_BACK_MS });
  await expect(indicator).toHaveText("", { timeout: COMES_BACK_MS });

  await indicator.click();
  for (const interrupt of [backend.crash, () => backend.skip(31 * 60_000)]) {
    const before = signIns();
    const messages = page.waitForEvent("websocket", (socket) => socket.url().endsWith(IM_PATH));
    await interrupt();
    await messages;
    await expect.poll(signIns).toBeGreaterThan(before);
    await expectConnected(page);
  }
});

/** Counts sign-ins at the gateway, where a renewed token also counts on the connection that stands. */
function countSignIns(page: Page): () => number {
  let count = 0;
  page.on("websocket", (socket) => {
    if (!socket.url().endsWith(GATEWAY_PATH)) return;
    socket.on("framesent", ({ payload }) => {
      if (JSON.parse(String(payload)).type === GATEWAY_MESSAGE.AUTH) count++;
    });
  });
  return () => count;
}

async function expectConnected(page: Page): Promise<void> {
  await expect(page.getByText("本地 Agent 网关就绪")).toBeVisible();
  await expect(page.getByText("消息服务已连接")).toBeVisible();
}
