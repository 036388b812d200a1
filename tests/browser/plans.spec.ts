import { composer, expect, open, test } from "./demo.ts";

test.use({ locale: "en-US" });

test("a plan is carried out with one press, and the agent asks before it goes back to planning", async ({
  demo,
  page,
}) => {
  const plan = { plan_name: "Tidy up", overview: "Less.", todos: ["Sort"], body: "Begin with **prices**." };
  demo.models.play([
    [{ call: "propose_plan", input: plan }],
    [{ text: "What do you think?" }],
    [{ call: "switch_mode", input: { target_mode_id: "plan", reason: "It grew." } }],
    [{ text: "I plan again." }],
  ]);
  await open(page, demo);
  const mode = page.getByRole("combobox", { name: /permissions/i }).first();
  await mode.click();
  await page.getByRole("option", { name: /^Plan/ }).click();
  await composer(page).fill("Tidy up");
  await composer(page).press("Enter");
  const card = page.getByRole("region", { name: "Tidy up" });
  await card.getByRole("button", { name: "Show full plan" }).click();
  await expect(card.getByText("Begin with prices.")).toBeVisible();
  await expect(page.getByText("What do you think?")).toBeVisible();

  await card.getByRole("button", { name: "Execute" }).click();
  await expect(page.getByText("The Agent suggests planning first: It grew.")).toBeVisible();
  await expect(card.getByText("Executed")).toBeAttached();
  await expect(mode).toHaveText("Always ask");
  expect(JSON.stringify(demo.models.requests[2]!.body)).toContain("Begin with **prices**.");
  // a press counts only once the question can have been seen
  await expect(async () => {
    const agree = page.getByRole("button", { name: "Switch to Plan" });
    if (await agree.isVisible()) await agree.click();
    await expect(page.getByText("I plan again.")).toBeVisible({ timeout: 500 });
  }).toPass();
  await expect(mode).toHaveText("Plan");
});
