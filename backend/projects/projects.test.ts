/*
 * Drives the project routes end to end over one backend that all tests share, sending requests as
 * different people and checking status, code and data. Each test founds its own team and project
 * through setUp, so tests do not see each other's rows. Within a test the steps build on one
 * another: a later expectation often depends on the state that an earlier request left behind, so
 * their order matters.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { DOCUMENT, type DocumentAnswer } from "#protocol/api/document.ts";
import { NOTIFICATIONS, type NotificationList } from "#protocol/api/notifications.ts";
import { ORGANIZATION, ORGANIZATION_MEMBER } from "#protocol/api/organization.ts";
import {
  type ActivityPage,
  PROJECT,
  type ProjectDetail,
  type ProjectInvitationRecord,
  type ProjectList,
  type ProjectMemberRecord,
  type ProjectRole,
} from "#protocol/api/project.ts";
import { withQuery } from "#protocol/api/path.ts";
import {
  ACCESS_REQUEST,
  COLLECTION,
  CONTEXT_ITEM,
  type ItemPage,
  type KnowledgeTree,
  RESOURCE_TRASH,
  type ResourceCollection,
} from "#protocol/api/resource.ts";
import { WORKSPACE, type WorkspaceRecord } from "#protocol/api/workspace.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";
import { projectsIn } from "./testing.ts";

let backend: TestBackend;
beforeAll(async () => {
  backend = await startTestBackend();
  ({ as, placeFor, found } = projectsIn(backend));
});
afterAll(() => backend.close());

/**
 * The helpers need a running backend, so they are undefined until beforeAll fills them in. Use
 * them inside tests or functions that tests call, not while the module loads.
 */
let { as, placeFor, found } = {} as ReturnType<typeof projectsIn>;

/**
 * "owner" is excluded because founding a project already brings its owner. The roles passed become
 * the keys of people, so setUp("editor") gives people.editor.
 */
async function setUp<Role extends Exclude<ProjectRole, "owner">>(...roles: Role[]) {
  const founded = await found(...roles);
  const { team, owner, project } = founded;
  const members = async () =>
    (await as<{ memberships: ProjectMemberRecord[] }>(owner, "GET", PROJECT.MEMBERSHIPS(project.id))).data
      .memberships;
  // The list is fetched anew on each call and as the owner, so it works only while the owner may
  // see the members, and gives undefined for somebody who has left.
  const memberOf = async ({ id }: TestPerson) => (await members()).find(({ user_id }) => user_id === id)!;
  // The whole answer is returned unchecked, so that a test can look at the status of a refused
  // write as well as at the document of a successful one.
  const write = (person: TestPerson) =>
    as<DocumentAnswer>(person, "POST", DOCUMENT.CREATE, {
      organization_id: team.id,
      space_id: project.id,
      title: "Plan",
    });
  return { ...founded, memberOf, write };
}

test("a project comes with a workspace for whoever makes it, or not at all", async () => {
  const { team, owner, project, workspace } = await setUp();
  expect(project).toMatchObject({ type: "team_space", my_role: "owner", member_count: 1 });
  expect(workspace).toMatchObject({ project_id: project.id, working_dir: "/launch" });

  // The trailing slash does not make another directory: "/launch/" on the same device collides
  // with the first project's "/launch".
  const again = await as(owner, "POST", PROJECT.CREATE, {
    organization_id: team.id,
    name: "Second",
    workspace: { device_id: workspace.device_id, working_dir: "/launch/" },
  });
  expect(again).toMatchObject({ status: 409, code: "WORKING_DIR_CONFLICT" });
  // The refused request must leave no project behind, so "Second" may not show up in the list.
  const list = await as<ProjectList>(owner, "GET", `${PROJECT.LIST}?organization_id=${team.id}`);
  expect(list.data.projects.map(({ name }) => name)).toEqual(["Launch"]);
});

