/*
 * Checks the lists, folders, page tree, trash, sharing, files and agent runs mostly through the
 * backend's routes, and now and then by calling its resources directly. Each test starts with a
 * backend of its own, in which ann has made a team and bob has joined it as editor, and closes it
 * afterwards. Pages are mostly made without a request, as kinds that `createPages` registers, and
 * are then read or changed by what the routes answer. Time passes only where a test skips it, and
 * a crash stands for a new start.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { AGENT_RUN_HEADER } from "#protocol/api/notice.ts";
import { ORGANIZATION } from "#protocol/api/organization.ts";
import { type Query, withQuery } from "#protocol/api/path.ts";
import {
  type BatchAnswer,
  COLLECTION,
  type ResourceCollection,
  CONTEXT_ITEM,
  type ContextItem,
  type FileLink,
  type ItemPage,
  type KnowledgeTree,
  type KnowledgeTreeNode,
  RESOURCE_READERS,
  RESOURCE_SHARING,
  RESOURCE_TRASH,
  type ResourceReaders,
  SHARED_PLACEMENT,
  SHARED_WITH_ME,
} from "#protocol/api/resource.ts";
import { type PresignAnswer, STORAGE, type StoredFileRecord } from "#protocol/api/storage.ts";
import { WORKSPACE } from "#protocol/api/workspace.ts";
import { RESOURCE_TOPIC } from "#protocol/gateway.ts";
import { DAY, HOUR } from "../core/time.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";
import { createPages } from "./testing.ts";

let backend: TestBackend;
let ann: TestPerson;
let bob: TestPerson;
let organizationId: string;
/**
 * Some tests register the kind again with more abilities and assign the result here. `add` reads
 * this variable when it is called, so it makes its pages with the latest of them.
 */
let pages: ReturnType<typeof createPages>;

beforeEach(async () => {
  backend = await startTestBackend();
  ann = await backend.signUp();
  const team = await backend.createTeam(ann);
  organizationId = team.id;
  bob = await team.add("editor");
  pages = createPages(backend.resources, "kivdoc");
});
afterEach(() => backend.close());

/**
 * Gives the data alone and doesn't look at the status: where a refusal is possible, ask with
 * `refusal`.
 */
const ask = async <Data>(person: TestPerson, method: string, path: string, body?: unknown) =>
  (await backend.request<Data>(method, path, { token: person.token, body })).data!;
/**
 * Gives the code of a refusal, or undefined if the request went through, which is why
 * `toBeUndefined` means success below.
 */
const refusal = async (person: TestPerson, method: string, path: string, body?: unknown) =>
  (await backend.request(method, path, { token: person.token, body })).code;

/**
 * Makes a page in ann's own Drive unless `more` says otherwise, and gives the id of the resource,
 * not that of its entry in the lists.
 */
const add = (title: string, more: object = {}) =>
  pages.add({ organization_id: organizationId, owner_id: ann.id, title, ...more });
const itemsOf = (query: Query = {}, person = ann) =>
  ask<ItemPage>(person, "GET", withQuery(ORGANIZATION.CONTEXT_ITEMS(organizationId), query));
/**
 * The folder may be a workspace too. Sorting by title keeps the result independent of when things
 * were made or changed.
 */
const titlesIn = async (folder: string) =>
  (await itemsOf({ collection_id: folder, sort: "title" })).items.map(({ title }) => title);
const foldersOf = async (query: Query = { organization_id: organizationId }) =>
  (await ask<{ collections: ResourceCollection[] }>(ann, "GET", withQuery(COLLECTION.LIST, query)))
    .collections;
const addFolder = async (name: string, parent_id?: string) =>
  (
    await ask<ResourceCollection>(ann, "POST", COLLECTION.CREATE, {
      organization_id: organizationId,
      name,
      parent_id,
    })
  ).id;
/**
 * Finds the id of the entry that belongs to a resource, which parents need. It looks through the
 * first page of ann's active things, so it finds nothing that is archived or in the trash.
 */
const idOf = async (resourceId: string) =>
  (await itemsOf()).items.find(({ resource_id }) => resource_id === resourceId)!.id;

