/*
 * Checks billing from outside, over HTTP: who sees which use, when budgets refuse, how models are
 * switched off, and what the house's own models cost. A question goes through the backend's relay
 * to a scripted model server, whose fixed answer makes every charge predictable; the tests then
 * read what was booked through the API. All tests share one backend and one model server, so each
 * makes its own people or teams and its counts start at zero.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import {
  BILLING_ORGANIZATION,
  MEMBER_BUDGET,
  type MemberBudgetUse,
  type MemberUsageRecord,
  type MemberUsageStatus,
  USE_HEADER,
  type UsageDashboard,
  type UsageEventPage,
} from "#protocol/api/billing.ts";
import {
  type CreatedProvider,
  LLM_CATALOG,
  LLM_MODEL,
  LLM_ORGANIZATION,
  type ModelCatalog,
} from "#protocol/api/llm.ts";
import { AUTH } from "#protocol/api/auth.ts";
import { CHAT } from "#protocol/api/chat.ts";
import { ORGANIZATION, ORGANIZATION_MEMBER } from "#protocol/api/organization.ts";
import { withQuery } from "#protocol/api/path.ts";
import { type ScriptedServer, startScriptedServer } from "../../tests/models/scriptedServer.ts";
import { answerForTheWeb, asOnTheWeb } from "../../tests/webName.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";

/** 1,000 tokens read, half of them again, and 100 written: one credit and a twentieth. */
const ANSWER = [
  { text: "Well." },
  { usage: { prompt_tokens: 1_000, cached_tokens: 500, completion_tokens: 100 } },
];
const CREDITS = "1.05";

let backend: TestBackend;
let models: ScriptedServer;
let forgetWeb: () => void;
beforeAll(async () => {
  forgetWeb = answerForTheWeb();
  // Has to run before the backend starts, since the address of this server goes into billing.json.
  models = await startScriptedServer({ script: () => ANSWER });
  backend = await startTestBackend((dataDir) =>
    writeFileSync(
      join(dataDir, "billing.json"),
      JSON.stringify({
        time_zone: "Asia/Shanghai",
        models: [
          {
            service: "openai_compatible",
            base_url: models.url,
            api_key: "sk-of-the-house",
            model_name: "house",
            price: { input: "2", cached: "0", output: "10" },
          },
        ],
      }),
      { mode: 0o600 },
    ),
  );
});
afterAll(() => {
  forgetWeb();
  return Promise.all([backend.close(), models.close()]);
});

/**
 * A refusal comes back as a status to compare, such as 403, and isn't thrown; whoever reads only
 * the data has to expect success.
 */
const as = <Data = unknown>(person: TestPerson, method: string, path: string, body?: unknown) =>
  backend.request<Data>(method, path, { token: person.token, body });

/**
 * Connects the scripted server as a provider and answers the id of its first model. With isAtHome
 * the server goes by its plain address, and its use is then listed as "local" and costs nothing;
 * otherwise it goes by a web name and is charged. The key is made of both choices, so that one
 * team can have several providers side by side.
 */
async function connect(person: TestPerson, id: string, scope: "organization" | "user", isAtHome = false) {
  const { data, message } = await as<CreatedProvider>(person, "POST", LLM_ORGANIZATION.CREATE_PROVIDER(id), {
    provider_name: "openai_compatible",
    provider_key: `${scope}-${isAtHome}`,
    display_name: "Service",
    base_url: isAtHome ? models.url : asOnTheWeb(models.url),
    discover_models: true,
    scope,
  });
  // Without this a refused connection would show up only later, as a puzzling failure of the first
  // question.
  if (!data?.models) throw new Error(`${message} ${JSON.stringify(data)}`);
  return data.models[0]!.id;
}

/** Asks a model once as the host does, and reads the answer to its end. */
async function ask(person: TestPerson, modelId: string, about: object = {}) {
  // What a question is about travels in a header, apart from the body that is meant for the model.
  // Entries of "about" come last and so replace the scene main_chat. The answer is read as text,
  // since it may be a stream or the JSON of a refusal.
  const response = await fetch(`${backend.url}/api${LLM_MODEL.RELAY(modelId)}/chat/completions`, {
    method: "POST",
    headers: {
      ...backend.headersOf(person.token),
      "content-type": "application/json",
      [USE_HEADER]: JSON.stringify({ scene: "main_chat", ...about }),
    },
    body: JSON.stringify({ stream: true, messages: [{ role: "user", content: "How are you?" }] }),
  });
  return { status: response.status, text: await response.text() };
}

