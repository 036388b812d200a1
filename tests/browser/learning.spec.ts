import { startDemo } from "../startDemo.ts";
import { composer, open } from "./demo.ts";
import { expect, press, test } from "./norvane.ts";

/** The way of the robot: to the wood, over the river, to the animal and home. */
const WAY = "o^^>ccc>vb>>^^>>c<<vv<<<<v";
const TOOLS: Record<string, [call: string, input?: object]> = {
  o: ["rescue_observe"],
  c: ["rescue_collect"],
  b: ["rescue_build_bridge"],
  "^": ["rescue_move", { direction: "up" }],
  v: ["rescue_move", { direction: "down" }],
  "<": ["rescue_move", { direction: "left" }],
  ">": ["rescue_move", { direction: "right" }],
};

test("a child finds the lab, and leads an agent through the forest", async ({ page }) => {
  const demo = await startDemo({ settings: { NORVANE_CHILD_LEARNING: "1" } });
  const moves = [...WAY].map((sign, revision) => {
    const [call, input] = TOOLS[sign]!;
    return [{ call, input: { ...input, revision } }];
  });
  demo.models.play([...moves, [{ text: "The animal is home." }]]);
  await open(page, demo);
  await press(page, "Skill");
  await page.getByRole("tab", { name: "专家" }).click();
  await page.locator("article", { hasText: "Agent 实验室" }).getByRole("button", { name: "开始" }).click();
  await press(page, "新标签");
  await page.locator("[data-app-entry]", { hasText: "更多" }).click();
  await press(page, "森林救援");
  await page.getByRole("textbox", { name: "我的指令" }).last().fill("把小动物带回家");
  await press(page, "放入聊天框");
  await composer(page).press("Enter");
  await expect(page.getByText("救援成功！")).toBeVisible({ timeout: 30_000 });
  await expect(page.getByRole("region", { name: "行动记录" }).getByRole("listitem")).toHaveCount(WAY.length);
  await press(page, "重新开始");
  await expect(page.getByText("救援成功！")).toHaveCount(0);
  await demo.close();
});
