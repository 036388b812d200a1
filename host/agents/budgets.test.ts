/*
 * Runs whole conversations against a scripted model server, then asks the backend what it has
 * counted and where it has stopped. Both tests start their own surroundings with startWork, keep
 * them in the shared `work`, and drive the page as a person would. The first compares the usage
 * events with the requests that the model server received; the second sets a low monthly limit,
 * lets a run hit it, and raises it again. A run has to end before the next one starts or before
 * its messages are read.
 */
import { afterAll, afterEach, expect, it, vi } from "vitest";
import { BILLING_ORGANIZATION, MEMBER_BUDGET, type UsageEventPage } from "#protocol/api/billing.ts";
import { type CreatedProvider, LLM_ORGANIZATION } from "#protocol/api/llm.ts";
import { withQuery } from "#protocol/api/path.ts";
import { textOf } from "../../tests/models/scriptedServer.ts";
import { startWork } from "../../tests/startWork.ts";
import { answerForTheWeb, asOnTheWeb } from "../../tests/webName.ts";

/**
 * Each test has to fill this before it can fail, because the closing after each test goes through
 * it.
 */
let work: Awaited<ReturnType<typeof startWork>>;
const forgetWeb = answerForTheWeb();
afterEach(() => work.test.close());
afterAll(forgetWeb);

it("each request is counted once, for what it was: subagents, a second try, and making room", async () => {
  let isBroken = false;
  work = await startWork(({ messages }) => {
    const asked = textOf(messages.at(-1)!.content);
    // Stands before the checks for "Hand it out" and "Break", since a request to condense may
    // quote those words from the conversation.
    if (asked.includes("Condense this conversation")) return [{ text: "They count." }];
    if (textOf(messages[0]!.content).includes("You are a subagent")) return [{ text: "Four." }];
    if (asked.includes("Hand it out"))
      return [{ call: "agent", input: { prompt: "Count", description: "Count" } }];
    // The second request with "Break" finds isBroken set and gets a whole answer, so this run
    // takes two requests to the model.
    if (!asked.includes("Break") || isBroken) return [{ text: "Yes." }];
    isBroken = true;
    // The answer is cut only once the page shows "Half", so that the failure comes in the middle
    // of a text that has already arrived.
    const hasCome = vi.waitFor(() => expect(work.page.text()).toContain("Half"));
    return [{ text: "Half an answer" }, { until: hasCome }, "cut"];
  });
  const { test, page } = work;
  const { sessionId, organizationId } = test;
  // Six runs also make the conversation long enough to be condensed below; one that is too short
  // is refused.
  for (const [index, words] of ["Hand it out", "Break", "3", "4", "5", "6"].entries()) {
    await page.ask.startRun(test.request(words));
    await page.ended(index + 1);
  }
  await page.ask.compactSession({ sessionId, organizationId });
  // The scenes are counted from the list itself, so all events have to fit on one page.
  const path = withQuery(BILLING_ORGANIZATION.USAGE_EVENTS(organizationId), { limit: 100 });
  const { data } = await test.backend.request<UsageEventPage>("GET", path, { token: test.person.token });
  const scenes = Map.groupBy(data!.events, ({ scene_key }) => scene_key);
  expect(data!.total).toBe(test.models.requests.length);
  expect(scenes.get("sub_agent")).toHaveLength(1);
  expect(scenes.get("compact")).toHaveLength(1);
  // nobody's server knows how much it was
  expect(data!.events.every(({ is_estimated, quantity }) => is_estimated && quantity > 0)).toBe(true);
});

it("a budget that ends in the middle of a run stops it in words, loses nothing, and lets it go on once it is raised", async () => {
  // Each answer counts 2,000 + 10 = 2,010, which is the quantity expected of both events at the
  // end.
  const usage = { usage: { prompt_tokens: 2_000, completion_tokens: 10 } };
  work = await startWork(
    [
      [{ call: "read_file", input: { path: "notes.txt" } }, usage],
      [{ text: "They speak of spring." }, usage],
    ],
    { "notes.txt": "Spring." },
  );
  const { test, page, workingDir } = work;
  const { organizationId: organization_id } = test;
  const ask = <Data>(method: string, path: string, body?: object) =>
    test.backend.request<Data>(method, path, { token: test.person.token, body });
  const { data: connected } = await ask<CreatedProvider>(
    "POST",
    LLM_ORGANIZATION.CREATE_PROVIDER(organization_id),
    {
      provider_name: "openai_compatible",
      provider_key: "web",
      display_name: "Web",
      base_url: asOnTheWeb(test.models.url),
      discover_models: true,
      scope: "organization",
    },
  );
  // With no daily limit, only the month can be the reason for a refusal.
  const limit = (monthly_limit: string) =>
    ask("PUT", MEMBER_BUDGET.SAVE_POLICY, {
      organization_id,
      user_id: null,
      monthly_limit,
      daily_limit: null,
    });
  // With no exempt role, the limit also holds for the person who sets it here.
  await ask("PATCH", MEMBER_BUDGET.SAVE_EXEMPT_ROLES, { organization_id, exempt_roles: [] });
  await limit("1");

  const modelId = connected!.models[0]!.id;
  await page.ask.startRun(test.request("What do my notes say?", { workingDir, modelId }));
  await page.ended();
  // The first request went through and its file was read; the second was refused before it reached
  // the model server.
  expect(test.models.requests).toHaveLength(1);
  const stored = await test.storedMessages();
  expect(stored.at(-1)!.error_info_json).toMatchObject({
    error_class: "USAGE_LIMIT",
    error_extras: { reason: "monthly_limit" },
  });
  expect(JSON.stringify(stored)).toContain("Spring.");

  await limit("300");
  // The second scripted answer is still unused, so this run gets it.
  await page.ask.startRun(test.request("Go on.", { workingDir, modelId }));
  await page.ended(2);
  expect((await test.storedMessages()).at(-1)!.content).toBe("They speak of spring.");
  const { data: used } = await ask<UsageEventPage>("GET", BILLING_ORGANIZATION.USAGE_EVENTS(organization_id));
  expect(used!.events).toMatchObject([
    { scene_key: "main_chat", biz_id: test.sessionId, quantity: 2_010 },
    { scene_key: "main_chat", biz_id: test.sessionId, quantity: 2_010 },
  ]);
});