const usage = async (person: TestPerson, id: string) =>
  (await as<UsageDashboard>(person, "GET", BILLING_ORGANIZATION.USAGE_DASHBOARD(id))).data!;
const events = async (person: TestPerson, id: string, query = {}) =>
  (await as<UsageEventPage>(person, "GET", withQuery(BILLING_ORGANIZATION.USAGE_EVENTS(id), query))).data!;

describe("who sees what was used", () => {
  it("counts a team's models for all who lead it, and somebody's own for them alone", async () => {
    const team = await backend.createTeam();
    const [member, other] = [await team.add("editor"), await team.add("viewer")];
    const shared = await connect(team.owner, team.id, "organization");
    const own = await connect(member, team.id, "user");
    const home = await connect(team.owner, team.id, "organization", true);
    await ask(member, shared, { scene: "sub_agent" });
    await ask(member, own);
    await ask(member, home);

    // Two of the three questions count here, the shared model and the one at home; the member's
    // own key stays out. Tokens are 2 × (1,000 + 100) = 2,200, as the 500 cached ones are already
    // among the 1,000. Credits are 1.05 and not 2.1, because the model at home is free.
    expect(await usage(team.owner, team.id)).toMatchObject({
      scope: "organization",
      total_credits: CREDITS,
      total_tokens: 2_200,
      event_count: 2,
      time_zone: "Asia/Shanghai",
      by_scene: [{ scene_key: "sub_agent", total_credits: CREDITS }, { scene_key: "main_chat" }],
    });
    // The member sees all three: 1.05 for the shared model, 1.05 for the own key and 0 for the one
    // at home.
    expect(await usage(member, team.id)).toMatchObject({
      scope: "own",
      total_credits: "2.1",
      event_count: 3,
    });
    expect(await usage(other, team.id)).toMatchObject({ total_credits: "0", event_count: 0, by_model: [] });
    const { data } = await as<MemberUsageRecord[]>(
      team.owner,
      "GET",
      BILLING_ORGANIZATION.MEMBER_USAGE(team.id),
    );
    expect(data).toMatchObject([{ user_id: member.id, total_credits: CREDITS, percentage: 100 }]);
    expect((await as(member, "GET", BILLING_ORGANIZATION.MEMBER_USAGE(team.id))).status).toBe(403);

    const { events: listed, total } = await events(team.owner, team.id);
    expect(total).toBe(2);
    // The latest comes first: the model at home was asked last.
    expect(listed.map(({ charge_status }) => charge_status)).toEqual(["local", "own_key"]);
    expect((await events(team.owner, team.id, { user_id: member.id, scene_key: "sub_agent" })).total).toBe(1);
    // Asking for somebody else's events isn't refused, it just finds none, unlike the list of
    // members above with its 403.
    expect((await events(other, team.id, { user_id: member.id })).total).toBe(0);

    await as(member, "PATCH", AUTH.UPDATE_PROFILE, { nickname: "Eve" });
    await as(member, "POST", ORGANIZATION.LEAVE(team.id));
    // What was used stays with the team after the member has left, and is still found by nickname,
    // whatever the case of its letters.
    expect((await events(team.owner, team.id, { search: "eve" })).total).toBe(2);
  });

  it("names a conversation to its owner alone, in files as well", async () => {
    const team = await backend.createTeam();
    const member = await team.add("editor");
    const workspace = await backend.createWorkspace(member, team.id);
    const { data: session } = await as<{ id: string }>(member, "POST", CHAT.CREATE, {
      organization_id: team.id,
      workspace_id: workspace.id,
    });
    // A spreadsheet would take a cell that begins with "=" for a formula, so this title also tests
    // the export, which puts an apostrophe before it.
    await as(member, "PUT", CHAT.UPDATE(session!.id), { title: "=Secret plans" });
    const model = await connect(team.owner, team.id, "organization");
    await ask(member, model, { session_id: session!.id });

    const [own] = (await events(member, team.id)).events;
    expect(own).toMatchObject({ task_name: "=Secret plans", biz_id: session!.id });
    const [seen] = (await events(team.owner, team.id)).events;
    // The event itself is still listed for the owner; the two fields are left out altogether
    // rather than sent as null.
    expect(seen).not.toHaveProperty("task_name");
    expect(seen).not.toHaveProperty("biz_id");

    // The backend's own idea of today, so that the day fits its clock and time zone and not those
    // of the machine that runs the test.
    const today = (await usage(member, team.id)).end_date;
    const file = async (person: TestPerson) =>
      (
        await fetch(
          `${backend.url}/api${withQuery(BILLING_ORGANIZATION.USAGE_EXPORT(team.id), { start_date: today, end_date: today, timezone: "Asia/Shanghai" })}`,
          { headers: { ...backend.headersOf(person.token), "Accept-Language": "en" } },
        )
      ).text();
    // A dot matches no line break and there is no m flag, so the file must be exactly a heading
    // and one row. The language is fixed above because the heading depends on it.
    expect(await file(member)).toMatch(/^Time,Member,.*\r\n.*,1000,500,100,1\.05,'=Secret plans\r\n$/);
    expect(await file(team.owner)).not.toContain("Secret");
  });
});

describe("budgets", () => {
  it("let the running answer end, refuse the next, and open again when more is allowed or a day begins", async () => {
    const team = await backend.createTeam();
    const [admin, member] = [await team.add("admin"), await team.add("editor")];
    const model = await connect(team.owner, team.id, "organization");
    const own = await connect(member, team.id, "user");
    // Both limits are null unless given, so a call replaces the whole policy. With user_id null it
    // holds for the team, otherwise for one member.
    const limit = (person: TestPerson, more: object) =>
      as(person, "PUT", MEMBER_BUDGET.SAVE_POLICY, {
        organization_id: team.id,
        user_id: null,
        monthly_limit: null,
        daily_limit: null,
        ...more,
      });
    const told = new Array<string>();
    const stop = backend.events.subscribe(({ type }) => void told.push(type));
    await limit(team.owner, { monthly_limit: "300" });
    await limit(admin, { user_id: member.id, daily_limit: "1" });
    // others who lead the team have a list of them open
    expect(told.splice(0)).toContain("billing.changed");

    // Nothing is used yet, so the question passes although its 1.05 credits go beyond the limit of
    // 1. What counts is what was used before a question, hence the refusal of the next one.
    expect(await ask(member, model)).toMatchObject({ status: 200 });
    expect(told).toContain("billing.member_limit");
    stop();
    const refused = await ask(member, model);
    expect(refused.status).toBe(402);
    expect(JSON.parse(refused.text)).toMatchObject({
      code: "MEMBER_DAILY_LIMIT",
      data: { organization_id: team.id },
    });
    // Neither the member's own key nor another person is bound by this member's limit of 1.
    expect((await ask(member, own)).status).toBe(200);
    expect((await ask(admin, model)).status).toBe(200);

    const mine = withQuery(MEMBER_BUDGET.MY_USAGE, { organization_id: team.id });
    // Still 1.05: the refused question cost nothing, and the one with the own key doesn't count
    // towards the budget.
    expect((await as<MemberUsageStatus>(member, "GET", mine)).data).toMatchObject({
      policy_source: "member",
      daily_used: CREDITS,
      daily_limit: "1",
    });
    // 1.05 is below 2, so one more question passes; it brings the sum to 2.1, and the next is
    // refused.
    await limit(admin, { user_id: member.id, daily_limit: "2" });
    expect((await ask(member, model)).status).toBe(200);
    expect((await ask(member, model)).status).toBe(402);
    // A full day leads into the next date at whatever hour the test runs. The token is renewed so
    // that the question meets the budget and not an expired sign-in.
    backend.skip(24 * 3_600_000);
    await backend.renewToken(member);
    expect((await ask(member, model)).status).toBe(200);
  });

  it("are set by those above, and never for 0 or less", async () => {
    const team = await backend.createTeam();
    const [admin, peer, member] = [
      await team.add("admin"),
      await team.add("admin"),
      await team.add("editor"),
    ];
    const set = async (person: TestPerson, user_id: string | null, monthly_limit: unknown) =>
      (
        await as(person, "POST", MEMBER_BUDGET.SAVE_MANY(team.id), {
          items: [{ user_id, monthly_limit, daily_limit: null }],
        })
      ).status;
    expect(await set(admin, member.id, "50")).toBe(200);
    expect(await set(admin, peer.id, "50")).toBe(403);
    expect(await set(admin, admin.id, "5000")).toBe(403);
    // it holds for admins, too
    expect(await set(admin, null, "5000")).toBe(403);
    expect(await set(team.owner, null, "300")).toBe(200);
    expect(await set(member, member.id, "5000")).toBe(403);
    expect(await set(team.owner, peer.id, "50.5")).toBe(200);
    // Number("1e3") would be 1000, so the text itself has to be checked. Seven decimals are one
    // more than millionths can hold: partsOf in backend/billing/amounts.ts would make 2,234,567
    // parts of "1.1234567", which is 2.234567 credits. The last one is a number where a text is
    // due.
    for (const bad of ["0", "-5", "1e3", "１２", "1.1234567", 5])
      expect(await set(admin, member.id, bad)).toBe(400);

    const summary = withQuery(MEMBER_BUDGET.USAGE_SUMMARY, { organization_id: team.id });
    const { data } = await as<MemberBudgetUse[]>(admin, "GET", summary);
    const limits = new Map(data!.map((one) => [one.user_id, [one.monthly_limit, one.is_exempt]]));
    // The owner is exempt even though a limit of 300 for the whole team was set above.
    expect(limits.get(team.owner.id)).toEqual([null, true]);
    expect(limits.get(peer.id)).toEqual(["50.5", false]);
    expect((await as<MemberBudgetUse[]>(member, "GET", summary)).data).toHaveLength(1);

    // whose role frees them from all limits can go on at once
    const told = new Array<unknown>();
    const stop = backend.events.subscribe(
      ({ type, audience }) => type === "billing.member_limit" && told.push(audience),
    );
    // The order matters: only after the transfer does the former editor own the team and may lower
    // an admin's role. The transfer tells both the old and the new owner, the change of role tells
    // the one concerned, which makes three events in just this order.
    await as(team.owner, "POST", ORGANIZATION.TRANSFER(team.id), { user_id: member.id });
    await as(member, "PUT", ORGANIZATION_MEMBER.UPDATE(team.id, peer.id), { role: "viewer" });
    stop();
    expect(told).toEqual([team.owner, member, peer].map(({ id }) => ({ userId: id })));
  });
});

it("lets an organisation switch models off, for its members' own keys as well", async () => {
  const team = await backend.createTeam();
  const member = await team.add("editor");
  const own = await connect(member, team.id, "user");
  const set = (person: TestPerson, on: boolean) =>
    as(person, "PATCH", BILLING_ORGANIZATION.SERVICE_POLICY(team.id), { "llm.tokens": on });
  expect((await set(member, false)).status).toBe(403);
  await set(team.owner, false);
  const refused = await ask(member, own);
  // 403 and not the 402 of a used-up budget: here no higher limit would help, only switching the
  // service on again.
  expect(refused.status).toBe(403);
  expect(JSON.parse(refused.text)).toMatchObject({
    code: "SERVICE_DISABLED",
    data: { service_key: "llm.tokens", organization_id: team.id },
  });
  await set(team.owner, true);
  expect((await ask(member, own)).status).toBe(200);
});

it("offers the models of the house to everybody, at their price, and keeps what was chosen over a restart", async () => {
  const person = await backend.signUp();
  const { organization_id: id } = await backend.createWorkspace(person);
  const catalog = async () =>
    (await as<ModelCatalog>(person, "GET", withQuery(LLM_CATALOG.LIST, { organization_id: id }))).data!;
  const [house] = (await catalog()).models;
  expect(house).toMatchObject({ provider_scope: "global", billing_type: "credits", cost_per_1k_tokens: 2 });
  await as(person, "PUT", LLM_ORGANIZATION.USER_DEFAULT_MODEL(id), { model_id: house!.id });
  expect((await ask(person, house!.id)).status).toBe(200);
  expect(models.requests.at(-1)!.headers.authorization).toBe("Bearer sk-of-the-house");
  // The house's own price applies, not the 1.05 of other models: 500 fresh tokens at 2 per
  // thousand make 1, 500 cached ones cost 0, and 100 written at 10 per thousand make 1.
  expect(await usage(person, id)).toMatchObject({ total_credits: "2" });
  // nobody uses them in the name of others
  const stranger = await backend.createTeam();
  expect((await ask(person, house!.id, { organization_id: stranger.id })).status).toBe(403);
  expect((await as(person, "DELETE", LLM_ORGANIZATION.DELETE_MODEL(id, house!.id))).status).toBe(403);

  await backend.crash();
  // The default is compared with the id from before the crash, so a house model must keep its id
  // over a restart.
  expect(await catalog()).toMatchObject({ user_default_model_id: house!.id });
  // One event: the answered question was neither lost nor booked twice, and the refused one left
  // no trace.
  expect(await usage(person, id)).toMatchObject({ total_credits: "2", event_count: 1 });
});
