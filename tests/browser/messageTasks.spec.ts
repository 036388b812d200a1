import { IM } from "#protocol/api/im.ts";
import { newId } from "#protocol/ids.ts";
import { expect, open, test } from "./demo.ts";

test.use({ locale: "en-US" });

test("an agent answers what somebody asks about a message, and reads that as material", async ({
  demo,
  page,
}) => {
  const { norvane, person, workspace, models } = demo;
  const as = { token: person.token };
  const { data } = await norvane.backend.request<{ conversation_id: string }>("POST", IM.CREATE, {
    ...as,
    body: { organization_id: workspace.organization_id, name: "Offers", client_request_id: newId() },
  });
  await norvane.backend.request("POST", IM.SEND(data!.conversation_id), {
    ...as,
    body: { client_request_id: newId(), content: "Kaiplan wants 119 euros for 260 bookings." },
  });
  models.play([[{ text: "That is 46 cents for each booking." }]]);
  await open(page, demo);
  const rail = page.getByRole("navigation", { name: "Main navigation" });
  await rail.getByRole("button", { name: "Messages" }).click();
  await page.getByRole("button", { name: "Offers" }).first().click();
  await page.getByRole("log").getByText("Kaiplan wants").hover();
  await page.getByRole("toolbar").getByRole("button", { name: "Ask Agent" }).click();
  await page.getByRole("dialog").getByRole("textbox").fill("How much is one?");
  await page.getByRole("button", { name: "Send and open" }).click();
  await expect(page.getByText("That is 46 cents for each booking.")).toBeVisible();
  const asked = JSON.stringify(models.requests[0]!.body.messages.at(-1));
  expect(asked).toMatch(/<context type=.+Kaiplan wants 119 euros.+<\/context>.+How much is one\?/);
});