describe("a list", () => {
  it("comes page by page in each order, pinned things first", async () => {
    for (const title of ["Plan 10", "Plan 2", "报告", "äther"]) add(title);
    await ask(ann, "PATCH", CONTEXT_ITEM.DETAIL(add("zebra")), { is_pinned: true });
    const titles = async (query: Query) =>
      (await itemsOf({ view: "own", ...query })).items.map(({ title }) => title);
    // Numbers in titles count as numbers, so 2 stands before 10, and "ä" sorts with the Latin
    // letters. "zebra" would come after the Plans, but it is pinned.
    expect(await titles({ sort: "title" })).toEqual(["zebra", "äther", "Plan 2", "Plan 10", "报告"]);
    // "zebra" was added last and still leads, as pinning comes before any order. Things made at
    // the same instant follow their rowid, in the same direction as the sort.
    expect(await titles({ sort: "created", direction: "asc" })).toEqual([
      "zebra",
      "Plan 10",
      "Plan 2",
      "报告",
      "äther",
    ]);
    // Page 2 of size 2 skips (2 - 1) * 2 = 2 entries, "zebra" and "äther". The total still counts
    // all five.
    const second = await itemsOf({ view: "own", sort: "title", page: 2, page_size: 2 });
    expect(second).toMatchObject({
      total: 5,
      page_size: 2,
      items: [{ title: "Plan 2" }, { title: "Plan 10" }],
    });
    expect(await itemsOf({ item_type: "kivdata,file" })).toMatchObject({ total: 0, items: [] });
  });

  it("remembers what each person had open last", async () => {
    const [first, second] = [add("First"), add("Second")];
    add("Never");
    await ask(ann, "POST", CONTEXT_ITEM.VISIT(second));
    // Without this step both visits could carry the same time. "First" is visited last though it
    // was added first, so only the visits can explain the order expected below.
    backend.skip(1000);
    await ask(ann, "POST", CONTEXT_ITEM.VISIT(first));
    const { items } = await itemsOf({ view: "recent" });
    expect(items.map(({ title }) => title)).toEqual(["First", "Second"]);
    expect(await refusal(bob, "POST", CONTEXT_ITEM.VISIT(first))).toBe("ACCESS_DENIED");
  });
});

