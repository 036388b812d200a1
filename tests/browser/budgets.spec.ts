import { MEMBER_BUDGET } from "#protocol/api/billing.ts";
import { type CreatedProvider, LLM_ORGANIZATION } from "#protocol/api/llm.ts";
import { answerForTheWeb, asOnTheWeb } from "../webName.ts";
import { composer, expect, open, test } from "./demo.ts";

test.use({ locale: "en-US" });
test.afterAll(answerForTheWeb());

test("who has used up their budget reads it before they type, and goes on when it is raised", async ({
  demo,
  page,
}) => {
  const { token } = demo.person;
  const { organization_id } = demo.workspace;
  const ask = async <Data>(method: string, path: string, body: object) =>
    (await demo.norvane.backend.request<Data>(method, path, { token, body })).data!;
  const { models } = await ask<CreatedProvider>("POST", LLM_ORGANIZATION.CREATE_PROVIDER(organization_id), {
    provider_name: "openai_compatible",
    provider_key: "web",
    display_name: "Web",
    base_url: asOnTheWeb(demo.models.url),
    discover_models: true,
    scope: "organization",
  });
  await ask("PUT", LLM_ORGANIZATION.USER_DEFAULT_MODEL(organization_id), { model_id: models[0]!.id });
  await ask("PATCH", MEMBER_BUDGET.SAVE_EXEMPT_ROLES, { organization_id, exempt_roles: [] });
  const limit = (monthly_limit: string) =>
    ask("PUT", MEMBER_BUDGET.SAVE_POLICY, {
      organization_id,
      user_id: null,
      monthly_limit,
      daily_limit: null,
    });
  await limit("5");
  demo.models.play(() => [
    { text: "It is spring." },
    { usage: { prompt_tokens: 6_000, completion_tokens: 4 } },
  ]);

  await open(page, demo);
  await composer(page).fill("Which season is it?");
  await page.keyboard.press("Enter");
  await expect(page.getByText("It is spring.")).toBeVisible();
  const notice = page.getByText(/Your budget is used up until/);
  await expect(notice).toBeVisible();
  await composer(page).fill("And then?");
  await page.keyboard.press("Enter");
  await expect(page.getByText("You’ve reached your monthly limit")).toBeVisible();

  await limit("50");
  await expect(notice).toBeHidden();
  await page.getByRole("button", { name: "Try again" }).click();
  await expect(page.getByText("It is spring.")).toHaveCount(2);
});
