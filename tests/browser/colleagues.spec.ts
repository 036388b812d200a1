import type { Page } from "@playwright/test";
import { IM } from "#protocol/api/im.ts";
import { newId } from "#protocol/ids.ts";
import { startNorvane } from "../startNorvane.ts";
import { enterTeam, expect, inFront, openAs, rename, test } from "./norvane.ts";

test.use({ locale: "en-US" });

const rail = (page: Page) => page.getByRole("navigation", { name: "Main navigation" });
const said = (page: Page) => page.getByRole("log").getByRole("article");

async function say(page: Page, words: string): Promise<void> {
  const field = (await inFront(page)).getByRole("textbox", { name: "Write a message…" });
  await field.fill(words);
  await field.press("Enter");
}

test("two colleagues write to each other, and what is written in a tunnel arrives once and in order", async ({
  norvane,
  page,
  browser,
}) => {
  const { backend } = norvane;
  const team = await backend.createTeam();
  const [ann, ben] = [team.owner, await team.add("editor")];
  await rename(backend, { Ann: ann, Ben: ben });
  const body = { organization_id: team.id, user_id: ben.id };
  await backend.request("POST", IM.DIRECT, { token: ann.token, body });
  const neighbour = await startNorvane(backend);
  const theirs = await browser.newPage({ locale: "en-US" });
  await openAs(ann, norvane, page);
  await openAs(ben, neighbour, theirs);
  for (const window of [page, theirs]) await enterTeam(await inFront(window));

  await rail(page).getByRole("button", { name: "Messages" }).click();
  await page.getByRole("button", { name: "Ben" }).click();
  await say(page, "Are you there?");
  const messages = rail(theirs).getByRole("button", { name: /Messages/ });
  await expect(messages).toContainText("1");
  await messages.click();
  await theirs.getByRole("button", { name: /Ann/ }).click();
  await expect(said(theirs)).toContainText(["Are you there?"]);
  await expect(messages).not.toContainText("1");

  norvane.link.takeDown();
  await say(page, "First from the tunnel");
  await say(page, "Second from the tunnel");
  await say(theirs, "Meanwhile");
  await page.reload();
  norvane.link.restore();
  const all = ["Are you there?", "Meanwhile", "First from the tunnel", "Second from the tunnel"];
  for (const window of [theirs, page]) {
    await expect(said(window)).toHaveCount(all.length);
    await expect(said(window)).toContainText(all);
  }
  await neighbour.close();
});

test("whoever is mentioned finds it in the bell, and the way to the message from another organisation", async ({
  norvane,
  page,
}) => {
  const { backend } = norvane;
  const team = await backend.createTeam();
  const [ann, ben] = [team.owner, await team.add("editor")];
  await rename(backend, { Ann: ann, Ben: ben });
  const as = { token: ann.token };
  const { data } = await backend.request<{ conversation_id: string }>("POST", IM.CREATE, {
    ...as,
    body: { organization_id: team.id, name: "Launch", member_ids: [ben.id], client_request_id: newId() },
  });
  const send = (content: string, metadata = {}) =>
    backend.request("POST", IM.SEND(data!.conversation_id), {
      ...as,
      body: { client_request_id: newId(), content, metadata },
    });
  await send("Can you look at this?", { mentioned_user_ids: [ben.id] });
  for (let count = 0; count < 60; count++) await send(`Something else ${count}`);

  await openAs(ben, norvane, page);
  await page.getByRole("button", { name: "Notifications" }).click();
  await page.getByRole("button", { name: /Ann mentioned you in “Launch”/ }).click();
  await expect(said(page).filter({ hasText: "Can you look at this?" })).toBeVisible();
  await expect(page.getByRole("heading", { name: "Launch" })).toBeVisible();
});
