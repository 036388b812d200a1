import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "@playwright/test";
import { startService } from "../connectors/service.ts";
import { MCP_CONNECTION } from "#protocol/api/connector.ts";
import { composer, open, test as demoTest } from "./demo.ts";
import { enterTeam, expect, openAs, press, test } from "./norvane.ts";

/** Connects the shop for Pellor, who does the tasks. */
async function connectShop(page: Page, shop: object) {
  await press(page, "Skill");
  await page.getByRole("tab", { name: "连接器" }).click();
  await press(page, "按配置添加");
  const configuration = { mcpServers: { shop } };
  await page.getByRole("textbox", { name: "JSON 配置" }).fill(JSON.stringify(configuration));
  await press(page, "添加");
  const agents = page.getByRole("dialog", { name: /给哪些 Agent 用/ });
  await agents.getByRole("checkbox", { name: "Pellor" }).click();
  await agents.getByRole("button", { name: "保存" }).click();
}

demoTest(
  "a service's tools come by its configuration, belong to an agent, and are asked about one by one",
  async ({ page, demo }) => {
    const service = await startService();
    await open(page, demo);
    await connectShop(page, { url: service.url, headers: { "X-Key": "sk-0123456789" } });

    await press(page, "shop");
    const sheet = page.getByRole("dialog", { name: "shop", exact: true });
    await sheet.getByRole("button", { name: "编辑" }).click();
    await expect(page.getByRole("textbox", { name: "JSON 配置" })).toHaveValue(/"X-Key": "••••6789"/);
    await press(page, "保存");
    await expect(sheet).toContainText("refund");
    await page.keyboard.press("Escape");

    await press(page, "AI 分身");
    const tools = page.getByRole("region", { name: "工具" });
    await expect(tools.getByRole("switch", { name: "shop" })).toBeChecked();
    await press(page, "任务");
    await page.getByRole("button", { name: /^新建任务/ }).click();
    demo.models.play([
      [{ call: "shop__refund", input: { order: "7" } }],
      [{ text: "The money is on its way." }],
    ]);
    const allow = page.getByRole("button", { name: "允许", exact: true });
    await page.addLocatorHandler(allow, () => allow.click(), { noWaitAfter: true });
    await composer(page).fill("Refund order 7");
    await page.keyboard.press("Enter");
    await expect(page.getByText("The money is on its way.")).toBeVisible();
    const asked = service.requests.filter(({ body }) => body.includes("tools/call"));
    expect(asked.map(({ headers }) => headers["x-key"])).toEqual(["sk-0123456789"]);
    service.close();
  },
);

demoTest(
  "what a service draws shows in the conversation, as large as it was made, and its records as a table",
  async ({ page, demo }) => {
    const drawn = Promise.withResolvers<void>();
    const picture = await page.screenshot({ clip: { x: 0, y: 0, width: 1200, height: 700 } });
    const orders = [
      { order: "A 7", paid: true, total: 12.5 },
      { order: "A 8", paid: false, total: 3 },
    ];
    const service = await startService({
      answers: {
        generate_image: async () => {
          await drawn.promise;
          return [{ type: "image", mimeType: "image/png", data: picture.toString("base64") }];
        },
        find_orders: async () => [{ type: "text", text: JSON.stringify({ orders }) }],
      },
    });
    await open(page, demo);
    await connectShop(page, { url: service.url });
    await press(page, "任务");
    await page.getByRole("button", { name: /^新建任务/ }).click();
    demo.models.play([
      [{ call: "shop__find_orders", input: {} }],
      [{ call: "shop__generate_image", input: { prompt: "A boat at dawn" } }],
      [{ text: "There it is." }],
    ]);
    const allow = page.getByRole("button", { name: "允许", exact: true });
    await page.addLocatorHandler(allow, () => allow.click(), { noWaitAfter: true });
    await composer(page).fill("Draw our boat");
    await page.keyboard.press("Enter");
    await expect(page.getByRole("figure").getByText("A boat at dawn")).toBeVisible();
    drawn.resolve();
    await expect(page.getByText("There it is.")).toBeVisible();
    const shown = page.getByRole("button", { name: /^查看图片/ });
    await shown.click();
    const large = page.getByRole("dialog", { name: "资源预览" }).getByRole("img");
    await expect.poll(() => large.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(1200);
    await page.keyboard.press("Escape");

    await page.getByRole("button", { name: /find orders/ }).click();
    await expect(page.getByRole("row")).toHaveText(["orderpaidtotal", "A 712.5", "A 83"]);
    service.close();
  },
);

demoTest(
  "what other programs are set up for is found here, and starts only when somebody wants it",
  async ({ page, demo }) => {
    const service = await startService();
    const configuration = { mcpServers: { orders: { type: "http", url: service.url } } };
    writeFileSync(join(demo.folder, ".mcp.json"), JSON.stringify(configuration));
    await open(page, demo);
    await press(page, "Skill");
    await page.getByRole("tab", { name: "连接器" }).click();
    const found = page.getByRole("region", { name: "在这台电脑上找到" });
    await expect(found).toContainText(".mcp.json");
    expect(service.requests).toEqual([]);
    await found.getByRole("button", { name: "接入到本机" }).click();
    await expect(page.getByRole("dialog", { name: /「orders」给哪些 Agent 用/ })).toBeVisible();
    await press(page, "取消");
    await expect(page.getByRole("region", { name: "我的" })).toContainText("orders");
    service.close();
  },
);

test("colleagues use what a member shares with keys of their own", async ({ page, norvane }) => {
  const service = await startService({ key: "ben-0123456789" });
  const { backend } = norvane;
  const team = await backend.createTeam();
  const ben = await team.add("editor");
  await backend.request("POST", MCP_CONNECTION.CREATE_ORG(team.id), {
    token: team.owner.token,
    body: { name: "Shop", endpoint: service.url, header_keys: ["X-Key"] },
  });
  await openAs(ben, norvane, page);
  await enterTeam(page);
  await press(page, "Skill");
  await page.getByRole("tab", { name: "连接器" }).click();
  await page.getByRole("region", { name: "组织精选" }).getByRole("button", { name: "接入" }).click();
  const configuration = page.getByRole("textbox", { name: "JSON 配置" });
  await configuration.fill(
    (await configuration.inputValue()).replace('"X-Key": ""', '"X-Key": "ben-0123456789"'),
  );
  await press(page, "保存");
  await expect(page.getByRole("dialog", { name: "「Shop」给哪些 Agent 用？" })).toBeVisible();
  service.close();
});