describe("folders", () => {
  it("take things in, go to the trash with them, and come back with them", async () => {
    const [work, papers] = [await addFolder("Work"), await addFolder("Papers")];
    const inner = await addFolder("Inner", work);
    const [plan, note] = [add("Plan"), add("Note", { collection_id: inner })];
    // Each thing is moved in a transaction of its own, so the id that doesn't exist fails alone:
    // two ids less one failure leave one changed.
    const moved = await ask<BatchAnswer>(ann, "POST", CONTEXT_ITEM.MOVE, {
      item_ids: [await idOf(plan), "nothing"],
      collection_id: work,
    });
    expect(moved).toMatchObject({ changed: 1, failed: [{ id: "nothing" }] });
    expect(await refusal(ann, "PATCH", COLLECTION.UPDATE(work), { parent_id: inner })).toBe("PARENT_CYCLE");
    await ask(ann, "PATCH", COLLECTION.UPDATE(work), { parent_id: papers });
    // The count of a folder takes in only what lies directly in it: "Work" has Plan, while Note
    // counts for "Inner".
    expect(await foldersOf()).toMatchObject([
      { name: "Papers", children: [{ name: "Work", item_count: 1, children: [{ name: "Inner" }] }] },
    ]);

    // Two are the things, Plan and Note. The three folders that go with them aren't counted.
    expect(await ask(ann, "DELETE", COLLECTION.DELETE(papers))).toEqual({ trashed: 2 });
    expect(await foldersOf()).toEqual([]);
    expect(await itemsOf()).toMatchObject({ total: 0 });
    // one thing alone brings the way to it back, and the folder then all the rest
    await ask(ann, "POST", RESOURCE_TRASH.kivdoc.RESTORE(note));
    // The folder can be opened again, so "Inner" and those above it came back with the note. Plan
    // was not asked for and stays in the trash.
    expect(await titlesIn(inner)).toEqual(["Note"]);
    expect(await titlesIn(work)).toEqual([]);
    await ask(ann, "POST", COLLECTION.RESTORE(papers));
    expect(await titlesIn(work)).toEqual(["Plan"]);
  });

  it("of a workspace stand in the Drive, and stay when it goes", async () => {
    const space = await backend.createWorkspace(ann, organizationId);
    await backend.createWorkspace(ann, organizationId);
    const { id: drafts } = await ask<ResourceCollection>(ann, "POST", COLLECTION.CREATE, {
      space_id: space.id,
      name: "Drafts",
    });
    const draft = add("Draft", { space_id: space.id, collection_id: drafts });
    const report = add("Report", { space_id: space.id });
    // `toMatchObject` compares the length of arrays too, so this also shows that the second
    // workspace, which is empty, isn't among the folders.
    expect(await foldersOf()).toMatchObject([
      { id: space.id, item_count: 1, children: [{ name: "Drafts" }] },
    ]);
    // The id of a workspace works as that of a folder and lists only its top level: Draft lies one
    // folder deeper.
    expect(await titlesIn(space.id)).toEqual(["Report"]);
    expect(await refusal(bob, "GET", WORKSPACE.CONTEXT_ITEMS(space.id))).toBe("NOT_FOUND");

    const home = { parent_id: null, organization_id: organizationId };
    // A folder that leaves the workspace takes its contents along, so the draft now belongs to
    // ann's Drive. The next request but one brings both back before the workspace is deleted.
    await ask(ann, "PATCH", COLLECTION.UPDATE(drafts), home);
    expect(pages.find(draft)).toMatchObject({ space_id: null, owner_id: ann.id });
    await ask(ann, "PATCH", COLLECTION.UPDATE(drafts), { parent_id: space.id });

    await ask(ann, "DELETE", WORKSPACE.DELETE(space.id));
    // Deleting the workspace deletes nothing in it. A plain folder of the same name takes its
    // place in the Drive, with Report at its top and the draft still in "Drafts".
    expect([draft, report].map((id) => pages.find(id)!.space_id)).toEqual([null, null]);
    const [kept] = await foldersOf();
    expect(kept).toMatchObject({
      name: space.name,
      space_id: null,
      item_count: 1,
      children: [{ item_count: 1 }],
    });
    expect(await titlesIn(kept!.id)).toEqual(["Report"]);
  });

  it("of a deleted workspace that held only trash show with the first thing that comes back", async () => {
    const space = await backend.createWorkspace(ann, organizationId);
    await backend.createWorkspace(ann, organizationId);
    const draft = add("Draft", { space_id: space.id });
    await ask(ann, "POST", RESOURCE_TRASH.kivdoc.TRASH(draft));
    await ask(ann, "DELETE", WORKSPACE.DELETE(space.id));
    // With nothing but trash in it the former workspace isn't shown. The folder appears only when
    // the draft is restored and has to stand somewhere.
    expect(await foldersOf()).toEqual([]);
    await ask(ann, "POST", RESOURCE_TRASH.kivdoc.RESTORE(draft));
    expect(await foldersOf()).toMatchObject([{ name: space.name, item_count: 1 }]);
  });

  it("of one person hold what others shared with them, wherever that lies for its owner", async () => {
    const plan = add("Plan", { collection_id: await addFolder("Hers") });
    await ask(ann, "POST", RESOURCE_SHARING.INVITE("doc", plan), {
      user_ids: [bob.id],
      permission: "editor",
    });
    const { documents } = await ask<{ documents: object[] }>(bob, "GET", SHARED_WITH_ME.DOCUMENTS);
    // Bob learns who shared the plan and what he may do with it, but not that it lies in ann's
    // folder "Hers".
    expect(documents).toMatchObject([
      {
        document_id: plan,
        permission: "editor",
        shared_by: { id: ann.id },
        location: { kind: "restricted" },
      },
    ]);
    const { id: his } = await ask<ResourceCollection>(bob, "POST", COLLECTION.CREATE, {
      organization_id: organizationId,
      name: "His",
    });
    const place = { resource_type: "doc", resource_id: plan };
    await ask(bob, "POST", SHARED_PLACEMENT.SET(organizationId), { ...place, collection_id: his });
    // The folder in this entry is bob's, taken from his placement. The row itself keeps ann's
    // folder, as the count of "Hers" shows at the end.
    expect(await itemsOf({ collection_id: his }, bob)).toMatchObject({
      items: [{ title: "Plan", collection_id: his }],
    });
    // The placement is bob's alone. His folder lies in his Drive, which is not among the places
    // ann reaches, so for her it doesn't exist.
    expect(
      await refusal(
        ann,
        "GET",
        withQuery(ORGANIZATION.CONTEXT_ITEMS(organizationId), { collection_id: his }),
      ),
    ).toBe("NOT_FOUND");
    await ask(bob, "POST", SHARED_PLACEMENT.DISMISS(organizationId), place);
    // A dismissed thing goes from the shared view and from the plain list as well, although the
    // grant itself still stands.
    expect(await itemsOf({ view: "shared" }, bob)).toMatchObject({ total: 0 });
    expect(await itemsOf({ item_type: "kivdoc" }, bob)).toMatchObject({ total: 0 });
    await ask(ann, "DELETE", RESOURCE_SHARING.REMOVE_COLLABORATOR("doc", plan, bob.id));
    await ask(ann, "POST", RESOURCE_SHARING.INVITE("doc", plan), {
      user_ids: [bob.id],
      permission: "viewer",
    });
    // Sharing it anew undoes the dismissal: without that bob would never see in his lists what he
    // was invited to a second time.
    expect(await itemsOf({ view: "shared" }, bob)).toMatchObject({ items: [{ title: "Plan" }] });
    expect((await foldersOf())[0]).toMatchObject({ name: "Hers", item_count: 1 });
  });
});