test("somebody invited sees the project with their yes, and gets a workspace of their own", async () => {
  const { team, owner, project } = await setUp();
  // The guest is a viewer in the organization and the request names no role, so the "editor" seen
  // below comes from the invitation's default and not from their organization role.
  const guest = await team.add("viewer");
  const body = { user_id: guest.id };
  const { data: invitation } = await as<ProjectInvitationRecord>(
    owner,
    "POST",
    PROJECT.INVITE(project.id),
    body,
  );
  // An open invitation gives no sight of the project itself; it shows only in the guest's own
  // pending list.
  expect(await as(guest, "GET", PROJECT.DETAIL(project.id))).toMatchObject({ status: 404 });
  expect(await as(guest, "GET", PROJECT.PENDING_INVITATIONS)).toMatchObject({
    data: { invitations: [{ id: invitation.id, project_name: "Launch", role: "editor" }] },
  });

  // The stranger belongs to the same organization, so the 404 below can only come from the
  // invitation being somebody else's.
  const stranger = await team.add("editor");
  const accept = { accept: true, workspace: await placeFor(guest, "/mine") };
  expect(await as(stranger, "POST", PROJECT.RESPOND(invitation.id), accept)).toMatchObject({ status: 404 });
  expect(await as(guest, "POST", PROJECT.RESPOND(invitation.id), accept)).toMatchObject({
    data: { project: { my_role: "editor", member_count: 2 }, workspace: { working_dir: "/mine" } },
  });
  // Asking again with another directory gives back the workspace that exists: "/mine" stays and
  // "/other" is ignored.
  const ensured = await as<WorkspaceRecord>(guest, "POST", PROJECT.ENSURE_WORKSPACE(project.id), {
    ...accept.workspace,
    working_dir: "/other",
  });
  expect(ensured.data.working_dir).toBe("/mine");
  // Workspaces belong to a person within a project, so the guest's "/mine" leaves the owner's
  // "/launch" as it was.
  const { data } = await as<ProjectDetail>(owner, "GET", PROJECT.DETAIL(project.id));
  expect(data.my_workspace?.working_dir).toBe("/launch");
});

// The editor's row is the telling one: they may add pages, but neither change the project nor
// trash a page that somebody else wrote.
test.each<[ProjectRole, { writes: number; changes: number; removes: number }]>([
  ["admin", { writes: 200, changes: 200, removes: 200 }],
  ["editor", { writes: 200, changes: 403, removes: 403 }],
  ["viewer", { writes: 403, changes: 403, removes: 403 }],
])("what the project's %s may do there", async (role, may) => {
  // The cast only settles the type on one key of people; at run time the role of the current row
  // is passed and looked up.
  const { owner, project, people, write } = await setUp(role as "admin");
  const person = people[role as "admin"];
  // The owner writes the page, so the trash request at the end tests power over another person's
  // page and not over one's own.
  const { document } = (await write(owner)).data;
  expect(await as(person, "GET", DOCUMENT.DETAIL(document.id))).toMatchObject({ status: 200 });
  expect((await write(person)).status).toBe(may.writes);
  const change = { name: "Landing", expected_version: 1 };
  expect((await as(person, "PATCH", PROJECT.UPDATE(project.id), change)).status).toBe(may.changes);
  expect((await as(person, "POST", `/kivdoc/documents/${document.id}/trash`)).status).toBe(may.removes);
});

test("whoever changes the project after somebody else is told so", async () => {
  const { owner, project } = await setUp();
  // Both changes claim to start from version 1. The first one moves the project past it, so the
  // second is refused instead of overwriting "one" with "two".
  const change = (description: string) =>
    as(owner, "PATCH", PROJECT.UPDATE(project.id), { description, expected_version: 1 });
  expect((await change("one")).status).toBe(200);
  expect(await change("two")).toMatchObject({ status: 409, code: "VERSION_CONFLICT" });
});

test("a project always has an owner, and members leave what they made", async () => {
  const { team, owner, project, people, memberOf, write } = await setUp("editor", "admin");
  const { editor, admin } = people;
  const { document } = (await write(editor)).data;
  // The owner's membership id is fetched once, since the same address is tried twice: before there
  // is a second owner and after.
  const own = await memberOf(owner);
  const leave = PROJECT.MEMBERSHIP_REMOVE(project.id, own.id);
  expect(await as(owner, "DELETE", leave)).toMatchObject({ status: 409, code: "LAST_OWNER" });
  const takeOver = PROJECT.MEMBERSHIP_UPDATE(project.id, (await memberOf(admin)).id);
  // An admin cannot make themselves owner, but an owner can do it for them. Then there are two
  // owners, and the request that failed with LAST_OWNER goes through.
  expect((await as(admin, "PATCH", takeOver, { role: "owner" })).status).toBe(403);
  expect((await as(owner, "PATCH", takeOver, { role: "owner" })).status).toBe(200);
  expect((await as(owner, "DELETE", leave)).status).toBe(200);

  // the last owner leaves the organisation, and so does who wrote the document
  for (const person of [admin, editor])
    await as(owner, "DELETE", ORGANIZATION_MEMBER.REMOVE(team.id, person.id));
  // The owner had left the project, and its only remaining owner has now been removed from the
  // organization. The project falls to the person who removed them instead of standing without an
  // owner.
  expect(await as(owner, "GET", PROJECT.DETAIL(project.id))).toMatchObject({ data: { my_role: "owner" } });
  // The page was written by the editor; it stays in the project and changes its owner.
  expect(await as(owner, "GET", DOCUMENT.DETAIL(document.id))).toMatchObject({
    data: { document: { space_id: project.id, owner_id: owner.id } },
  });
  // Leaving the organization is recorded as the editor's own departure: actor and target are both
  // the editor, although the owner sent the request.
  const feed = await as<ActivityPage>(owner, "GET", PROJECT.ACTIVITIES(project.id));
  expect(feed.data.activities).toContainEqual(
    expect.objectContaining({ event_type: "member_left", actor_id: editor.id, target_id: editor.id }),
  );
});

