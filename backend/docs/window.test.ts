/*
 * Drives one person's document sessions against a test backend while a second person changes the
 * same documents through a bare collaboration provider. A test breaks the first person's
 * connection with `wire`, lets both sides write, repairs it, and then compares up to three places:
 * the editor's text, the text the server stores, and the document's history. Backend, wire and
 * page modules are shared by the whole run, while people, organization and `endings` are new for
 * each test. Nearly everything here happens later than the call that causes it, so `eventually`
 * and `settled` mark the points that a next step relies on.
 */
import "fake-indexeddb/auto";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { type Doc, type XmlElement, XmlText } from "yjs";
import { DOCUMENT, type DocumentAnswer, type DocumentDetail } from "#protocol/api/document.ts";
import { RESOURCE_SHARING, RESOURCE_TRASH, type SharedRole } from "#protocol/api/resource.ts";
import { VERSION, type VersionPage, type VersionPreviewData } from "#protocol/api/version.ts";
import { COLLAB_PATH, sharedName } from "#protocol/collab.ts";
import { type DocumentNode, SHARED_BODY } from "#protocol/docs/nodes.ts";
import type { DocumentSession } from "#src/docs/session/session.ts";
import { eventually } from "../../tests/eventually.ts";
import { PATIENCE_MS, TEST_TIMEOUT_MS } from "../../tests/patience.ts";
import { hurry } from "../../tests/quickCollab.ts";
import { OF_OTHERS, openTestWindow } from "../../tests/testWindow.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";

/** Ann's window with its editor, and Bob's, who types without one. */

vi.mock("#src/realtime/collab/constants.ts", async (original) =>
  (await import("../../tests/quickCollab.ts")).quickCollab(original),
);
// Replaces PAUSE_AFTER alone; the spread keeps the module's other limits. Vitest lifts the call
// above the imports, so the backend imported there already gets the short pauses.
vi.mock("../collab/limits.ts", async (original) => ({
  ...(await original<object>()),
  PAUSE_AFTER: { lastEdit: 50, firstEdit: 500 },
}));

let backend: TestBackend;
let ann: TestPerson;
let bob: TestPerson;
let organizationId: string;
/**
 * What a test has to shut down again. It runs last in, first out, and each entry may return a
 * promise.
 */
let endings: (() => unknown)[];
let wire: ReturnType<typeof openTestWindow>;

/**
 * Imported by a call and not at the top, because static imports would run these modules before
 * `openTestWindow` has prepared their surroundings. For the same reason `DocumentSession` is
 * imported above as a type only.
 */
const pages = async () => ({
  ...(await import("#src/docs/session/session.ts")),
  ...(await import("#src/docs/session/offlineDrafts.ts")),
  ...(await import("#src/docs/session/unsentWords.ts")),
  ...(await import("#src/services/resets.ts")),
  ...(await import("#src/realtime/collabProvider.ts")),
});
/**
 * Hides the global `window` in this module: here the name means the page modules, filled in by
 * `beforeAll`.
 */
let window: Awaited<ReturnType<typeof pages>>;

beforeAll(async () => {
  backend = await startTestBackend();
  wire = openTestWindow(backend, "docs");
  window = await pages();
  // most of the pages' modules are made for it
}, 4 * TEST_TIMEOUT_MS);

beforeEach(async () => {
  // Errors are left out of the list, so they still show up in the output.
  for (const level of ["info", "debug", "warn"] as const) vi.spyOn(console, level).mockReturnValue();
  // A fresh list, or the endings of the previous test would run again.
  endings = [];
  const team = await backend.createTeam();
  // Ann owns the team, but the documents that `create` makes are Bob's, so he can share them with
  // her and lower her role later.
  [ann, organizationId] = [team.owner, team.id];
  bob = await team.add("editor");
  await signIn();
});
afterEach(async () => {
  // Mended first, because a test may stop while its connection is cut, and the endings and the
  // logout should not run into that.
  wire.mend();
  hurry(false);
  for (const end of endings.toReversed()) await end();
  await window.runAllResetActions("logout");
});
afterAll(() => backend.close());

const signIn = () => wire.signIn(ann, organizationId);

/**
 * One text node for each paragraph, so `type` finds its text at child 0. The `blockId` names a
 * block even after edits have moved it.
 */