describe("the tree of pages", () => {
  // Draws the tree as one line of text, with the children of a page in brackets after its title
  // and siblings parted by spaces, so that one comparison covers both nesting and order.
  const treeOf = async () => {
    const draw = ({ title, children = [] }: KnowledgeTreeNode): string =>
      title + (children.length > 0 ? `(${children.map(draw).join(" ")})` : "");
    const tree = await ask<KnowledgeTree>(ann, "GET", ORGANIZATION.KNOWLEDGE_TREE(organizationId));
    return tree.roots.map(draw).join(" ");
  };
  const put = (id: string, parent_id: string | null) =>
    ask(ann, "PATCH", CONTEXT_ITEM.DETAIL(id), { parent_id });

  it("has four levels and no circles, and takes its branches along", async () => {
    const [a, b, c, d, e] = ["a", "b", "c", "d", "e"].map((title) => add(title)) as [
      string,
      string,
      string,
      string,
      string,
    ];
    // Parents are named by the id of their entry, while the pages above are known by their
    // resource. Titles work as keys here since each occurs once.
    const ids = new Map((await itemsOf()).items.map(({ title, id }) => [title, id]));
    await put(b, ids.get("a")!);
    await put(c, ids.get("b")!);
    await put(d, ids.get("c")!);
    expect(await treeOf()).toBe("a(b(c(d))) e");
    const nest = (id: string, below: string) =>
      refusal(ann, "PATCH", CONTEXT_ITEM.DETAIL(id), { parent_id: ids.get(below) });
    // "d" stands on the fourth level, so anything below it would be on a fifth.
    expect(await nest(e, "d")).toBe("PARENT_DEPTH");
    // The whole branch counts, not only the page that moves: "a" brings four levels, and "e" above
    // them would make five.
    expect(await nest(a, "e")).toBe("PARENT_DEPTH");
    // This would be too deep as well, but the circle is what gets reported.
    expect(await nest(a, "c")).toBe("PARENT_CYCLE");

    const folder = await addFolder("Folder");
    await ask(ann, "PATCH", CONTEXT_ITEM.DETAIL(b), { collection_id: folder });
    // Putting "b" into a folder parts it from "a", which isn't in that folder, and makes it a
    // root. "c" and "d" go along, and the folder lists all three.
    expect(await treeOf()).toBe("a e b(c(d))");
    expect(await titlesIn(folder)).toEqual(["b", "c", "d"]);

    await ask(ann, "POST", RESOURCE_TRASH.kivdoc.TRASH(b));
    expect(await treeOf()).toBe("a e");
    await ask(ann, "POST", RESOURCE_TRASH.kivdoc.RESTORE(d));
    // Its parent "c" is still in the trash, so "d" comes back as a root.
    expect(await treeOf()).toBe("a e d");
    await ask(ann, "POST", RESOURCE_TRASH.kivdoc.RESTORE(b));
    // "c" returns below "b" because it went to the trash with it. "d" had already been given a new
    // place and keeps it.
    expect(await treeOf()).toBe("a e b(c) d");

    // several that were chosen come back as they stood, in whatever order that was
    const item_ids = [ids.get("c"), ids.get("b")];
    // `below` counts only what went along without being chosen. Both pages are in the list, so it
    // is 0; further down "b" is trashed alone and takes "c" with it, which gives 1.
    expect(await ask(ann, "POST", CONTEXT_ITEM.TRASH, { item_ids })).toMatchObject({ changed: 2, below: 0 });
    // "c" is named first, but the route starts with what has the fewest pages above it, so "b" is
    // back before "c" looks for its parent.
    expect(await ask(ann, "POST", CONTEXT_ITEM.RESTORE_ALL, { item_ids })).toEqual({
      changed: 2,
      failed: [],
    });
    expect(await treeOf()).toBe("a e b(c) d");
    const page = { item_ids: [ids.get("b")] };
    expect(await ask(ann, "POST", CONTEXT_ITEM.TRASH, page)).toMatchObject({ changed: 1, below: 1 });
  });

  it("keeps the order that people give it, unless it was given to another list", async () => {
    for (const title of ["a", "b", "c"]) add(title);
    const ids = new Map((await itemsOf()).items.map(({ title, id }) => [title, id]));
    const reorder = (...titles: string[]) =>
      refusal(ann, "POST", ORGANIZATION.KNOWLEDGE_TREE_REORDER_SIBLINGS(organizationId), {
        item_ids: titles.map((title) => ids.get(title)),
        parent_id: null,
      });
    expect(await reorder("c", "a", "b")).toBeUndefined();
    expect(await treeOf()).toBe("c a b");
    await put(ids.get("a")!, ids.get("b")!);
    // "a" now stands below "b", so the roots are only "c" and "b". An order for three siblings was
    // made from an outdated list and is refused as a whole, which leaves the earlier order in
    // place.
    expect(await reorder("a", "b", "c")).toBe("VERSION_CONFLICT");
    expect(await treeOf()).toBe("c b(a)");
  });
});

