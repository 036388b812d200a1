import type { Page } from "@playwright/test";
import { AGENT } from "#protocol/api/agent.ts";
import type { ModelRequest, Turn } from "../models/scriptedServer.ts";
import { approval, composer, expect, open, readApproval, test } from "./demo.ts";
import { hasStarted } from "./norvane.ts";

test.use({ locale: "en-US", viewport: { width: 1440, height: 900 } });

const TASKS = ["Read the prices", "Look at the tests", "Wait for a sign"];

/** The first one ends, the second wants to write, and the third goes on until it is stopped. */
function work({ messages }: ModelRequest): Turn {
  const said = JSON.stringify(messages);
  const steps = messages.filter(({ role }) => role === "assistant").length;
  if (!said.includes("You are a subagent")) {
    if (steps > 0) return [{ text: "All three have answered." }];
    const calls = TASKS.map((prompt) => ({
      call: "agent",
      input: { prompt: `${prompt}.`, description: prompt },
    }));
    return [{ text: "I look at three things at once." }, ...calls];
  }
  if (said.includes(TASKS[0]!))
    return steps > 0
      ? [{ text: "**Ten** per cent off from 100 on." }]
      : [{ call: "read_file", input: { path: "price.js" } }];
  if (said.includes(TASKS[1]!))
    return steps > 0
      ? [{ text: "Noted." }]
      : [{ call: "write_file", input: { path: "notes.md", contents: "One fails." } }];
  return [{ text: "I wait here." }, "hang"];
}

const row = (page: Page, name: string) =>
  page.getByTestId("block-subagents").getByRole("listitem").filter({ hasText: name });

test("people follow subagents, answer one, stop another, and find them again after a reload", async ({
  demo,
  page,
}) => {
  demo.models.play(work);
  await open(page, demo);
  await composer(page).fill("Look around");
  await page.keyboard.press("Enter");

  await expect(row(page, TASKS[0]!)).toContainText("Ten per cent off from 100 on.");
  await expect(page.getByText("2 running")).toBeVisible();
  await expect(approval(page)).toContainText(TASKS[1]!);
  await expect(row(page, TASKS[1]!)).toContainText("Waiting for you");

  await page.getByRole("button", { name: `${TASKS[0]}: Show steps` }).click();
  const details = page.getByTestId("embedded-message-timeline");
  await expect(details).toContainText("Read price.js");

  await row(page, TASKS[2]!).hover();
  await row(page, TASKS[2]!).getByRole("button", { name: "Open in a tab" }).click();
  const pane = page.getByRole("tabpanel");
  await expect(pane).toContainText("I wait here.");

  await page.reload();
  await hasStarted(page);
  await expect(pane).toContainText("I wait here.");
  await expect(page.getByText("2 running")).toBeVisible();
  await pane.getByRole("button", { name: "Stop" }).click();
  await expect(row(page, TASKS[2]!)).toContainText("Stopped");

  await readApproval(page);
  await page.keyboard.press("Control+.");
  await page.keyboard.press("Enter");
  await expect(page.getByText("All three have answered.")).toBeVisible();
  await expect(row(page, TASKS[1]!)).toContainText("Noted.");
});

test("people choose which agents help in a conversation", async ({ demo, page }) => {
  demo.models.play(() => [{ text: "Hello." }]);
  const { norvane, person, workspace } = demo;
  const body = { organization_id: workspace.organization_id, name: "Critic", description: "Finds faults" };
  await norvane.backend.request("POST", AGENT.CREATE, { token: person.token, body });
  await open(page, demo);
  await composer(page).fill("Hello");
  await page.keyboard.press("Enter");
  await expect(page.getByText("Hello.", { exact: true })).toBeVisible();

  const team = page.getByRole("button", { name: "Team (choose sub-agents to help)" });
  await team.click();
  await page.getByRole("switch", { name: "Critic" }).click();
  await page.getByRole("button", { name: "Save" }).click();
  await expect(page.getByText("Team saved")).toBeVisible();
  await team.click();
  await expect(page.getByRole("switch", { name: "Critic" })).toBeChecked();

  await composer(page).fill("Who helps you?");
  await page.keyboard.press("Enter");
  await expect
    .poll(() => JSON.stringify(demo.models.requests.at(-1)!.body.messages))
    .toContain("- Critic: Finds faults");
});