test("somebody who is put out reads nothing there any more, and keeps their workspace", async () => {
  const { owner, project, people, memberOf, write } = await setUp("editor");
  const { editor } = people;
  const { document } = (await write(editor)).data;
  const body = await placeFor(editor, "/mine");
  const { data: workspace } = await as<WorkspaceRecord>(
    editor,
    "POST",
    PROJECT.ENSURE_WORKSPACE(project.id),
    body,
  );
  // The membership id is needed here, not the user id, and it has to be read while the editor is
  // still a member.
  const { id } = await memberOf(editor);
  await as(owner, "DELETE", PROJECT.MEMBERSHIP_REMOVE(project.id, id));
  // The two refusals differ: a single page answers 403, while the project's list of items answers
  // 404 as if there were no such project.
  expect((await as(editor, "GET", DOCUMENT.DETAIL(document.id))).status).toBe(403);
  expect((await as(editor, "GET", WORKSPACE.CONTEXT_ITEMS(project.id))).status).toBe(404);
  const { data } = await as<{ workspaces: WorkspaceRecord[] }>(editor, "GET", WORKSPACE.LIST);
  // The workspace outlives the membership and keeps its directory but loses its tie to the
  // project. The key has to be absent altogether; a null project_id would fail the check.
  const kept = data.workspaces.find((one) => one.id === workspace.id);
  expect(kept).toMatchObject({ working_dir: "/mine" });
  expect(kept).not.toHaveProperty("project_id");
});

test("an archived project is read, a trashed one seen by nobody, and what lay in a deleted one stays", async () => {
  const { owner, project, people, write } = await setUp("editor");
  const { editor } = people;
  const { document } = (await write(editor)).data;
  // Asks again on each call, so the same page can be checked after every change of the project's
  // state.
  const read = async () => (await as(editor, "GET", DOCUMENT.DETAIL(document.id))).status;

  expect((await as(editor, "POST", PROJECT.ARCHIVE(project.id))).status).toBe(403);
  await as(owner, "POST", PROJECT.ARCHIVE(project.id));
  // Archiving stops writing but not reading: the editor still gets 200 for the page and 403 for a
  // new one.
  expect([await read(), (await write(editor)).status]).toEqual([200, 403]);
  expect((await as<DocumentAnswer>(editor, "GET", DOCUMENT.DETAIL(document.id))).data.document).toMatchObject(
    {
      status: "archived",
      can_manage: false,
    },
  );
  // nobody could say yes
  const request = { resource_type: "kivdoc", resource_id: document.id, role: "editor" };
  expect((await as(editor, "POST", ACCESS_REQUEST.CREATE, request)).code).toBe("RESOURCE_ARCHIVED");
  // Archive and trash are undone by different routes: RESTORE ends the archiving here, and
  // RESTORE_FROM_TRASH below brings the project back from the trash.
  await as(owner, "POST", PROJECT.RESTORE(project.id));
  await as(owner, "POST", PROJECT.TRASH(project.id));
  expect(await read()).toBe(404);
  await as(owner, "POST", PROJECT.RESTORE_FROM_TRASH(project.id));
  expect(await read()).toBe(200);

  await as(owner, "POST", PROJECT.TRASH(project.id));
  expect((await as(owner, "DELETE", PROJECT.PERMANENT_FROM_TRASH(project.id))).status).toBe(200);
  // Deleting the project for good does not delete the page: its author can still read it, now with
  // no space.
  expect(await as(editor, "GET", DOCUMENT.DETAIL(document.id))).toMatchObject({
    data: { document: { space_id: null } },
  });
});

