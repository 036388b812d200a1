import { MESSAGE_TYPE } from "#protocol/api/im.ts";
import { DOCUMENT, type DocumentAnswer } from "#protocol/api/document.ts";
import { createTalk } from "../../backend/conversations/testing.ts";
import { enterTeam, expect, hasStarted, inFront, openAs, rename, test } from "./norvane.ts";

test.use({ locale: "en-US" });

test("conversations stand in a window of their own, and what they lead to opens in the other one", async ({
  norvane,
  page,
}) => {
  const { backend } = norvane;
  const team = await backend.createTeam();
  const [ann, ben] = [team.owner, await team.add("editor")];
  await rename(backend, { "Ann Lee": ann, "Ben Fox": ben });
  const talk = createTalk(backend, team.id);
  const id = await talk.group(ann, ben);
  await openAs(ben, norvane, page);
  await enterTeam(page);
  const made = { organization_id: team.id, title: "Booking in three steps" };
  const { document } = await talk.need<DocumentAnswer>(ben, "POST", DOCUMENT.CREATE, made);
  const card = {
    type: "document",
    schema_version: 1,
    resource_id: document.id,
    name: "Booking in three steps",
  };
  await talk.say(ben, id, "", { message_type: MESSAGE_TYPE.CARD, metadata: { card } });
  await page.getByRole("button", { name: /^Messages/ }).click();
  await page.getByRole("button", { name: "Launch" }).click({ button: "right" });
  const opening = page.waitForEvent("popup");
  await page.getByRole("menuitem", { name: "Open in its own window" }).click();
  const own = await opening;
  await hasStarted(own);
  await page.getByRole("button", { name: "Tasks", exact: true }).click();

  await inFront(own);
  await own
    .getByRole("textbox", { name: /message/i })
    .last()
    .fill("I am here.");
  await own.keyboard.press("Enter");
  await expect(own.getByRole("log").getByText("I am here.")).toBeVisible();
  await own
    .getByRole("log")
    .getByRole("button", { name: /Booking in three steps/ })
    .click();
  await inFront(page);
  await expect(page.getByRole("tab", { name: /Booking in three steps/ })).toBeVisible();
  await expect(own.getByRole("log").getByText("I am here.")).toBeVisible();

  await own.reload();
  await hasStarted(own);
  await expect(own.getByRole("log").getByText("I am here.")).toBeVisible();
});
