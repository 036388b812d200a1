import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { AGENT, type AgentList, type AgentRecord, ORGANIZATION_AGENT } from "#protocol/api/agent.ts";
import { ORGANIZATION, type OrganizationRecord } from "#protocol/api/organization.ts";
import { deviceModelId } from "#protocol/host/openaiCodex.ts";
import { openDatabase } from "../core/database.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";
import { AGENT_MIGRATIONS } from "./schema.ts";

let backend: TestBackend;
beforeAll(async () => void (backend = await startTestBackend()));
afterAll(() => backend.close());

const as = <Data = AgentRecord>(person: TestPerson, method: string, path: string, body?: unknown) =>
  backend.request<Data>(method, path, { token: person.token, body });
const agentsOf = async (person: TestPerson, organizationId: string) =>
  (await as<AgentList>(person, "GET", ORGANIZATION_AGENT.LIST(organizationId))).data!.agents;

it("stand in every organisation from its first day, also in those that are older than they", async () => {
  const ada = await backend.signUp();
  const own = (await as<OrganizationRecord>(ada, "GET", ORGANIZATION.DEFAULT)).data!;
  const team = await backend.createTeam(ada);
  for (const id of [own.id, team.id])
    expect(await agentsOf(ada, id)).toMatchObject([
      { organization_id: id, is_default: true, agent_config: {} },
    ]);

  const folder = mkdtempSync(join(tmpdir(), "norvane-agents-"));
  const db = openDatabase(join(folder, "old.db"));
  db.migrate("old", [
    `CREATE TABLE users (id TEXT PRIMARY KEY);
    CREATE TABLE organizations (id TEXT PRIMARY KEY, created_at TEXT NOT NULL);
    INSERT INTO organizations VALUES ('a', '2025'), ('b', '2025');`,
  ]);
  db.migrate("agents", AGENT_MIGRATIONS);
  const agents = db.all<{ id: string; organization_id: string }>`SELECT id, organization_id FROM agents`;
  expect(agents.map(({ organization_id }) => organization_id).toSorted()).toEqual(["a", "b"]);
  expect(agents[0]!.id).toMatch(/^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-a[0-9a-f]{3}-[0-9a-f]{12}$/);
  db.close();
  rmSync(folder, { recursive: true });
});

it("are changed by their makers and admins; what somebody tells them personally stays between the two", async () => {
  const team = await backend.createTeam();
  const [viewer, maker, admin] = [
    await team.add("viewer"),
    await team.add("editor"),
    await team.add("admin"),
  ];
  const request = { organization_id: team.id, name: "Reviewer" };
  expect((await as(viewer, "POST", AGENT.CREATE, request)).status).toBe(403);
  const { id } = (await as(maker, "POST", AGENT.CREATE, request)).data!;
  const other = await team.add("editor");
  for (const [person, status] of [
    [viewer, 403],
    [other, 403],
    [maker, 200],
    [admin, 200],
  ] as const)
    expect((await as(person, "PUT", AGENT.UPDATE(id), { custom_rules: "Be strict." })).status).toBe(status);

  // what the other has written meanwhile isn't replaced unseen
  const late = { custom_rules: "Be kind.", rules_before: "" };
  expect(await as(maker, "PUT", AGENT.UPDATE(id), late)).toMatchObject({ code: "VERSION_CONFLICT" });

  await as(viewer, "PUT", AGENT.UPDATE(id), { personal_rules: "Call me V." });
  await as(viewer, "PATCH", AGENT.PREFERRED_MODEL(id), { model_id: deviceModelId("m") });
  expect((await as(viewer, "GET", AGENT.DETAIL(id))).data).toMatchObject({
    custom_rules: "Be strict.",
    personal_rules: "Call me V.",
    preferred_model_id: deviceModelId("m"),
  });
  expect((await as(admin, "GET", AGENT.DETAIL(id))).data).toMatchObject({
    personal_rules: "",
    preferred_model_id: null,
  });
  expect((await as(await backend.signUp(), "GET", AGENT.DETAIL(id))).status).toBe(403);
});

it("keep the areas of their settings that a change doesn't name", async () => {
  const { owner, id: organizationId } = await backend.createTeam();
  const [agent] = await agentsOf(owner, organizationId);
  const change = async (agent_config: object) =>
    (await as(owner, "PUT", AGENT.UPDATE(agent!.id), { agent_config })).data!.agent_config;
  await change({ memory: { version: 2 }, shell: { on: true } });
  expect(await change({ memory: { version: 3 } })).toEqual({ memory: { version: 3 }, shell: { on: true } });
  expect(await change({ shell: null })).toEqual({ memory: { version: 3 } });
});

it("leave service and come back, except for the organisation's own", async () => {
  const { owner, id: organizationId } = await backend.createTeam();
  const [own] = await agentsOf(owner, organizationId);
  const { id } = (await as(owner, "POST", AGENT.CREATE, { organization_id: organizationId, name: "Second" }))
    .data!;
  expect((await as(owner, "DELETE", AGENT.DELETE(own!.id))).code).toBe("DEFAULT_AGENT");
  await as(owner, "DELETE", AGENT.DELETE(id));
  expect(await agentsOf(owner, organizationId)).toHaveLength(1);
  const retired = await as<AgentList>(owner, "GET", ORGANIZATION.DEACTIVATED_AGENTS(organizationId));
  expect(retired.data!.agents).toMatchObject([{ id }]);
  await as(owner, "POST", AGENT.REACTIVATE(id));
  expect(await agentsOf(owner, organizationId)).toHaveLength(2);
  await as(owner, "DELETE", AGENT.PERMANENT_DELETE(id));
  expect((await as(owner, "GET", AGENT.DETAIL(id))).status).toBe(404);
});