describe("the trash", () => {
  it("holds things for 30 days, for those who manage them", async () => {
    const [old, late] = [add("Old"), add("Late")];
    await ask(ann, "POST", RESOURCE_TRASH.kivdoc.TRASH(old));
    // Only what is in the trash can be deleted for good; "Late" is still in the lists.
    expect(await refusal(ann, "DELETE", RESOURCE_TRASH.kivdoc.PERMANENT(late))).toBe("VERSION_CONFLICT");
    const trashOf = (person: TestPerson) => ask<ItemPage>(person, "GET", ORGANIZATION.TRASH(organizationId));
    expect(await trashOf(ann)).toMatchObject({ items: [{ title: "Old", trashed_at: expect.any(String) }] });
    expect(await trashOf(bob)).toMatchObject({ total: 0 });
    // Emptying goes through for bob but touches only what is his. The old page is ann's and must
    // still be there afterwards.
    expect(await refusal(bob, "POST", ORGANIZATION.TRASH_EMPTY(organizationId))).toBeUndefined();
    expect(pages.find(old)).toBeDefined();
    expect(await ask(ann, "POST", ORGANIZATION.TRASH_EMPTY(organizationId))).toEqual({ deleted: 1 });
    expect(pages.find(old)).toBeUndefined();
    expect(await trashOf(ann)).toMatchObject({ total: 0 });
  });
});

it("tells the owner and those who share it, and nobody of what was undone", async () => {
  const heard = new Array<[string, unknown]>();
  // Notes only events that go to a topic, each with its title, so that one comparison shows who
  // heard what.
  backend.events.subscribe(({ audience, type, payload }) => {
    if ("topic" in audience) heard.push([audience.topic, `${type} ${String(payload["title"])}`]);
  });
  const plan = add("Plan");
  // `splice(0)` hands out all that was heard and empties the array, so each check sees only what
  // came after the one before.
  expect(heard.splice(0)).toEqual([[RESOURCE_TOPIC.user(ann.id), "resource_created Plan"]]);
  await ask(ann, "POST", RESOURCE_SHARING.INVITE("doc", plan), { user_ids: [bob.id], permission: "viewer" });
  heard.length = 0;
  // The line separator in the title becomes a space and the space at the end is dropped, so the
  // event carries "Plan B".
  await ask(ann, "PATCH", CONTEXT_ITEM.DETAIL(plan), { title: "Plan\u2028B " });
  expect(heard.splice(0)).toEqual([
    [RESOURCE_TOPIC.user(ann.id), "resource_updated Plan B"],
    [RESOURCE_TOPIC.user(bob.id), "resource_updated Plan B"],
  ]);
  vi.spyOn(console, "error").mockReturnValue();
  // The parent doesn't exist, so the page is undone together with its entry. Nobody may hear of
  // it, and the list still holds just the one plan.
  expect(() => add("Lost", { parent_id: "nowhere" })).toThrow("NOT_FOUND");
  expect(heard).toEqual([]);
  expect(await itemsOf()).toMatchObject({ total: 1 });
});