test("in a project's trash people find what they manage, and elsewhere they empty only what is theirs", async () => {
  const { team, owner, project, people, write } = await setUp("editor", "viewer");
  // The owner and the editor each trash a page of their own, so the project's trash holds two
  // pages by two people.
  for (const person of [owner, people.editor]) {
    const { document } = (await write(person)).data;
    await as(person, "POST", `/kivdoc/documents/${document.id}/trash`);
  }
  // Requests run side by side, but Promise.all keeps their order, so the totals line up with the
  // people passed in.
  const foundBy = async (...all: TestPerson[]) => {
    const found = all.map((person) => as<ItemPage>(person, "GET", ORGANIZATION.TRASH(team.id)));
    return (await Promise.all(found)).map(({ data }) => data.total);
  };
  // The owner manages both pages, the editor only their own, and the viewer none.
  expect(await foundBy(owner, people.editor, people.viewer)).toEqual([2, 1, 0]);
  // Emptying the organization's trash takes only one's own pages. The viewer removes nothing and
  // the owner one, so the owner's total falls from 2 to 1 while the editor's page is still there.
  for (const person of [people.viewer, owner]) await as(person, "POST", ORGANIZATION.TRASH_EMPTY(team.id));
  expect(await foundBy(owner, people.editor)).toEqual([1, 1]);
  // Emptying the project's own trash is different: a viewer is turned away, while the owner clears
  // the editor's page too and both totals reach 0.
  expect((await as(people.viewer, "POST", WORKSPACE.TRASH_EMPTY(project.id))).status).toBe(404);
  await as(owner, "POST", WORKSPACE.TRASH_EMPTY(project.id));
  expect(await foundBy(owner, people.editor)).toEqual([0, 0]);
});

test("a private page is read below a project's page, goes back where it came from, and keeps its place in its person's order", async () => {
  const { team, owner, project, people, write } = await setUp("editor");
  const page = async (organization_id: string, space_id: string | null, title: string) => {
    const request = { organization_id, space_id, title };
    return (await as<DocumentAnswer>(owner, "POST", DOCUMENT.CREATE, request)).data.document.id;
  };
  // Without a space these two pages are private to the owner, whereas the page for meetings is
  // written into the project, where the editor can read it.
  const salaries = await page(team.id, null, "Salaries");
  await page(team.id, null, "Diary");
  const meetings = (await write(owner)).data.document.id;
  const readers = async () => (await as(people.editor, "GET", DOCUMENT.DETAIL(salaries))).status;
  const nest = (parent_id: string | null) => as(owner, "PATCH", CONTEXT_ITEM.DETAIL(salaries), { parent_id });
  const treeOf = async () => {
    const path = withQuery(ORGANIZATION.KNOWLEDGE_TREE(team.id), { owned_only: true });
    return (await as<KnowledgeTree>(owner, "GET", path)).data.roots;
  };

  await nest(meetings);
  expect(await readers()).toBe(200);
  // Below the project's page the private one reports the project as its space, while top_space_id
  // stays null, as it was made outside any space.
  const [below] = (await treeOf()).find(({ resource_id }) => resource_id === meetings)!.children!;
  expect(below).toMatchObject({ space_id: project.id, top_space_id: null });
  // Taking the page out again also ends the editor's access, so the right to read came from the
  // parent alone.
  await nest(null);
  expect(await readers()).toBe(403);

  // one of them may not be changed any more, which says nothing about the others
  await as(owner, "POST", PROJECT.ARCHIVE(project.id));
  // Reversing the present order makes sure that the request has something to change. The list
  // includes the page in the archived project.
  const ids = (await treeOf()).map(({ id }) => id).toReversed();
  const order = { item_ids: ids, parent_id: null };
  await as(owner, "POST", ORGANIZATION.KNOWLEDGE_TREE_REORDER_SIBLINGS(team.id), order);
  expect((await treeOf()).map(({ id }) => id)).toEqual(ids);
  // Guards the comparison above: all three pages must be in the list, or two shorter lists could
  // match and prove too little.
  expect(ids).toHaveLength(3);
});

