/*
 * Tests documents end to end against a backend that is started anew for each test. Requests go
 * over HTTP through `send`, live edits go through `open`, which drives a real `CollabProvider`
 * without an editor, and a few calls go straight to `backend.resources`. Both ways meet in the
 * same shared text, so a test waits with `synced` before it types and again before it reads over
 * HTTP. The import of `fake-indexeddb/auto` gives Node the IndexedDB in which a window can keep
 * its offline copy.
 */
import "fake-indexeddb/auto";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { type Doc, XmlElement, XmlText } from "yjs";
import { CHAT, type ChatSession, type RunState } from "#protocol/api/chat.ts";
import {
  type CreateDocumentRequest,
  DOCUMENT,
  type DocumentAnswer,
  type DocumentDetail,
  type DocumentRecord,
} from "#protocol/api/document.ts";
import { AGENT_RUN_HEADER } from "#protocol/api/notice.ts";
import { ORGANIZATION } from "#protocol/api/organization.ts";
import { withQuery } from "#protocol/api/path.ts";
import {
  type ItemPage,
  RESOURCE_SHARING,
  RESOURCE_TRASH,
  type ShareLink,
  type SharedRole,
} from "#protocol/api/resource.ts";
import { FTS, type UnifiedSearchResponse } from "#protocol/api/search.ts";
import { type PresignAnswer, STORAGE, type StoredFileRecord } from "#protocol/api/storage.ts";
import { VERSION, type VersionPage } from "#protocol/api/version.ts";
import { COLLAB_PATH, sharedName } from "#protocol/collab.ts";
import { type DocumentNode, EMPTY_DOCUMENT, SHARED_BODY } from "#protocol/docs/nodes.ts";
import { textOf as wordsOf } from "#protocol/docs/toMarkdown.ts";
import { documentSchema } from "#protocol/docs/schema.ts";
import { CollabProvider } from "#src/realtime/collabProvider.ts";
import { eventually } from "../../tests/eventually.ts";
import { HOUR } from "../core/time.ts";
import { createPages } from "../resources/testing.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";
import { fitText } from "./content/fit.ts";

// what people wait for between two tries needn't be waited for here
vi.mock("#src/realtime/collab/constants.ts", async (original) => ({
  ...(await original<object>()),
  RECONNECTION: { delay: 20, minDelay: 20, factor: 1.5, maxDelay: 200, jitter: true },
  CONFIRMATION_MS: 100,
}));
// Vitest hoists both mocks above the imports, so the modules load with these short waits.
// Spreading the original first keeps the other constants real; dropping it would leave them
// undefined.
vi.mock("../collab/limits.ts", async (original) => ({
  ...(await original<object>()),
  PAUSE_AFTER: { lastEdit: 50, firstEdit: 500 },
}));

let backend: TestBackend;
/**
 * What has to be closed after a test. `afterEach` runs these one at a time, the latest first, and
 * closes the backend last, so that windows don't lose their server while they disconnect.
 */
let endings: (() => unknown)[];
/**
 * Ann owns the team. Bob is an editor in it, which by itself doesn't let him read her documents:
 * tests that need him there must call `share` first.
 */
let ann: TestPerson;
let bob: TestPerson;
let organizationId: string;

beforeEach(async () => {
  vi.spyOn(console, "info").mockImplementation(() => undefined);
  endings = [];
  backend = await startTestBackend();
  const team = await backend.createTeam();
  [ann, organizationId] = [team.owner, team.id];
  bob = await team.add("editor");
});
afterEach(async () => {
  for (const end of endings.reverse()) await end();
  await backend.close();
});

/**
 * An empty `text` gives a paragraph without `content`, because ProseMirror allows no empty text
 * nodes. Spreading the empty string adds nothing to the object.
 */
const line = (blockId: string, text: string): DocumentNode => ({
  type: "paragraph",
  attrs: { blockId },
  ...(text && { content: [{ type: "text", text }] }),
});
const doc = (...content: DocumentNode[]): DocumentNode => ({ type: "doc", content });
/**
 * The block ids matter as much as the words: later saves repeat `a`, `b` and `c`, so a block
 * counts as changed, kept or deleted rather than as a new one.
 */
const PLAN = doc(line("a", "Aims"), line("b", "Budget"), line("c", "Calendar"));

interface Request {
  body?: unknown;
  /** The run of the agent that asks in the person's name. */
  run?: string;
}
/**
 * Gives back the whole answer, refusals included. An empty `run` sends no header, so `writeAs("",
 * …)` counts as the person's own save. The header holds the run and its session, parted by a
 * space, and `takeBack` below names the same session.
 */