it("tells all members that something goes which a link has brought into their lists", async () => {
  const plan = add("Plan");
  const link = { share_type: "organization", permission: "view" };
  await ask(ann, "POST", RESOURCE_SHARING.SET_LINK("doc", plan), link);
  const heard = new Array<string>();
  backend.events.subscribe(({ audience, type }) => {
    if ("topic" in audience && audience.topic === RESOURCE_TOPIC.user(bob.id)) heard.push(type);
  });
  await ask(ann, "PATCH", CONTEXT_ITEM.DETAIL(plan), { title: "Plan B" });
  // Bob has the plan through the link alone and isn't told of a new title. Its going and coming
  // back he must hear of, since his list gains or loses an entry.
  expect(heard).toEqual([]);
  await ask(ann, "POST", RESOURCE_TRASH.kivdoc.TRASH(plan));
  await ask(ann, "POST", RESOURCE_TRASH.kivdoc.RESTORE(plan));
  expect(heard).toEqual(["resource_trashed", "resource_restored"]);
});

it("a table in a document is read by whoever reads the document, as long as the one who put it in may", async () => {
  const tables = createPages(backend.resources, "kivdata");
  const place = { organization_id: organizationId, owner_id: ann.id };
  const [table, other] = [tables.add(place), tables.add(place)];
  // Answers who put a table into the document, or null if it isn't in there. Only the first table
  // is, and ann put it in.
  const embeds = (_id: string, _type: string, otherId: string) => (otherId === table ? ann.id : null);
  pages = createPages(backend.resources, "kivdoc", { embeds });
  const document = add("Report");
  const reads = (id: string, person = bob) =>
    backend.resources.readsWithin(person.id, document, "kivdata", id);
  expect(reads(table)).toBe(false);
  await ask(ann, "POST", RESOURCE_SHARING.INVITE("doc", document), {
    user_ids: [bob.id],
    permission: "viewer",
  });
  // Reading the document opens only the table that stands in it; the other belongs to ann just the
  // same and stays closed.
  expect([reads(table), reads(other)]).toEqual([true, false]);
  tables.kind.move(table, { space_id: null, owner_id: bob.id });
  // Bob owns the table now, yet the way through the document is shut: it rests on the right of
  // ann, who put the table in and can no longer read it.
  expect(reads(table)).toBe(false);
});

