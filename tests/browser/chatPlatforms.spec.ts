import { BOT_TOKEN, startTelegramStandIn } from "../../backend/channels/standIn.ts";
import { CHANNEL_WORDS } from "../../backend/channels/words.ts";
import { startDemo } from "../startDemo.ts";
import { expect, open } from "./demo.ts";
import { answer, press, test } from "./norvane.ts";

test.use({ locale: "en-US" });

test("somebody outside asks an agent by Telegram, which reads nothing for them before its person agrees", async ({
  page,
}) => {
  const telegram = await startTelegramStandIn();
  const demo = await startDemo({ telegram: telegram.address });
  const texts = () => telegram.sent.map(({ text }) => text);
  demo.models.play([
    [{ text: "I look." }, { call: "read_file", input: { path: "README.md" } }],
    [{ text: "It is a **shop**." }],
  ]);
  await open(page, demo);
  await press(page, "Profile and settings");
  await press(page, "Chat platforms");
  await press(page, "Connect a platform");
  await page.getByLabel("Bot token").fill(BOT_TOKEN);
  await press(page, "Add");
  await expect(page.getByText("Running")).toBeVisible();
  await press(page, "Invite");
  const code = await page.getByRole("textbox", { name: "Code" }).inputValue();
  telegram.write(`/start ${code}`);
  await expect.poll(texts).toHaveLength(1);
  await press(page, "Done");
  await expect(page.getByText("Eve", { exact: true })).toBeVisible();

  telegram.write("What is in your folder?");
  await press(page, "Notifications");
  await page.getByRole("button", { name: /is waiting for you/ }).click();
  await expect(page.getByText("“Eve” is asking in “Telegram @pellor_bot”")).toBeVisible();
  expect(texts()).toHaveLength(1);
  await answer(page.getByRole("button", { name: "Allow", exact: true }));
  await expect.poll(texts).toContain("It is a **shop**.");

  // what only its person can mend, they hear of, and nobody outside learns what it is
  demo.models.play(() => ({ status: 402, error: "Insufficient balance" }));
  telegram.write("What does it sell?");
  await expect.poll(texts).toContain(CHANNEL_WORDS.noModel.en);
  expect(texts().join()).not.toContain("balance");
  await press(page, "Notifications");
  await page.getByRole("button", { name: /is waiting for you/ }).click();
  await expect(page.getByText("Insufficient balance")).toBeVisible();
  await demo.close();
  telegram.close();
});