test("pages of several people part where their project ends, and what one has trashed holds nobody else's back", async () => {
  const { team, owner, project, people, write } = await setUp("editor", "viewer");
  const { editor, viewer } = people;
  // The writers' order sets who owns what: plan and other are the owner's, notes and draft the
  // editor's.
  const [plan, notes, draft, other] = (await Promise.all([owner, editor, editor, owner].map(write))).map(
    ({ data }) => data.document.id,
  ) as [string, string, string, string];
  const treeOf = async (person: TestPerson) =>
    (await as<KnowledgeTree>(person, "GET", ORGANIZATION.KNOWLEDGE_TREE(team.id))).data.roots;
  const atTop = async (person: TestPerson) => new Set((await treeOf(person)).map((page) => page.resource_id));
  // Turns a document id into the id of its tree item. It searches only the top level, so it has to
  // run before the pages move into the folder.
  const idOf = async (id: string) => (await treeOf(owner)).find(({ resource_id }) => resource_id === id)!.id;
  const visited = [await idOf(plan), await idOf(other)];
  // The viewer opens only plan and other, which is why their later notification counts 2 pages and
  // not 4.
  for (const id of visited) await as(viewer, "POST", CONTEXT_ITEM.VISIT(id));
  const { data: folder } = await as<ResourceCollection>(owner, "POST", COLLECTION.CREATE, {
    space_id: project.id,
    name: "Papers",
  });
  for (const id of [plan, draft, other])
    await as(owner, "PATCH", CONTEXT_ITEM.DETAIL(id), { collection_id: folder.id });
  // This page lies in the folder only indirectly, beneath plan, while draft lies in it directly.
  // Both cases must part correctly from the owner's pages.
  await as(editor, "PATCH", CONTEXT_ITEM.DETAIL(notes), { parent_id: visited[0] });
  const home = { parent_id: null, organization_id: team.id };
  const take = async () => (await as(owner, "PATCH", COLLECTION.UPDATE(folder.id), home)).status;

  // The folder cannot leave the project while it holds the editor's live pages; once both are in
  // the trash, the same request succeeds.
  expect(await take()).toBe(403);
  for (const id of [notes, draft]) await as(editor, "POST", RESOURCE_TRASH.kivdoc.TRASH(id));
  expect(await take()).toBe(200);
  const { notifications } = (await as<NotificationList>(viewer, "GET", NOTIFICATIONS.LIST)).data;
  // Two lost pages arrive as one summary instead of two separate notifications.
  expect(notifications).toMatchObject([{ metadata: { action: "removed_summary", count: 2 } }]);
  for (const id of [notes, draft]) await as(editor, "POST", RESOURCE_TRASH.kivdoc.RESTORE(id));
  // The old places of these pages are now in the owner's private folder, so restoring puts them at
  // the editor's top level.
  expect(await atTop(editor)).toEqual(new Set([draft, notes]));

  // Puts the folder back into the project and notes beneath plan, so that the same parting can be
  // checked when the whole project is deleted.
  await as(owner, "PATCH", COLLECTION.UPDATE(folder.id), { parent_id: project.id });
  await as(editor, "PATCH", CONTEXT_ITEM.DETAIL(notes), { parent_id: visited[0] });
  await as(owner, "POST", PROJECT.TRASH(project.id));
  await as(owner, "DELETE", PROJECT.PERMANENT_FROM_TRASH(project.id));
  expect(await atTop(editor)).toEqual(new Set([draft, notes]));
  // The owner still controls their own page after the project that held it is gone.
  expect((await as(owner, "POST", RESOURCE_TRASH.kivdoc.TRASH(plan))).status).toBe(200);
});