describe("a file", () => {
  // Takes the three steps of an upload: ask for an address, send the content there, then confirm
  // with the same facts and the key of the object. The size is the length of the string, which
  // equals the bytes only for plain ASCII content like that used here.
  async function upload(content: string, type: string, name: string, person = ann): Promise<string> {
    const file = {
      file_name: name,
      file_size: content.length,
      content_type: type,
      organization_id: organizationId,
      context_type: "file",
    };
    const { presigned_url, object_key } = await ask<PresignAnswer>(person, "POST", STORAGE.PRESIGN, file);
    await fetch(presigned_url, { method: "PUT", body: content, headers: { "Content-Type": type } });
    return (await ask<StoredFileRecord>(person, "POST", STORAGE.CONFIRM, { ...file, object_key })).file_id;
  }
  // Gives the whole answer instead of the data alone, since the tests compare its status.
  const list = (file_record_id: string, person = ann) =>
    backend.request<ContextItem>("POST", ORGANIZATION.FILE_UPLOAD(organizationId), {
      token: person.token,
      body: { file_record_id },
    });

  it("is listed once, read by those with whom it is shared, and gone with its content", async () => {
    const id = await upload("<p>Hi</p>", "text/html", "\u202epage.html");
    // Nobody has listed the file yet, and bob didn't upload it, so it can't be claimed in his
    // name.
    expect(await list(id, bob)).toMatchObject({ status: 404 });
    const { status, data: item } = await list(id);
    expect(status).toBe(201);
    expect((await list(id)).data!.id).toBe(item!.id);
    // Now that the file is listed, the request takes the path of a second try, which asks for a
    // role on the entry. Bob has none, so this is 403 and no longer 404.
    expect((await list(id, bob)).status).toBe(403);
    // The uploaded name began with a character that turns the direction of writing; the title is
    // shown without it.
    expect(await itemsOf()).toMatchObject({ total: 1, items: [{ item_type: "file", title: "page.html" }] });

    const link = (query: Query = {}) =>
      withQuery(ORGANIZATION.FILE_DOWNLOAD_URL(organizationId, item!.id), query);
    expect(await refusal(bob, "GET", link())).toBe("ACCESS_DENIED");
    expect(await refusal(bob, "GET", STORAGE.FILE(id))).toBeDefined();
    await ask(ann, "POST", RESOURCE_SHARING.INVITE("file", id), { user_ids: [bob.id], permission: "viewer" });
    // The content is 9 bytes long, so a limit of 9 still allows the preview and a limit of 8 below
    // leaves out the address. HTML can act by itself when opened, hence `mime_preview_safe` is
    // false even for an allowed size.
    const { url, ...facts } = await ask<FileLink>(bob, "GET", link({ preview_max_bytes: 9 }));
    expect(await (await fetch(url!)).text()).toBe("<p>Hi</p>");
    expect(facts).toMatchObject({ file_name: "page.html", preview_eligible: true, mime_preview_safe: false });
    expect(await ask(bob, "GET", link({ preview_max_bytes: 8 }))).not.toHaveProperty("url");
    expect(await refusal(bob, "GET", STORAGE.FILE(id))).toBeUndefined();

    await ask(ann, "POST", ORGANIZATION.FILE_TRASH(organizationId, id));
    expect(await refusal(bob, "GET", link())).toBe("NOT_FOUND");
    // whoever kept its address has it no longer than two hours
    backend.skip(2 * HOUR);
    expect((await fetch(url!)).status).toBe(403);
    backend.skip(31 * DAY);
    await backend.crash(); // every start cleans up
    // The address has expired and answered 403 as long as the content was there; 404 shows that
    // the content is gone. It is polled because the cleaning need not be done when the start is.
    await expect.poll(async () => (await fetch(url!)).status).toBe(404);
    expect(backend.resources.facts("file", id)).toBeUndefined();
  });

  it("that a crash has kept from the lists takes up no room for long", async () => {
    const [listed, unlisted] = [await upload("a", "text/plain", "a"), await upload("b", "text/plain", "b")];
    await list(listed);
    // Two days are more than the one day for which an upload that no list has taken is kept. The
    // listed file was claimed, so the same start leaves it alone.
    backend.skip(2 * DAY);
    await backend.crash(); // every start cleans up
    await backend.renewToken(ann);
    expect(await refusal(ann, "GET", STORAGE.FILE(listed))).toBeUndefined();
    expect(await refusal(ann, "GET", STORAGE.FILE(unlisted))).toBe("NOT_FOUND");
  });
});

it("a workspace remembers which apps are switched off in it", async () => {
  const { id } = await backend.createWorkspace(ann, organizationId);
  await ask(ann, "PUT", WORKSPACE.APP_SETTINGS(id), { disabled_apps: ["kivslide", "kivslide"] });
  // An app that is named twice is remembered once.
  const settings = { disabled_apps: ["kivslide"], apps: [{ id: "kivslide", enabled: false }] };
  expect(await ask(ann, "GET", WORKSPACE.READ_APP_SETTINGS(id))).toEqual(settings);
  expect(await refusal(bob, "GET", WORKSPACE.READ_APP_SETTINGS(id))).toBe("NOT_FOUND");
});

it("tells an agent's host who else reads what it writes into, and where it was made", async () => {
  pages = createPages(backend.resources, "kivdoc", { page: () => new Response() });
  const [own, shared] = [add("Own"), add("Shared")];
  const made = add("Made", { run: { id: "run", session_id: "session" } });
  const people = { user_ids: [bob.id], permission: "viewer" };
  await ask(ann, "POST", RESOURCE_SHARING.INVITE("kivdoc", shared), people);
  await ask(ann, "POST", RESOURCE_SHARING.SET_LINK("kivdoc", made), { share_type: "organization" });
  const readersFor = (person: TestPerson, id: string) =>
    ask<ResourceReaders>(person, "GET", RESOURCE_READERS("kivdoc", id));
  expect(await readersFor(ann, own)).toEqual({ others: false, made_in: null });
  expect(await readersFor(ann, shared)).toEqual({ others: true, made_in: null });
  expect(await readersFor(ann, made)).toEqual({ others: true, made_in: "session" });
  // Bob reads the page through the link, and ann counts as another reader for him. The session in
  // which it was made is told to ann but not to him.
  expect(await readersFor(bob, made)).toEqual({ others: true, made_in: null });
  expect(await refusal(bob, "GET", RESOURCE_READERS("kivdoc", own))).toBe("ACCESS_DENIED");
});

