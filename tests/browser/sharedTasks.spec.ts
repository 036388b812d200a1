import type { Page } from "@playwright/test";
import { startTestBackend } from "../../backend/testing.ts";
import { startScriptedServer } from "../models/scriptedServer.ts";
import { prepareDemo } from "../startDemo.ts";
import { startNorvane } from "../startNorvane.ts";
import { composer } from "./demo.ts";
import { enterTeam, expect, hasStarted, inFront, openAs, rename, test } from "./norvane.ts";

test.use({ locale: "en-US" });

const SHOTS = process.env.SHOTS;
const shot = async (page: Page, name: string) => {
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/${name}.png` });
};

test("a colleague joins a task, follows it, writes to its agent, and is out when its owner says so", async ({
  browser,
}) => {
  const backend = await startTestBackend();
  const models = await startScriptedServer({ script: () => [{ text: "The discount is counted twice." }] });
  const team = await backend.createTeam();
  const [ada, ben] = [team.owner, await team.add("editor")];
  const theirs = await startNorvane(backend, async (dataDir) => {
    await prepareDemo(backend, models.url, dataDir, team);
  });
  await rename(backend, { Ada: ada, Ben: ben });
  const neighbour = await startNorvane(backend);
  const owner = await browser.newPage({ locale: "en-US", viewport: { width: 1440, height: 900 } });
  const guest = await browser.newPage({ locale: "en-US", viewport: { width: 1440, height: 900 } });
  await owner.goto(theirs.address());
  await hasStarted(owner);
  await enterTeam(owner);
  await composer(owner).fill("Why is the price wrong?");
  await composer(owner).press("Enter");
  await expect(owner.getByText("The discount is counted twice.")).toBeVisible();
  await owner.getByRole("button", { name: "Share", exact: true }).click();
  await shot(owner, "share-dialog");
  await owner.getByRole("radio", { name: "Ben" }).click();
  await owner.getByRole("combobox", { name: "How to work together" }).click();
  await shot(owner, "share-tiers");
  await owner.getByRole("option", { name: /Work together/ }).click();
  await owner.getByRole("dialog").getByRole("button", { name: "Share" }).click();
  await expect(owner.getByText("Shared and sent to your direct chat")).toBeVisible();
  await shot(owner, "shared");

  await openAs(ben, neighbour, guest);
  await enterTeam(await inFront(guest));
  await guest.getByRole("button", { name: /Messages/ }).click();
  await guest.getByRole("button", { name: /Ada/ }).click();
  await shot(guest, "card");
  await guest.getByRole("button", { name: "Join" }).click();
  await guest.getByRole("button", { name: "Open", exact: true }).click();
  await expect(guest.getByText("The discount is counted twice.")).toBeVisible();
  await shot(guest, "task");
  const field = guest.getByRole("textbox", { name: "Write to this task’s Agent" });
  await field.fill("And with two articles?");
  await field.press("Enter");
  await expect(guest.getByText("The discount is counted twice.")).toHaveCount(2);
  await shot(guest, "wrote");
  await expect((await inFront(owner)).getByText("And with two articles?")).toBeVisible();
  await shot(owner, "owner");

  await owner.getByRole("button", { name: "Ben" }).click();
  await owner.getByRole("button", { name: "Stop" }).click();
  await expect(guest.getByText("The discount is counted twice.")).toHaveCount(0);
  await shot(guest, "ended");
  for (const page of [owner, guest]) await page.close();
  await neighbour.close();
  await theirs.close();
  await models.close();
  await backend.close();
});