const send = <Data>(person: TestPerson, method: string, path: string, { body, run }: Request = {}) =>
  backend.request<Data>(method, path, {
    token: person.token,
    body,
    ...(run && { headers: { [AGENT_RUN_HEADER]: `${run} session` } }),
  });
/**
 * A refusal becomes an error with its code as the message, so a test that expected success fails
 * with the reason in sight. Tests that expect a refusal use `refusal` instead.
 */
async function ask<Data>(...request: Parameters<typeof send>) {
  const { success, code, data } = await send<Data>(...request);
  if (!success) throw new Error(code);
  return data!;
}
const refusal = async (...request: Parameters<typeof send>) => (await send(...request)).code;

async function create(more: Partial<CreateDocumentRequest> = {}, run?: string): Promise<DocumentRecord> {
  const body = { organization_id: organizationId, title: "Plan", pm_json: PLAN, ...more };
  return (await ask<DocumentAnswer>(ann, "POST", DOCUMENT.CREATE, { body, ...(run && { run }) })).document;
}
const read = (id: string, person = ann) => ask<DocumentDetail>(person, "GET", DOCUMENT.DETAIL(id));
/**
 * Builds the request for a save of the whole text. `base_version` is the version that the writer
 * has read; once somebody has edited since, the save is refused with `VERSION_CONFLICT`. The words
 * come from `content_pm_json`, so the markdown can stay empty.
 */
const save = (base_version: number | null, content: DocumentNode, run?: string) => ({
  body: { base_version, base_updated_at: null, content_pm_json: content, content_markdown: "" },
  ...(run && { run }),
});
const share = (id: string, person: TestPerson, permission: SharedRole) =>
  ask(ann, "POST", RESOURCE_SHARING.INVITE("doc", id), { body: { user_ids: [person.id], permission } });

/**
 * One string for each top-level block, from its direct children only. A list therefore gives an
 * empty string, which is why the test with clauses uses `wordsOf`.
 */
const textsOf = ({ content = [] }: DocumentNode) =>
  content.map((block) => (block.content ?? []).map(({ text }) => text).join(""));
const textsIn = async (id: string) => textsOf((await read(id)).content!.description_json);

/** The person's window with the document, in which they type without an editor. */
function open(person: TestPerson, id: string, { hasCopy = false } = {}) {
  // With `hasCopy`, edits are also kept in IndexedDB, so that a later window of the same document
  // can bring along what was typed offline.
  const provider = new CollabProvider({
    serverUrl: backend.url.replace("http", "ws") + COLLAB_PATH.docs,
    documentName: sharedName(organizationId, "doc", id),
    token: person.token,
    user: { id: person.id, name: person.phone, color: "#888" },
    enableIndexedDB: hasCopy,
  });
  provider.connect();
  endings.push(() => provider.disconnect());
  // Looked up anew at each call, since edits from other windows and from the backend can replace
  // elements in the tree at any time.
  const blocks = () => (provider.getYDoc() as Doc).getXmlFragment(SHARED_BODY).toArray() as XmlElement[];
  const textOf = (block: XmlElement) => (block.get(0) as XmlText | undefined)?.toString() ?? "";
  return {
    provider,
    state: () => provider.getState(),
    texts: () => blocks().map(textOf),
    // Inserts at the start of the block's first text: `type("b", "Bob's ")` turns "Budget" into
    // "Bob's Budget". The block must exist and already hold text, or this throws.
    type(blockId: string, text: string) {
      const block = blocks().find((one) => one.getAttribute("blockId") === blockId)!;
      (block.get(0) as XmlText).insert(0, text);
    },
    add(node: XmlElement) {
      provider.getYDoc().getXmlFragment(SHARED_BODY).push([node]);
    },
  };
}
/**
 * Being connected isn't enough: a window can be synced and still hold edits that the backend
 * hasn't confirmed. Reading over HTTP before both hold could miss what was just typed.
 */
const synced = (...windows: ReturnType<typeof open>[]) =>
  eventually(() => {
    for (const { state, provider } of windows) {
      expect(state().status).toBe("synced");
      expect(provider.hasUnsyncedEdits()).toBe(false);
    }
  });