const line = (blockId: string, text: string): DocumentNode => ({
  type: "paragraph",
  attrs: { blockId },
  content: [{ type: "text", text }],
});
/**
 * In editor positions "Aims" starts at 1. Its paragraph takes up 6 (four letters and two borders),
 * so "Budget" starts at 7 and "Costs" at 15.
 */
const PLAN: DocumentNode = {
  type: "doc",
  content: [line("a", "Aims"), line("b", "Budget"), line("c", "Costs")],
};

async function create(role: SharedRole = "editor"): Promise<string> {
  const body = { organization_id: organizationId, title: "Plan", pm_json: PLAN };
  const { data } = await backend.request<DocumentAnswer>("POST", DOCUMENT.CREATE, { token: bob.token, body });
  const { id } = data!.document;
  await share(id, role);
  return id;
}
const share = (id: string, permission: SharedRole) =>
  backend.request("POST", RESOURCE_SHARING.INVITE("doc", id), {
    token: bob.token,
    body: { user_ids: [ann.id], permission },
  });
/**
 * Asked with Bob's token and outside Ann's window, so it shows what the server holds, whatever her
 * editor displays.
 */
const stored = async (id: string) =>
  (await backend.request<DocumentDetail>("GET", DOCUMENT.DETAIL(id), { token: bob.token })).data!.content!
    .description_plaintext;

/**
 * Waits for `canEdit` too, since the tests type right afterwards. Those that expect another state,
 * such as `gone` or a `saved` link, call `openDocument` themselves.
 */
async function openHere(id: string): Promise<DocumentSession> {
  const { session } = window.openDocument(id, { organizationId });
  await eventually(() => expect(session.store.getState()).toMatchObject({ status: "ready", canEdit: true }));
  return session;
}
/** Where the words of a block begin. */
function textStart({ editor }: DocumentSession, blockId: string): number {
  // Stays -1 when no block has this id. The offset points before the block, and one more steps
  // inside it: "b" in PLAN lies at 6, its words begin at 7.
  let start = -1;
  editor.state.doc.forEach((block, offset) => {
    if (block.attrs["blockId"] === blockId) start = offset + 1;
  });
  return start;
}
const textOf = ({ editor }: DocumentSession) => editor.getText({ blockSeparator: "|" });

/**
 * Bob changes the shared Yjs document directly. His functions look a block up at the moment they
 * are called, so they still hit the right one after others have moved it.
 */
function openForBob(id: string) {
  // Replacing "http" by "ws" also turns "https" into "wss". With OF_OTHERS in his address Bob
  // stays connected while Ann's wire is cut, and without IndexedDB he leaves no local copy beside
  // hers.
  const provider = new window.CollabProvider({
    serverUrl: backend.url.replace("http", "ws") + COLLAB_PATH.docs + OF_OTHERS,
    documentName: sharedName(organizationId, "doc", id),
    token: bob.token,
    user: { id: bob.id, name: "Bob", color: "#888888" },
    enableIndexedDB: false,
  });
  provider.connect();
  endings.push(() => provider.disconnect());
  const body = () => (provider.getYDoc() as Doc).getXmlFragment(SHARED_BODY);
  // Counts whole blocks, unlike editor positions, which count characters and borders. Before the
  // first sync the fragment has no blocks and this gives -1, so wait for `isThere` first.
  const placeOf = (blockId: string) =>
    (body().toArray() as XmlElement[]).findIndex((one) => one.getAttribute("blockId") === blockId);
  return {
    provider,
    type: (blockId: string, text: string) =>
      ((body().get(placeOf(blockId)) as XmlElement).get(0) as XmlText).insert(0, text),
    remove: (blockId: string) => body().delete(placeOf(blockId)),
    isThere: () => eventually(() => expect(provider.getState().status).toBe("synced")),
  };
}