test("whoever loses something finds in their bell what happened to it, until it is back", async () => {
  const { team, owner, project, people, memberOf, write } = await setUp("editor", "viewer");
  const { editor, viewer } = people;
  const { document } = (await write(editor)).data;
  // The viewer has to have opened the page to be told later that it was taken away.
  await as(viewer, "POST", CONTEXT_ITEM.VISIT(document.id));
  // Some notifications name what happened under event and others under action; event wins when
  // both are there.
  const newsOf = async (person: TestPerson) => {
    const { notifications } = (await as<NotificationList>(person, "GET", NOTIFICATIONS.LIST)).data;
    return notifications.map(({ metadata }) => metadata["event"] ?? metadata["action"]);
  };
  const membership = async (person: TestPerson) =>
    PROJECT.MEMBERSHIP_UPDATE(project.id, (await memberOf(person)).id);

  await as(owner, "POST", PROJECT.ARCHIVE(project.id));
  // Whoever archives the project is not told about it; only the editor is.
  expect([await newsOf(editor), await newsOf(owner)]).toEqual([["archived"], []]);
  await as(owner, "POST", PROJECT.RESTORE(project.id));
  await as(owner, "POST", PROJECT.TRASH(project.id));
  // The earlier "archived" is gone once the project was restored, so "trashed" stands alone, and
  // it disappears in turn after the next restore.
  expect(await newsOf(editor)).toEqual(["trashed"]);
  await as(owner, "POST", PROJECT.RESTORE_FROM_TRASH(project.id));
  expect(await newsOf(editor)).toEqual([]);

  const place = { item_ids: [document.id], collection_id: null, organization_id: team.id };
  await as(editor, "POST", CONTEXT_ITEM.MOVE, place);
  // Moving the page out of the project takes it from the viewer, who had opened it. The owner, who
  // had not, hears nothing.
  expect([await newsOf(viewer), await newsOf(owner)]).toEqual([["removed"], []]);
  await as(owner, "PATCH", await membership(editor), { role: "viewer" });
  expect(await newsOf(editor)).toEqual(["role_changed"]);
  await as(owner, "DELETE", await membership(editor));
  // Being removed replaces the earlier news of the changed role, so the editor's list still holds
  // one entry.
  expect(await newsOf(editor)).toEqual(["removed"]);

  // Leaving by oneself brings no news: the "removed" that the viewer still has at the end is the
  // one about the moved page.
  await as(viewer, "DELETE", await membership(viewer));
  await write(owner);
  await as(owner, "POST", PROJECT.TRASH(project.id));
  await as(owner, "DELETE", PROJECT.PERMANENT_FROM_TRASH(project.id));
  // The owner deleted the project themselves and is told all the same, because their page outlived
  // it and came to them.
  expect([await newsOf(viewer), await newsOf(owner)]).toEqual([["removed"], ["inherited"]]);
});

test("whoever may no longer invite lets nobody in by an earlier invitation", async () => {
  const { team, owner, project, people, memberOf } = await setUp("admin");
  const guest = await team.add("editor");
  const invite = () =>
    as<ProjectInvitationRecord>(people.admin, "POST", PROJECT.INVITE(project.id), { user_id: guest.id });
  const { data: invitation } = await invite();
  const member = PROJECT.MEMBERSHIP_UPDATE(project.id, (await memberOf(people.admin)).id);
  // Only the inviter's role changes here; nobody withdraws the invitation. The guest's yes must
  // fail all the same, since the admin who asked them is now an editor.
  await as(owner, "PATCH", member, { role: "editor" });
  const accept = await as(guest, "POST", PROJECT.RESPOND(invitation.id), { accept: true });
  expect(accept.status).toBe(404);
});

test("whoever runs the organisation knows its projects, and reads them once they have joined", async () => {
  const { team, owner, project, write } = await setUp();
  const { document } = (await write(owner)).data;
  const boss = await team.add("admin");
  const list = `${PROJECT.LIST}?organization_id=${team.id}`;
  // The plain list holds only projects the person belongs to. With the organization's scope the
  // same project appears, with a null role.
  expect(await as(boss, "GET", list)).toMatchObject({ data: { total: 0 } });
  expect(await as(boss, "GET", `${list}&scope=organization`)).toMatchObject({
    data: { projects: [{ name: "Launch", my_role: null }] },
  });
  // Seeing that a project exists does not open its pages; the same request succeeds after joining.
  expect((await as(boss, "GET", DOCUMENT.DETAIL(document.id))).status).toBe(403);
  expect((await as(boss, "POST", PROJECT.JOIN(project.id))).status).toBe(201);
  expect((await as(boss, "GET", DOCUMENT.DETAIL(document.id))).status).toBe(200);
  const { data } = await as<ActivityPage>(owner, "GET", PROJECT.ACTIVITIES(project.id));
  // The whole feed is compared, newest first, so an extra or missing entry fails the test as
  // surely as a wrong order.
  expect(data.activities.map(({ event_type, actor_id }) => [event_type, actor_id])).toEqual([
    ["member_joined", boss.id],
    ["asset_created", owner.id],
    ["space_created", owner.id],
  ]);
  const items = await as<ItemPage>(boss, "GET", WORKSPACE.CONTEXT_ITEMS(project.id));
  expect(items.data.items.map(({ title }) => title)).toEqual(["Plan"]);
});