describe("a text", () => {
  it("is written by an agent and two people at once, one of them offline, over a restart", async () => {
    const { id } = await create();
    await share(id, bob, "editor");
    const travelling = open(ann, id, { hasCopy: true });
    const staying = open(bob, id);
    await synced(travelling, staying);
    // Cuts the connection beneath the window, so that the next words stay on Ann's side. They must
    // be flushed to IndexedDB before the window closes, or the window opened after the crash would
    // have nothing to bring.
    travelling.provider.getProvider()!.disconnect();
    travelling.type("c", "Ann's ");
    await travelling.provider.flushToIndexedDB();
    travelling.provider.disconnect();

    // Read before Bob types, so that `next` is out of date by the time it is saved. That is what
    // provokes the conflict below.
    const { document } = await read(id);
    const next = doc(
      line("a", "Aims, tightened"),
      line("b", "Budget"),
      line("new", "More"),
      line("c", "Calendar"),
    );
    staying.type("b", "Bob's ");
    await synced(staying);
    expect(await refusal(ann, "POST", DOCUMENT.SAVE_CONTENT(id), save(document.latest_version, next))).toBe(
      "VERSION_CONFLICT",
    );
    const { document: latest, content } = await read(id);
    // The agent takes over Bob's block as it now stands. Sending the old "Budget" with the new
    // version number would pass the version check and wipe out his words.
    next.content![1] = content!.description_json.content![1]!;
    await ask(ann, "POST", DOCUMENT.SAVE_CONTENT(id), save(latest.latest_version, next, "run"));
    await backend.crash();

    const back = open(ann, id, { hasCopy: true });
    await synced(back, staying);
    // Each block shows another writer: `a` and the new one come from the agent, `b` from Bob and
    // `c` from Ann. The agent's save held `c` unchanged, so its element wasn't replaced, and Ann's
    // offline insertion still had a place to go.
    const merged = ["Aims, tightened", "Bob's Budget", "More", "Ann's Calendar"];
    await eventually(() => expect(back.texts()).toEqual(merged));
    expect(staying.texts()).toEqual(merged);
    expect(await textsIn(id)).toEqual(merged);
  });
});

it("is kept as a version as it was made, and once the last person who wrote in it has left", async () => {
  const { id } = await create();
  const window = open(ann, id);
  await synced(window);
  window.type("a", "New ");
  await synced(window);
  window.provider.disconnect();
  const list = withQuery(VERSION.LIST, { resource_type: "kivdoc", resource_id: id });
  // The version appears some time after the window has left, hence the polling. `toMatchObject`
  // also compares the length of arrays, so exactly two versions must exist, the newest first.
  await eventually(async () =>
    expect(await ask<VersionPage>(ann, "GET", list)).toMatchObject({
      versions: [{ editors: [{ id: ann.id }], is_current: true }, { number: 1 }],
    }),
  );
});

it("is one that editors can show, whatever was sent", async () => {
  const text: DocumentNode = { type: "text", text: "deep" };
  let deep: DocumentNode = { type: "paragraph", content: [text] };
  // Each round wraps the text in a list and an item, so 250 rounds put it 500 levels deep. The
  // word "deep" must still be in the plain text afterwards.
  for (let level = 0; level < 250; level++)
    deep = { type: "bulletList", content: [{ type: "listItem", content: [{ type: "paragraph" }, deep] }] };
  const cells = Array.from({ length: 1000 }, () => ({ type: "tableCell", content: [line("", "cell")] }));
  // One text with many kinds of damage: a repeated id, a heading level that doesn't exist, an
  // unknown type, a script as an address, a very wide row, a null block and the deep list. It must
  // be repaired and stored, not refused.
  const hostile = doc(
    line("same", "one"),
    line("same", "two"),
    { type: "heading", attrs: { level: 99 }, content: [text] },
    { type: "nobodyKnows", content: [line("x", "kept")] },
    { type: "image", attrs: { src: "javascript:alert(1)" } },
    { type: "table", content: [{ type: "tableRow", content: cells }] },
    null as unknown as DocumentNode,
    deep,
  );
  const { id } = await create({ pm_json: hostile });
  const { content } = await read(id);
  const { description_json, description_plaintext } = content!;
  // `nodeFromJSON` throws on unknown types, and `check` throws where content or nesting breaks the
  // schema, so together they show that an editor can load the result.
  expect(() => documentSchema.nodeFromJSON(description_json).check()).not.toThrow();
  // Two blocks came in as `same`. Changes are matched by id, so two blocks with one id couldn't be
  // told apart.
  const ids = description_json.content!.map(({ attrs }) => attrs!.blockId);
  expect(new Set(ids).size).toBe(ids.length);
  for (const word of ["one", "two", "kept", "deep"]) expect(description_plaintext).toContain(word);

  const blocks = Array.from({ length: 20_001 }, (_, index) => line(`${index}`, ""));
  const body = { organization_id: organizationId, title: "Long", pm_json: doc(...blocks) };
  expect(await refusal(ann, "POST", DOCUMENT.CREATE, { body })).toBe("CONTENT_TOO_LARGE");
  // Goes straight to `fitText` without a request. It must answer with its own code; a recursion
  // that runs out of stack would throw a different error and fail here.
  for (let level = 0; level < 20_000; level++) deep = { type: "blockquote", content: [deep] };
  expect(() => fitText(EMPTY_DOCUMENT, doc(deep))).toThrow("CONTENT_TOO_LARGE");
  // Only the repaired document counts: the refused one of 20,001 blocks has left nothing behind in
  // the list.
  const { total } = await ask<ItemPage>(ann, "GET", ORGANIZATION.CONTEXT_ITEMS(organizationId));
  expect(total).toBe(1);
});