test("two people write at once, and each takes back only their own words", async () => {
  const id = await create();
  const other = openForBob(id);
  const session = await openHere(id);
  expect(textOf(session)).toBe("Aims|Budget|Costs");
  await other.isThere();
  // Position 1 is right before the "A" of "Aims".
  session.editor.commands.insertContentAt(1, "Ann's ");
  other.type("b", "Bob's ");
  await eventually(() => expect(textOf(session)).toBe("Ann's Aims|Bob's Budget|Costs"));
  // The editor shows words before the server has them; only after this wait may the stored text be
  // asked for.
  await session.settled(PATIENCE_MS);
  expect(await stored(id)).toContain("Ann's Aims");
  // Bob's words arrived after Ann's, so an undo that simply took back the latest change would
  // remove his instead of hers.
  session.editor.commands.undo();
  expect(textOf(session)).toBe("Aims|Bob's Budget|Costs");
});

/**
 * Closes the sessions as a logout does. Words not yet sent outlive it, but a test has to sign in
 * again before it opens the document once more.
 */
const closeHere = () => window.runAllResetActions("logout");

/** What Ann finds in the document's history. */
async function versionsOf(
  id: string,
  isWanted = (_version: { is_draft: boolean }) => true,
): Promise<string[]> {
  const query = `?resource_type=kivdoc&resource_id=${id}`;
  const ask = <Data>(path: string) => backend.request<Data>("GET", path, { token: ann.token });
  const { data } = await ask<VersionPage>(VERSION.LIST + query);
  // The list is filtered before the previews are fetched, as each version costs a request of its
  // own.
  const versions = data!.versions.filter(isWanted);
  const previews = await Promise.all(versions.map(({ id }) => ask<VersionPreviewData>(VERSION.PREVIEW(id))));
  // Turned into one string so that a test can search it for words. They are found only if they
  // stand together in one text node.
  return previews.map((preview) => JSON.stringify(preview.data));
}
/** The drafts of a document, which stand there because they could not be merged. */
const draftsOf = (id: string) => versionsOf(id, ({ is_draft }) => is_draft);

test("what was written offline comes along later; words in a block that was deleted meanwhile go to the history", async () => {
  const id = await create();
  const other = openForBob(id);
  const session = await openHere(id);
  await other.isThere();
  // Both sides must agree before the cut; otherwise the offline edits would start from a text the
  // server doesn't know yet.
  await session.settled(PATIENCE_MS);
  wire.cut();
  session.editor.commands.insertContentAt(1, "Ann's ");
  // Looked up again because the line before moved the block: its words began at 7 and now begin at
  // 13.
  session.editor.commands.insertContentAt(textStart(session, "b"), "secret ");
  // Closing earlier could come before the session has noticed the new words.
  await eventually(() => expect(session.store.getState().saveState).toBe("dirty"));
  await closeHere();
  // Ann's window is closed and offline, so it learns of the deletion only when it opens the
  // document again.
  other.remove("b");
  other.type("c", "Bob's ");

  wire.mend();
  await signIn();
  const back = await openHere(id);
  await eventually(() => expect(textOf(back)).toBe("Ann's Aims|Bob's Costs"));
  // The draft holds the block's whole text, not just the word that Ann added.
  await eventually(async () =>
    expect(await draftsOf(id)).toEqual([expect.stringContaining("secret Budget")]),
  );
});

test.each([
  ["whoever was away", false],
  ["a window that was closed offline", true],
])("%s deletes a block; what others wrote there meanwhile is in the history", async (_who, isClosed) => {
  const id = await create();
  const other = openForBob(id);
  const session = await openHere(id);
  await other.isThere();
  await session.settled(PATIENCE_MS);
  wire.cut();
  other.type("b", "Bob's ");
  // Bob's words must be on the server before Ann deletes the block, whose text in her editor is
  // still plain "Budget".
  await eventually(async () => expect(await stored(id)).toContain("Bob's Budget"));
  const start = textStart(session, "b");
  // One less than where the words start is the block's own border, so the range 6 to 14 takes the
  // paragraph as a whole and leaves no empty one behind.
  session.editor.commands.deleteRange({ from: start - 1, to: textStart(session, "c") - 1 });
  // In this case the deletion has to survive in what the closed window left behind, and a new
  // session has to bring it along.
  if (isClosed) {
    await eventually(() => expect(session.store.getState().saveState).toBe("dirty"));
    await closeHere();
    await signIn();
  }
  wire.mend();
  if (isClosed) await openHere(id);
  await eventually(async () => expect(await stored(id)).toBe("Aims\nCosts"));
  // Any version will do here, draft or not, and there may be others beside it.
  expect(await versionsOf(id)).toContainEqual(expect.stringContaining("Bob's Budget"));
});

