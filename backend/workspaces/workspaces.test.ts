/*
 * Checks over HTTP how a workspace is changed, given its approval grant and deleted, and which
 * change events follow. Each test calls `setUp` for a new person with two workspaces, a list that
 * gathers the events, and a `request` that sends that person's token unless given another. One
 * backend serves all the tests, so each stops its own subscription at the end.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { CHAT, type ChatSession } from "#protocol/api/chat.ts";
import { SPACE_EVENT, WORKSPACE, type WorkspaceRecord } from "#protocol/api/workspace.ts";
import { startTestBackend, type TestBackend } from "../testing.ts";

let backend: TestBackend;
beforeAll(async () => void (backend = await startTestBackend()));
afterAll(() => backend.close());

async function setUp() {
  const person = await backend.signUp();
  const workspaces = [await backend.createWorkspace(person), await backend.createWorkspace(person)] as const;
  // Payload and audience are merged into one object, so a single comparison checks both what was
  // announced and to whom.
  const changes = new Array<unknown>();
  const stop = backend.events.subscribe(({ type, payload, audience }) => {
    if (type === SPACE_EVENT.LIST_CHANGED) changes.push({ ...payload, audience });
  });
  const request = <Data = WorkspaceRecord>(
    method: string,
    path: string,
    body?: unknown,
    token = person.token,
  ) => backend.request<Data>(method, path, { body, token });
  return { person, workspaces, changes, stop, request };
}

test("a workspace changes and goes, and its owner's windows hear of it", async () => {
  const { person, workspaces, changes, stop, request } = await setUp();
  const [one, other] = workspaces;

  const renamed = await request("PATCH", WORKSPACE.UPDATE(one.id), {
    name: " Site ",
    working_dir: "/srv/new",
  });
  expect(renamed.data).toMatchObject({ name: "Site", working_dir: "/srv/new", working_dir_type: "code" });
  const freed = await request("PATCH", WORKSPACE.APPROVAL_GRANT(one.id), { approval_grant: "auto" });
  // The name set by the request before is still there, so setting the grant leaves the other
  // fields alone.
  expect(freed.data).toMatchObject({ name: "Site", approval_grant: "auto" });

  const place = { organization_id: one.organization_id, workspace_id: one.id };
  const session = await request<ChatSession>("POST", CHAT.CREATE, place);
  expect((await request("DELETE", WORKSPACE.DELETE(one.id))).status).toBe(200);
  // The session was made inside the workspace and goes with it.
  expect((await request("GET", CHAT.SESSION(session.data!.id))).status).toBe(404);
  // With the first workspace gone this is the person's last, and it has to stay.
  expect(await request("DELETE", WORKSPACE.DELETE(other.id))).toMatchObject({
    status: 409,
    code: "LAST_WORKSPACE",
  });

  const about = { space_id: one.id, organization_id: one.organization_id, audience: { userId: person.id } };
  // The comparison is exact and in order: the refused deletion of `other` must announce nothing,
  // or a fourth entry would fail it.
  expect(changes).toEqual(["updated", "updated", "deleted"].map((action) => ({ action, ...about })));
  stop();
});

test.each([
  ["another one's folder", (other: WorkspaceRecord) => ({ working_dir: `${other.working_dir}/` }), 409],
  [
    "rules in the place of others that were written meanwhile",
    () => ({ custom_rules: "Mine", before: { custom_rules: "What I have seen" } }),
    409,
  ],
  ["no name", () => ({ name: " " }), 400],
  ["an unknown kind of folder", () => ({ working_dir_type: "secret" }), 400],
])("a workspace refuses %s", async (_, patch, status) => {
  const { workspaces, changes, stop, request } = await setUp();
  const [one, other] = workspaces;
  // The patch is built only here, because the folder case needs the second workspace: its path
  // with a slash added must still count as the same folder.
  expect((await request("PATCH", WORKSPACE.UPDATE(one.id), patch(other))).status).toBe(status);
  expect(changes).toEqual([]);
  stop();
});

test("nobody else changes a workspace, not even a colleague", async () => {
  const { workspaces, stop, request } = await setUp();
  const { token } = await backend.signUp();
  for (const [method, path, body] of [
    ["PATCH", WORKSPACE.UPDATE(workspaces[0].id), { name: "Mine" }],
    ["PATCH", WORKSPACE.APPROVAL_GRANT(workspaces[0].id), { approval_grant: "full_access" }],
    ["DELETE", WORKSPACE.DELETE(workspaces[0].id), undefined],
  ] as const)
    expect((await request(method, path, body, token)).status).toBe(404);
  stop();
});
