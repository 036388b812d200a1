/*
 * Runs the sub-agent routes against a test backend shared by the file, following one sub-agent
 * from creation to deletion. A second person tries the same paths to show that only the
 * workspace's owner gets through.
 */
import { afterAll, beforeAll, expect, it } from "vitest";
import { type SubagentRoleTemplate, WORKSPACE } from "#protocol/api/workspace.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";

let backend: TestBackend;
beforeAll(async () => void (backend = await startTestBackend()));
afterAll(() => backend.close());

it("belong to the owner of their workspace, each with a name of its own", async () => {
  const [ada, ben] = [await backend.signUp(), await backend.signUp()];
  const { id } = await backend.createWorkspace(ada);
  const ask = <Data = SubagentRoleTemplate>(
    person: TestPerson,
    method: string,
    path: string,
    body?: object,
  ) => backend.request<Data>(method, path, { token: person.token, body });
  // Only the two required fields; the rest must come from the defaults.
  const template = { name: "Reviewer", subagent_type: "explore" };
  const { data: added } = await ask(ada, "POST", WORKSPACE.ADD_SUBAGENT(id), template);
  expect(added).toMatchObject({ ...template, is_enabled: true, allowed_tools: [], version: 1 });

  // Names are compared without regard to case, so "reviewer" clashes with "Reviewer".
  expect((await ask(ada, "POST", WORKSPACE.ADD_SUBAGENT(id), { ...template, name: "reviewer" })).code).toBe(
    "SUBAGENT_NAME_TAKEN",
  );
  // The name is free, so the 404 comes from ownership alone.
  expect((await ask(ben, "POST", WORKSPACE.ADD_SUBAGENT(id), { ...template, name: "B" })).status).toBe(404);
  const path = WORKSPACE.UPDATE_SUBAGENT(id, added!.id);
  expect((await ask(ben, "PATCH", path, { is_enabled: false })).status).toBe(404);
  // Sending its own name again is no clash, and the unnamed subagent_type survives.
  expect((await ask(ada, "PATCH", path, { name: "Reviewer", is_enabled: false })).data).toMatchObject({
    subagent_type: "explore",
    is_enabled: false,
    version: 2,
  });
  await ask(ada, "DELETE", WORKSPACE.DELETE_SUBAGENT(id, added!.id));
  const { data } = await ask<{ subagents: [] }>(ada, "GET", WORKSPACE.SUBAGENTS(id));
  expect(data!.subagents).toEqual([]);
});