test("words that came too late for lowered rights go to the history, and the server's text shows", async () => {
  const id = await create();
  const session = await openHere(id);
  await session.settled(PATIENCE_MS);
  wire.cut();
  session.editor.commands.insertContentAt(1, "Ann's ");
  // Done while Ann is cut off, so her window goes on accepting words that the server will no
  // longer take from her.
  await backend.request("PATCH", RESOURCE_SHARING.UPDATE_COLLABORATOR("doc", id, ann.id), {
    token: bob.token,
    body: { permission: "viewer" },
  });
  wire.mend();
  await eventually(async () => expect(await draftsOf(id)).toEqual([expect.stringContaining("Ann's Aims")]));
  // The same session drops her words from the editor without being opened again, but only after
  // the draft above has been secured.
  await eventually(() => expect(textOf(session)).toBe("Aims|Budget|Costs"));
  // A viewer may still read, hence `ready` and not `gone`.
  expect(session.store.getState()).toMatchObject({ canEdit: false, status: "ready" });
});

test("without a live connection it is saved by requests, and a live one takes over again", async () => {
  const id = await create();
  const other = openForBob(id);
  const session = await openHere(id);
  await other.isThere();
  await session.settled(PATIENCE_MS);
  // Comes before the cut, as in the other tests that wait for the link to turn `saved`.
  hurry();
  wire.cut();
  session.editor.commands.insertContentAt(1, "Ann's ");
  await eventually(() => expect(session.store.getState()).toMatchObject({ link: "saved" }));
  await eventually(async () => expect(await stored(id)).toContain("Ann's Aims"));
  // A second edit shows that saving by requests goes on after its first success. At position 1 it
  // lands in front of "Ann's ".
  session.editor.commands.insertContentAt(1, "And ");
  await session.settled(PATIENCE_MS);
  // Ann has no live connection now, so Bob's words can reach her only by the requests.
  other.type("b", "Bob's ");
  await eventually(() => expect(textOf(session)).toBe("And Ann's Aims|Bob's Budget|Costs"));

  wire.mend();
  await eventually(() => expect(session.store.getState()).toMatchObject({ link: "live", status: "ready" }));
  expect(textOf(session)).toBe("And Ann's Aims|Bob's Budget|Costs");
  // Typed after the change back, so it shows that the live link carries new words and doesn't just
  // report itself as live.
  session.editor.commands.insertContentAt(1, "Live ");
  await eventually(async () => expect(await stored(id)).toContain("Live And Ann's Aims"));
  // A draft here would mean that one of the two changes of link was taken for a conflict.
  expect(await draftsOf(id)).toEqual([]);
});

test("what a closed window has left here goes along when the live connection gives way", async () => {
  const id = await create();
  const session = await openHere(id);
  await session.settled(PATIENCE_MS);
  // Stands for another window of Ann's. It has the same document name and keeps IndexedDB on, but
  // its server address is not the backend's, so its words stay in the local copy.
  const second = new window.CollabProvider({
    serverUrl: "ws://127.0.0.1:9",
    documentName: sharedName(organizationId, "doc", id),
    token: ann.token,
    user: { id: ann.id, name: "Ann", color: "#888888" },
  });
  second.connect();
  // Until the local copy is loaded the fragment is empty, and there would be no block to type
  // into.
  await eventually(() => expect(second.getState().hasCachedContent).toBe(true));
  const block = second.getYDoc().getXmlFragment(SHARED_BODY).get(0) as XmlElement;
  (block.get(0) as XmlText).insert(0, "Ann's ");
  // Awaited, so that the provider is finished before the session falls back to requests.
  await second.disconnect();

  hurry();
  wire.cut();
  await eventually(() => expect(session.store.getState()).toMatchObject({ link: "saved" }));
  // Ann's session has typed nothing itself; these words can only come from the local copy.
  await eventually(async () => expect(await stored(id)).toContain("Ann's Aims"));
  expect(textOf(session)).toBe("Ann's Aims|Budget|Costs");
  expect(await draftsOf(id)).toEqual([]);
});