it("is found by what people write in it, and stands in lists with its first words", async () => {
  const { id } = await create();
  const window = open(ann, id);
  await synced(window);
  window.type("b", "Quarterly ");
  await synced(window);
  const item = async () =>
    (await ask<ItemPage>(ann, "GET", ORGANIZATION.CONTEXT_ITEMS(organizationId))).items[0]!;
  // Only the list is asked here, never the document itself, so the preview must come up to date on
  // its own once typing pauses. Blocks are joined by line breaks.
  await eventually(async () => expect((await item()).preview).toBe("Aims\nQuarterly Budget\nCalendar"));
  // The index is filled in the background, so a search before this point could miss the new word.
  // The title is "Plan", so a hit for "quarterly" can only come from the text.
  await backend.search.settled();
  const query = { q: "quarterly", organization_id: organizationId };
  const found = await ask<UnifiedSearchResponse>(ann, "GET", withQuery(FTS.SEARCH, query));
  expect(found.results).toMatchObject([{ resource_id: id, title: "Plan" }]);
});

describe("rights", () => {
  it("count for the text as they are at each moment", async () => {
    const { id, latest_version } = await create();
    const stranger = await backend.signUp();
    const request = save(latest_version, PLAN);
    // Somebody outside the organization isn't even told that the document exists, while a member
    // of the team learns that access is missing.
    expect(await refusal(stranger, "GET", DOCUMENT.DETAIL(id))).toBe("NOT_FOUND");
    expect(await refusal(bob, "GET", DOCUMENT.DETAIL(id))).toBe("ACCESS_DENIED");
    await share(id, bob, "viewer");
    expect((await read(id, bob)).document).toMatchObject({ role: "viewer", can_manage: false });
    expect(await refusal(bob, "POST", DOCUMENT.SAVE_CONTENT(id), request)).toBe("ACCESS_DENIED");
    expect(await refusal(bob, "PATCH", DOCUMENT.UPDATE(id), { body: { title: "Mine" } })).toBe(
      "ACCESS_DENIED",
    );

    // what they wrote before isn't lost with the right to write
    const draft = await ask<{ id: string }>(bob, "POST", DOCUMENT.CREATE_RECOVERY_DRAFT(id), request);
    expect(draft.id).toBeTruthy();

    await ask(ann, "PATCH", RESOURCE_SHARING.UPDATE_COLLABORATOR("doc", id, bob.id), {
      body: { permission: "editor" },
    });
    // An editor may change the text but not archive the document, so the role is enough for the
    // window below and not for this.
    expect(await refusal(bob, "PATCH", DOCUMENT.UPDATE(id), { body: { status: "archived" } })).toBe(
      "ACCESS_DENIED",
    );
    const window = open(bob, id);
    await synced(window);
    window.type("a", "Our ");
    await synced(window);

    await ask(ann, "PATCH", DOCUMENT.UPDATE(id), { body: { status: "archived" } });
    // Typed into a document that no longer takes edits. The words stay in Bob's window, the stored
    // text remains "Our Aims", and they arrive without further action once the document is active
    // again.
    window.type("a", "No longer ");
    // `request` still names the first version, which is long out of date. The answer is
    // `RESOURCE_ARCHIVED` all the same, so the state of the document counts before the version.
    expect(await refusal(bob, "POST", DOCUMENT.SAVE_CONTENT(id), request)).toBe("RESOURCE_ARCHIVED");
    expect((await textsIn(id))[0]).toBe("Our Aims");
    await ask(ann, "PATCH", DOCUMENT.UPDATE(id), { body: { status: "active" } });
    await eventually(async () => expect((await textsIn(id))[0]).toBe("No longer Our Aims"));

    await ask(ann, "POST", RESOURCE_TRASH.kivdoc.TRASH(id));
    // Moving the document to the trash also ends open connections, which the window notices a
    // little later.
    await eventually(() => expect(window.state().status).not.toBe("synced"));
    expect(await refusal(bob, "GET", DOCUMENT.DETAIL(id))).toBe("NOT_FOUND");
    await ask(ann, "DELETE", RESOURCE_TRASH.kivdoc.PERMANENT(id));
    expect(await refusal(ann, "GET", DOCUMENT.DETAIL(id))).toBe("NOT_FOUND");
  });
});