it("tells which agent's run changed something, and takes back what runs did, kind by kind", async () => {
  const runs = new Array<unknown>();
  backend.events.subscribe(({ payload }) => void runs.push(payload["run"]));
  const plan = add("Plan");
  // Asked directly because `ask` can't send headers. The header holds the id of the run and that
  // of its session, parted by a space.
  await backend.request("PATCH", CONTEXT_ITEM.DETAIL(plan), {
    token: ann.token,
    body: { title: "New" },
    headers: { [AGENT_RUN_HEADER]: "run-1 session-1" },
  });
  expect(runs).toEqual([undefined, { id: "run-1", session_id: "session-1" }]);

  const who = { userId: ann.id };
  // The stub reports one record per run under the id of the run, so "run-2" below names a run and
  // also the record that is to be left out.
  const agents = {
    impactOf: (_who: object, runIds: readonly string[]) =>
      runIds.map((id) => ({ id, title: "Plan", changes: 1 })),
    takeBack: vi.fn(),
  };
  const broken = { ...agents, takeBack: () => Promise.reject(new Error("no")) };
  createPages(backend.resources, "kivdoc", { agents });
  createPages(backend.resources, "kivdata", { agents: broken });
  vi.spyOn(console, "error").mockReturnValue();
  expect(await backend.resources.impactOf(who, ["run-1"])).toEqual(
    ["kivdoc", "kivdata"].map((type) => ({ type, id: "run-1", title: "Plan", changes: 1 })),
  );
  const done = await backend.resources.takeBack(who, ["run-1", "run-2"], ["run-2"]);
  // The kind that fails is named, and doesn't keep the other from taking back its part. The
  // records list both kinds one after the other.
  expect(done.failed).toEqual(["kivdata"]);
  expect(done.records.map(({ id, reason }) => [id, reason])).toEqual([
    ["run-1", undefined],
    ["run-2", "left_out"],
    ["run-1", undefined],
    ["run-2", "left_out"],
  ]);
  expect(agents.takeBack).toHaveBeenCalledWith(who, ["run-1", "run-2"], ["run-2"]);
});

it("keeps an agent's page with somebody's own page below it, of whichever kind", async () => {
  const made = new Array<string>();
  const takeBack = vi.fn();
  // Reads `made` only when it is called, so it can be registered before the pages exist whose ids
  // it reports.
  const impactOf = () => made.map((id) => ({ id, title: "Page", changes: 1, isRemoved: true }));
  const pages = createPages(backend.resources, "kivdoc", { agents: { impactOf, takeBack } });
  const tables = createPages(backend.resources, "kivdata", { agents: { impactOf: () => [], takeBack } });
  const place = { organization_id: organizationId, owner_id: ann.id };
  const below = (parent_id: string) => ({ ...place, parent_id });
  const [trip, plan] = [pages.add(place), pages.add(place)];
  const [day, costs] = [pages.add(below(plan)), pages.add(below(trip))];
  // This table isn't in `made`, so it counts as somebody's own. It stands below "costs", which
  // stands below "trip", while "day" stands below "plan" with nothing else around it.
  tables.add(below(costs));
  made.push(trip, plan, day, costs);

  const who = { userId: ann.id };
  const stays = { reason: "changed_since" };
  const goes = { isRemoved: true };
  // The answers follow the order of `made`. "costs" must stay because of the table, and "trip"
  // because of "costs"; "plan" and "day" have only the run's own pages below them and can go.
  expect(await backend.resources.impactOf(who, ["run"])).toMatchObject([stays, goes, goes, stays]);
  await backend.resources.takeBack(who, ["run"], [day]);
  // Leaving out "day" keeps "plan" above it as well. With "trip" and "costs", which stay anyway,
  // all four pages reach the kind as left out, though only one was named.
  expect(takeBack).toHaveBeenCalledWith(who, ["run"], [trip, plan, day, costs]);
});
