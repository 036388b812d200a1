import type { Page } from "@playwright/test";
import { IM, MESSAGE_TYPE } from "#protocol/api/im.ts";
import { createTalk } from "../../backend/conversations/testing.ts";
import { enterTeam, expect, openAs, press, rename, test } from "./norvane.ts";

test.use({ locale: "en-US" });

const PICTURE = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==",
  "base64",
);

const about = (page: Page) => page.getByRole("complementary", { name: "Conversation details" });

test("what people have given each other is found again beside the conversation, until it is recalled", async ({
  norvane,
  page,
}) => {
  const { backend } = norvane;
  const team = await backend.createTeam();
  const [ann, ben] = [team.owner, await team.add("editor")];
  await rename(backend, { "Ann Lee": ann, "Ben Fox": ben });
  const talk = createTalk(backend, team.id);
  const id = await talk.group(ann, ben);
  const give = async (name: string, content_type: string, content: Buffer) => {
    const file = { name, content_type, content, organization_id: team.id, user_id: ann.id };
    const { file_id } = await backend.storage.add(file);
    const message_type = content_type.startsWith("image/") ? MESSAGE_TYPE.IMAGE : MESSAGE_TYPE.FILE;
    return talk.say(ann, id, "", { message_type, metadata: { file_id } });
  };
  const card = {
    type: "table",
    schema_version: 1,
    resource_id: "11111111-1111-7111-8111-111111111111",
    name: "Launch plan",
  };
  await give("desk.png", "image/png", PICTURE);
  await give("harbour.png", "image/png", PICTURE);
  const offer = await give("Offer.txt", "text/plain", Buffer.from("96.50"));
  for (let times = 0; times < 2; times++)
    await talk.say(ann, id, "", { message_type: MESSAGE_TYPE.CARD, metadata: { card } });

  await openAs(ben, norvane, page);
  await enterTeam(page);
  await page.getByRole("button", { name: /^Messages/ }).click();
  await press(page, "Launch");
  await press(page, "Conversation details");
  await expect(about(page).getByRole("region", { name: "Documents" }).getByRole("button")).toHaveText([
    "Launch plan",
  ]);
  await about(page).getByRole("button", { name: "desk.png" }).click();
  await expect(page.getByRole("dialog").getByText("1 / 2")).toBeVisible();
  await page.keyboard.press("Escape");

  await page.getByRole("radiogroup", { name: "Filter conversation content" }).getByText("Files").click();
  const row = page.getByRole("listitem").filter({ hasText: "Offer.txt" });
  await expect(row).toContainText("Sent by Ann Lee");

  await row.getByText("Offer.txt").click();
  await expect(page.getByRole("dialog").getByText("96.50")).toBeVisible();
  await talk.need(ann, "DELETE", IM.RECALL(id, String(offer.id)));
  await expect(page.getByText("Offer.txt")).toHaveCount(0);
  await expect(page.getByText("96.50")).toBeHidden();
  await expect(page.getByRole("listitem").filter({ hasText: "harbour.png" })).toBeVisible();

  await page.getByRole("radiogroup", { name: "Filter conversation content" }).getByText("Messages").click();
  // typed in one go, before the list has answered
  await press(page, "More to attach");
  await page.getByRole("menuitem", { name: "Send contact card" }).click();
  await page.getByRole("dialog").getByRole("searchbox").fill("ann lee");
  await page.keyboard.press("Enter");
  await expect(page.getByRole("log").getByRole("article").last()).toContainText("Ann Lee");
  await expect(page.getByRole("textbox", { name: "Write a message…" })).toBeFocused();
});