it("lies where its maker may put it", async () => {
  const space = await backend.createWorkspace(ann, organizationId);
  const parent = await create({ space_id: space.id });
  const { items } = await ask<ItemPage>(ann, "GET", ORGANIZATION.CONTEXT_ITEMS(organizationId));
  // The id of the entry in the list, which differs from the id of the document. `parent_id`
  // accepts either, and the loop tries both; each child lands in its parent's space without naming
  // it.
  const below = items.find(({ resource_id }) => resource_id === parent.id)!.id;
  for (const parent_id of [below, parent.id])
    expect(await create({ parent_id })).toMatchObject({ space_id: space.id });

  const foreign = { organization_id: organizationId, title: "Mine", space_id: space.id };
  expect(await refusal(bob, "POST", DOCUMENT.CREATE, { body: foreign })).toBe("NOT_FOUND");
  // Without the space, the parent alone decides. Bob can't write there, so he is refused, and the
  // empty list below shows that neither attempt left a document.
  const { space_id: _, ...inDrive } = foreign;
  expect(await refusal(bob, "POST", DOCUMENT.CREATE, { body: { ...inDrive, parent_id: below } })).toBe(
    "ACCESS_DENIED",
  );
  const { total } = await ask<ItemPage>(bob, "GET", ORGANIZATION.CONTEXT_ITEMS(organizationId));
  expect(total).toBe(0);
});

it("opens tables in it to its readers, as long as whoever put them in may read them", async () => {
  const tables = createPages(backend.resources, "kivdata");
  const [shown, secret] = ["Shown", "Secret"].map((title) =>
    tables.add({ organization_id: organizationId, owner_id: ann.id, title }),
  );
  const { id, latest_version } = await create();
  await share(id, bob, "editor");
  // Asks whether Bob may read a table because it stands in this document. He has no right of his
  // own to either table.
  const reads = (table: string | undefined) => backend.resources.readsWithin(bob.id, id, "kivdata", table!);
  const tableBlock = (blockId: string, tableId: string | undefined) => ({
    type: "kivdataBlock",
    attrs: { blockId, tableId },
  });
  // The table sits inside a quote, so the search for tables must go below the top level.
  const withTable = doc(...PLAN.content!, { type: "blockquote", content: [tableBlock("t", shown)] });
  await ask(ann, "POST", DOCUMENT.SAVE_CONTENT(id), save(latest_version, withTable));
  expect(reads(shown)).toBe(true);

  const window = open(bob, id);
  await synced(window);
  // Bob names a table that he can't read himself. Were the name alone enough, any editor could
  // open a table by writing its id into a shared document.
  const named = new XmlElement("kivdataBlock");
  named.setAttribute("tableId", secret!);
  window.add(named);
  await synced(window);
  expect(reads(secret)).toBe(false);

  const { document } = await read(id);
  // `PLAN` holds no table, so the right that came with the block has to end with it.
  await ask(ann, "POST", DOCUMENT.SAVE_CONTENT(id), save(document.latest_version, PLAN));
  expect(reads(shown)).toBe(false);
});