test("two who save by requests at once lose nothing: one text stays, the other goes to the history", async () => {
  const id = await create();
  const other = openForBob(id);
  hurry();
  wire.cut();
  const { session } = window.openDocument(id, { organizationId });
  await eventually(() => expect(session.store.getState()).toMatchObject({ link: "saved", status: "ready" }));
  await other.isThere();
  // Both write at the start of the same block, and neither has seen the other's words.
  session.editor.commands.insertContentAt(1, "Ann's ");
  other.type("a", "Bob's ");
  await eventually(async () => expect(await draftsOf(id)).toEqual([expect.stringContaining("Ann's Aims")]));
  await eventually(() => expect(textOf(session)).toBe("Bob's Aims|Budget|Costs"));
  expect(session.store.getState()).toMatchObject({ recoveryState: "synced" });
});

test("a window that ends while nothing can be saved leaves its words for the next one", async () => {
  const id = await create();
  hurry();
  wire.cut();
  const { session } = window.openDocument(id, { organizationId });
  await eventually(() => expect(session.store.getState()).toMatchObject({ link: "saved", status: "ready" }));
  // Goes further than `cut`, which still lets requests through: now those fail as well, and the
  // words can only stay on this device.
  wire.kill();
  session.editor.commands.insertContentAt(1, "Ann's ");
  // before the window hears that it ends: a crash says nothing
  await eventually(async () => expect(await window.listOfflineDrafts()).toHaveLength(1));
  const [left] = await window.listOfflineDrafts();
  const pmJson = { type: "doc", content: [line("a", "By another window")] };
  // A copy of the real draft with its own id and text, so that two drafts wait for the same
  // document. Only one of them can become its text.
  await window.writeOfflineDraft({ ...left!, id: "other", pmJson, markdown: "By another window" });
  await closeHere();

  wire.mend();
  await signIn();
  const back = await openHere(id);
  await eventually(() => expect(textOf(back)).toBe("Ann's Aims|Budget|Costs"));
  // Both drafts are gone from the device: one went into the document, the other into its history.
  await eventually(async () => expect(await window.listOfflineDrafts()).toEqual([]));
  expect(await draftsOf(id)).toEqual([expect.stringContaining("By another window")]);
});

test("a document that somebody deletes says so, and its unsent words can still be taken out", async () => {
  const id = await create();
  const session = await openHere(id);
  await session.settled(PATIENCE_MS);
  wire.cut();
  session.editor.commands.insertContentAt(1, "Ann's ");
  // Ann's window hears of this only after the wire is mended, with her words still unsent.
  await backend.request("POST", RESOURCE_TRASH.kivdoc.TRASH(id), { token: bob.token });
  wire.mend();
  await eventually(() => expect(session.store.getState()).toMatchObject({ status: "gone", canEdit: false }));
  expect((await window.exportUnsentWords()).data).toContain("Ann's Aims");
});

test("one's own document that was opened from the trash is live again once it is back, however late that is", async () => {
  const request = { organization_id: organizationId, title: "Plan", pm_json: PLAN };
  const { data } = await backend.request<DocumentAnswer>("POST", DOCUMENT.CREATE, {
    token: ann.token,
    body: request,
  });
  const { id } = data!.document;
  const put = (path: string) => backend.request("POST", path, { token: ann.token });
  await put(RESOURCE_TRASH.kivdoc.TRASH(id));
  // the patience with which a window waits for a document's first text
  const wait = setTimeout;
  // Shortens just the timers of 5,000 to 300 and passes on the others as they are. It calls the
  // saved `wait`, since `setTimeout` would now lead back into this mock without end.
  vi.spyOn(globalThis, "setTimeout").mockImplementation(((work: () => void, time = 0) =>
    wait(work, time === 5_000 ? 300 : time)) as typeof setTimeout);
  const { session } = window.openDocument(id, { organizationId });
  await eventually(() => expect(session.store.getState().status).toBe("gone"));
  // Twice the shortened patience, so the window has stopped waiting for the first text before the
  // document comes back.
  await new Promise((resolve) => wait(resolve, 600));
  expect(session.store.getState()).toMatchObject({ status: "gone", link: "live" });
  await put(RESOURCE_TRASH.kivdoc.RESTORE(id));
  await eventually(() =>
    expect(session.store.getState()).toMatchObject({ status: "ready", link: "live", canEdit: true }),
  );
});