describe("what an agent did", () => {
  // Reads the current version first, so the save meets no conflict. The blocks given are the whole
  // new text: one that is left out is deleted.
  const writeAs = async (run: string, id: string, ...blocks: DocumentNode[]) => {
    const { document } = await read(id);
    await ask(ann, "POST", DOCUMENT.SAVE_CONTENT(id), save(document.latest_version, doc(...blocks), run));
  };
  // Taking back is itself recorded as a run, named `as`. That is why a test can take back "rewind"
  // under the name "undo" and get the agent's work again. Documents in `leave` stay as they are.
  const takeBack = (runs: string[], as: string, leave: string[] = []) =>
    backend.resources.takeBack({ userId: ann.id, run: { id: as, session_id: "session" } }, runs, leave);
  const impactOf = (person: TestPerson, ...runs: string[]) =>
    backend.resources.impactOf({ userId: person.id }, runs);

  it("goes back block by block and comes again, but for what people have changed since", async () => {
    const { id } = await create();
    await share(id, bob, "viewer");
    await writeAs("first", id, line("a", "Aims!"), line("c", "Calendar"), line("d", "Dates"));
    await writeAs("second", id, line("a", "Aims!!"), line("c", "Calendar!"), line("d", "Dates"));
    const window = open(ann, id);
    await synced(window);
    window.type("c", "My ");
    await synced(window);

    const runs = ["first", "second"];
    // Over both runs, `a` was changed, `b` deleted and `d` added, which makes three. `a` counts
    // once although both runs touched it. Ann has typed in `c` since, so that block stays out, and
    // `isPartly` says so.
    expect(await impactOf(ann, ...runs)).toEqual([
      { type: "kivdoc", id, title: "Plan", changes: 3, isPartly: true },
    ]);
    // Bob is only a viewer here, so nothing is offered to him for taking back.
    expect(await impactOf(bob, ...runs)).toEqual([]);
    await takeBack(runs, "nothing", [id]);
    expect(await textsIn(id)).toEqual(["Aims!!", "My Calendar!", "Dates"]);
    await takeBack(runs, "rewind");
    // "Budget" returns behind `a`, the block that it followed before, and "Dates" goes. "My
    // Calendar!" keeps the agent's mark too, because the block as a whole has changed since.
    await eventually(() => expect(window.texts()).toEqual(["Aims", "Budget", "My Calendar!"]));
    // What the runs did must be stored, not just remembered, or nothing could be undone after
    // this.
    await backend.crash();
    await takeBack(["rewind"], "undo");
    expect(await textsIn(id)).toEqual(["Aims!!", "My Calendar!", "Dates"]);
  });

  it("goes back clause by clause where a colleague has written in another one of the same list", async () => {
    const { id } = await create();
    const list = (...texts: string[]): DocumentNode => ({
      type: "orderedList",
      attrs: { blockId: "terms" },
      content: texts.map((text) => ({
        type: "listItem",
        content: [{ type: "paragraph", content: [{ type: "text", text }] }],
      })),
    });
    await writeAs("", id, list("Rent 4,250", "Deposit", "Notice"));
    // The agent changes the first clause and adds a fourth. The next save, without a run, changes
    // the second. Part by part, the first then goes back to 4,250, the second keeps its newer
    // words, and "Pets" is removed.
    await writeAs("run", id, list("Rent 4,000", "Deposit", "Notice", "Pets"));
    await writeAs("", id, list("Rent 4,000", "Deposit of Jonas", "Notice", "Pets"));
    // `wordsOf` joins the clauses of a list without a separator, so the expected strings run
    // together.
    const terms = async () => (await read(id)).content!.description_json.content!.map(wordsOf);
    await takeBack(["run"], "rewind");
    expect(await terms()).toEqual(["Rent 4,250Deposit of JonasNotice"]);
    await takeBack(["rewind"], "undo");
    expect(await terms()).toEqual(["Rent 4,000Deposit of JonasNoticePets"]);
  });

  it("shows to those who have the document open, from its first edit to the end of its run", async () => {
    const { id } = await create();
    const heard = new Array<unknown>();
    endings.push(
      backend.events.subscribe(({ type, payload, audience }) => {
        if (!type.startsWith("doc.events")) return;
        expect(audience).toEqual({ topic: `doc.events.${id}` });
        // Notes the action where an event has one, and the metadata of a save otherwise, so that
        // both kinds end up in one list in the order in which they came.
        heard.push(payload.action ?? payload.metadata);
      }),
    );
    const { organization_id, id: workspace_id } = await backend.createWorkspace(ann, organizationId);
    const session = { organization_id, workspace_id, title: "Chat" };
    const { id: sessionId } = await ask<ChatSession>(ann, "POST", CHAT.CREATE, { body: session });
    // `revision` rises with each report while the run stays the same. The second "running" checks
    // that a repeated state announces nothing new.
    const report = (revision: number, status: RunState["status"]) =>
      ask(ann, "PUT", CHAT.RUN_STATE(sessionId), {
        body: {
          run_id: "run",
          sequence: 1,
          revision,
          status,
          queue_depth: 0,
          state_changed_at: "2026-01-01T00:00:00.000Z",
        },
      });
    await report(1, "running");
    await writeAs("run", id, line("a", "Aims!"));
    await writeAs("run", id, line("a", "Aims!!"));
    await report(2, "running");
    await report(3, "completed");
    const { latest_version } = (await read(id)).document;
    // Two writes and two reports of "running" give a single "start". Each write raises the version
    // by one, so the saves carry the last two versions, and "stop" follows when the run completes.
    expect(heard).toEqual([
      "start",
      { remote_apply_version: latest_version - 1 },
      { remote_apply_version: latest_version },
      "stop",
    ]);
  });

  it("goes to the trash when the agent has made all of it, and stays when somebody has written there", async () => {
    const [made, used] = [await create({}, "run"), await create({}, "run")];
    const window = open(ann, used.id);
    await synced(window);
    window.type("a", "My ");
    await synced(window);
    // The run made both documents. The first is untouched and can go as a whole; in the second Ann
    // has typed, so it is left alone entirely, the agent's blocks included.
    expect(await impactOf(ann, "run")).toEqual([
      { type: "kivdoc", id: made.id, title: "Plan", changes: 4, isRemoved: true },
      { type: "kivdoc", id: used.id, title: "Plan", changes: 4, reason: "changed_since" },
    ]);
    await takeBack(["run"], "rewind");
    expect((await read(made.id)).document.trashed_at).not.toBeNull();
    expect(await textsIn(used.id)).toEqual(["My Aims", "Budget", "Calendar"]);
    await takeBack(["rewind"], "undo");
    expect((await read(made.id)).document.trashed_at).toBeNull();
    expect(await textsIn(made.id)).toEqual(["Aims", "Budget", "Calendar"]);
  });

  it("stays whole in the trash, where its person has put it already", async () => {
    const { id } = await create({}, "run");
    backend.resources.trash({ userId: ann.id }, "kivdoc", id);
    // A document that is already in the trash isn't counted, and the run must not touch its blocks
    // either: after the restore all three are still there.
    expect(await impactOf(ann, "run")).toEqual([]);
    await takeBack(["run"], "rewind");
    backend.resources.restore({ userId: ann.id }, "kivdoc", id);
    expect(await textsIn(id)).toEqual(["Aims", "Budget", "Calendar"]);
  });

  it("goes back further, over what was taken back before", async () => {
    const { id } = await create();
    const made = await create({}, "first");
    // Both documents go through the same two turns: "Aims 1" first, then "Aims 2" with "Calendar"
    // replaced by "Dates". They differ in who made them: Ann the one, the run "first" the other.
    for (const one of [id, made.id]) {
      await writeAs("first", one, line("a", "Aims 1"), line("b", "Budget"), line("c", "Calendar"));
      await writeAs("second", one, line("a", "Aims 2"), line("b", "Budget"), line("d", "Dates"));
    }
    // somebody's own words, though they are those of an earlier turn
    const own = await create();
    await writeAs("first", own.id, line("a", "Aims 1"), line("b", "Budget"), line("c", "Calendar"));
    await writeAs("second", own.id, line("a", "Aims 2"), line("b", "Budget"), line("c", "Calendar"));
    const { document } = await read(own.id);
    // Ann sets the text back to "Aims 1" herself. It equals what the first run wrote, but it is
    // now hers, so taking back both runs must leave it.
    const typed = save(
      document.latest_version,
      doc(line("a", "Aims 1"), line("b", "Budget"), line("c", "Calendar")),
    );
    await ask(ann, "POST", DOCUMENT.SAVE_CONTENT(own.id), typed);

    await takeBack(["second"], "alone");
    expect(await textsIn(made.id)).toEqual(["Aims 1", "Budget", "Calendar"]);
    // The second run was already taken back, so the text stands at "Aims 1". That step has to be
    // seen through for `id` to reach "Aims", and for the document that "first" made to go to the
    // trash.
    await takeBack(["first", "second"], "rewind");
    expect(await textsIn(id)).toEqual(["Aims", "Budget", "Calendar"]);
    expect(await textsIn(own.id)).toEqual(["Aims 1", "Budget", "Calendar"]);
    expect((await read(made.id)).document.trashed_at).not.toBeNull();
  });

  it("stays as a whole when its person has deleted a part of it", async () => {
    const { id } = await create({}, "run");
    const { document } = await read(id);
    // Ann removes `c` and leaves the agent's other blocks untouched. A deletion counts as a change
    // of hers, so the document isn't trashed.
    const shorter = save(document.latest_version, doc(line("a", "Aims"), line("b", "Budget")));
    await ask(ann, "POST", DOCUMENT.SAVE_CONTENT(id), shorter);
    expect(await impactOf(ann, "run")).toMatchObject([{ id, reason: "changed_since" }]);
  });
});

describe("pictures and pages", () => {
  /** A picture, one pixel wide and two high. */
  const GIF = "GIF89a\x01\x00\x02\x00";

  // Three steps: ask for an address, send the content there without the person's token, then
  // confirm, which gives the file its id. `content.length` is the size in bytes only while the
  // content is plain ASCII.
  async function upload(person: TestPerson, content: string, content_type: string): Promise<string> {
    const file = {
      file_name: "file",
      file_size: content.length,
      content_type,
      organization_id: organizationId,
    };
    const { presigned_url, object_key } = await ask<PresignAnswer>(person, "POST", STORAGE.PRESIGN, {
      body: file,
    });
    await fetch(presigned_url, { method: "PUT", body: content, headers: { "Content-Type": content_type } });
    return (await ask<StoredFileRecord>(person, "POST", STORAGE.CONFIRM, { body: { object_key } })).file_id;
  }

  it("come along, as a copy, when somebody takes them over from another document", async () => {
    const picture = await upload(ann, GIF, "image/gif");
    const pm_json = doc({ type: "paragraph", content: [{ type: "image", attrs: { fileId: picture } }] });
    const [first, second] = [await create({ pm_json }), await create({ pm_json })];
    // The second document gets its own copy after it was created, so this polls until the id in
    // the text and the id among the assets agree. The first keeps the original file.
    const own = await eventually(async () => {
      const { assets, content } = await read(second.id);
      const [fileId] = Object.keys(assets);
      expect(content!.description_json.content![0]!.content![0]!.attrs).toMatchObject({ fileId });
      return assets[fileId!]!;
    });
    expect(Object.keys((await read(first.id)).assets)).toEqual([picture]);
    expect((await fetch(own.url)).status).toBe(200);
  });

  it("belong to the document into which their people put them, and to no other", async () => {
    const { id } = await create();
    await share(id, bob, "editor");
    // Bob will put in all three. `foreign` is Ann's, and although she owns the document, his
    // naming it doesn't make it part of the document.
    const [own, foreign, html] = [
      await upload(bob, GIF, "image/gif"),
      await upload(ann, GIF, "image/gif"),
      await upload(bob, "<script>1</script>", "text/html"),
    ];
    const window = open(bob, id);
    await synced(window);
    const node = (name: string, attributes: Record<string, string>) => {
      const element = new XmlElement(name);
      for (const [key, value] of Object.entries(attributes)) element.setAttribute(key, value);
      return element;
    };
    const paragraph = node("paragraph", { blockId: "p" });
    paragraph.insert(0, [node("image", { fileId: own }), node("image", { fileId: foreign })]);
    window.add(paragraph);
    window.add(node("htmlBlock", { blockId: "h", fileId: html }));
    await synced(window);

    await ask(ann, "GET", DOCUMENT.IMAGE_ASSET(id, own));
    const { assets } = await read(id);
    // `toEqual` allows no further keys, so Ann's picture and the HTML file must be absent. Width 1
    // and height 2 were read from the first bytes of the GIF.
    expect(assets).toEqual({ [own]: { url: expect.any(String), width: 1, height: 2 } });
    expect((await fetch(assets[own]!.url)).status).toBe(200);
    expect(await refusal(bob, "GET", DOCUMENT.IMAGE_ASSET(id, foreign))).toBe("NOT_FOUND");

    const { share_id } = await ask<{ share_id: string }>(
      ann,
      "GET",
      DOCUMENT.HTML_BLOCK_BROWSER_LINK(id, "h"),
    );
    const address = (ticket: string) => `${backend.url}/shared/docs/${id}/html/h?share_id=${ticket}`;
    const shown = await fetch(address(share_id));
    expect(await shown.text()).toBe("<script>1</script>");
    // The end of the pattern matters: `allow-scripts` must be the last word. With
    // `allow-same-origin` after it, the script in the block would run with the rights of the
    // backend's own origin.
    expect(shown.headers.get("Content-Security-Policy")).toMatch(/sandbox allow-scripts$/);
    expect((await fetch(address(`x${share_id}`))).status).toBe(404);
    // Moves the clock past the life of the ticket, so the address that worked a moment ago must
    // now fail. Ann gets a new token before she goes on.
    backend.skip(2 * HOUR);
    expect((await fetch(address(share_id))).status).toBe(404);

    await backend.renewToken(ann);
    // whoever has a link to the document sees the same, until the link ends
    const { share: link } = await ask<{ share: ShareLink }>(
      ann,
      "POST",
      RESOURCE_SHARING.SET_LINK("doc", id),
      {
        body: { share_type: "public" },
      },
    );
    const page = await (await fetch(`${backend.url}/shared/docs/${link.share_id}`)).text();
    // The page writes `&` in attributes as `&amp;`, which has to be undone before the addresses
    // can be fetched.
    const text = page.replaceAll("&amp;", "&");
    expect(text).toContain("Calendar");
    // Two addresses are expected, the picture and then the HTML block, in the order of the text.
    // Ann's picture has none.
    const addresses = [...text.matchAll(/ src="(\/[^"]+)"/g)].map(([, path]) => backend.url + path!);
    expect(addresses).toHaveLength(2);
    const [picture, block] = addresses;
    expect((await fetch(picture!)).status).toBe(200);
    expect(await (await fetch(block!)).text()).toBe("<script>1</script>");
    // A new link ends the old one, and with it the addresses that were handed out on its page.
    await ask(ann, "POST", RESOURCE_SHARING.REFRESH_LINK("doc", id));
    expect((await fetch(block!)).status).toBe(404);
  });
});
