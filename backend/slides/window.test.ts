import "fake-indexeddb/auto";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { RESOURCE_SHARING, RESOURCE_TRASH, type SharedRole } from "#protocol/api/resource.ts";
import { type EditSlidesAnswer, SLIDE, type SlideProject } from "#protocol/api/slide.ts";
import { VERSION, type VersionPage, type VersionPreviewData } from "#protocol/api/version.ts";
import { COLLAB_PATH, sharedName } from "#protocol/collab.ts";
import { editSlideDocument, readPages, type SlideDocumentEdits } from "#protocol/slides/document.ts";
import { projectPageToSlidePage } from "#protocol/slides/record.ts";
import { wordsOfPage } from "#protocol/slides/words.ts";
import { FLUSH_TEXT_EVENT } from "#src/slides/text/flushEvent.ts";
import type { OpenDeck } from "#src/slides/sync/session.ts";
import { eventually } from "../../tests/eventually.ts";
import { PATIENCE_MS, TEST_TIMEOUT_MS } from "../../tests/patience.ts";
import { hurry } from "../../tests/quickCollab.ts";
import { OF_OTHERS, openTestWindow } from "../../tests/testWindow.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";

/** Ann's window with her decks, and Bob's, who edits without one. */

vi.mock("#src/realtime/collab/constants.ts", async (original) =>
  (await import("../../tests/quickCollab.ts")).quickCollab(original),
);

/** Uploads take as long as a test wants them to. */
const uploading = vi.hoisted(() => Promise.withResolvers<void>());
vi.mock("#src/services/directUpload.ts", async (original) => ({
  ...(await original<typeof import("#src/services/directUpload.ts")>()),
  directUpload: () => uploading.promise.then(() => ({ fileId: "stored" })),
}));

let backend: TestBackend;
let ann: TestPerson;
let bob: TestPerson;
let organizationId: string;
let endings: (() => unknown)[];
let wire: ReturnType<typeof openTestWindow>;

const pages = async () => ({
  ...(await import("#src/slides/sync/session.ts")),
  ...(await import("#src/slides/sync/pictures.ts")),
  ...(await import("#src/slides/sync/leftPages.ts")),
  ...(await import("#src/slides/sync/unsentDecks.ts")),
  ...(await import("#src/services/resets.ts")),
  ...(await import("#src/realtime/collabCopies.ts")),
  ...(await import("#src/realtime/collabDocument.ts")),
  ...(await import("#src/realtime/collabProvider.ts")),
});
let window: Awaited<ReturnType<typeof pages>>;

beforeAll(async () => {
  backend = await startTestBackend();
  wire = openTestWindow(backend, "slide");
  window = await pages();
  // most of the pages' modules are made for it
}, 4 * TEST_TIMEOUT_MS);

beforeEach(async () => {
  for (const level of ["info", "debug", "warn"] as const) vi.spyOn(console, level).mockReturnValue();
  endings = [];
  const team = await backend.createTeam();
  [ann, organizationId] = [team.owner, team.id];
  bob = await team.add("editor");
  await signIn();
});
afterEach(async () => {
  wire.mend();
  hurry(false);
  for (const end of endings.toReversed()) await end();
  await closeHere();
});
afterAll(() => backend.close());

const signIn = () => wire.signIn(ann, organizationId);
const closeHere = () => window.runAllResetActions("logout");

/** Three pages with a text each. */
async function create(role: SharedRole = "editor"): Promise<string> {
  const page = (id: string, content: string) => ({ id, elements: [{ id: `${id}1`, type: "text", content }] });
  const deck = [page("a", "Aims"), page("b", "Budget"), page("c", "Costs")];
  const body = { organization_id: organizationId, name: "Plan", pages: deck };
  const { data } = await backend.request<SlideProject>("POST", SLIDE.CREATE, { token: bob.token, body });
  await backend.request("POST", RESOURCE_SHARING.INVITE("slide", data!.id), {
    token: bob.token,
    body: { user_ids: [ann.id], permission: role },
  });
  return data!.id;
}
const stored = async (id: string) =>
  wordsOf((await backend.request<SlideProject>("GET", SLIDE.DETAIL(id), { token: bob.token })).data!.pages!);
const wordsOf = (deck: readonly object[]) =>
  deck.map((page) => wordsOfPage(projectPageToSlidePage(page))).join("|");

const shownIn = ({ deck }: OpenDeck) => wordsOf(deck.store.getState().presentation?.pages ?? []);
function show(id: string, pane = "pane"): OpenDeck {
  window.openDeck(pane, id, organizationId);
  return window.findDeck(pane)!;
}
async function openHere(id: string, pane?: string): Promise<OpenDeck> {
  const opened = show(id, pane);
  await eventually(() =>
    expect(opened.session.store.getState()).toMatchObject({ status: "ready", canEdit: true }),
  );
  return opened;
}
function write({ deck }: OpenDeck, page: number, content: string) {
  const { setCurrentPage, updateElement, currentPage } = deck.store.getState();
  setCurrentPage(page);
  updateElement(currentPage()!.elements[0]!.id, { content });
}

function openForBob(id: string) {
  const provider = new window.CollabProvider({
    serverUrl: backend.url.replace("http", "ws") + COLLAB_PATH.slide + OF_OTHERS,
    documentName: sharedName(organizationId, "slide", id),
    token: bob.token,
    user: { id: bob.id, name: "Bob", color: "#888888" },
    enableIndexedDB: false,
  });
  provider.connect();
  endings.push(() => provider.disconnect());
  return {
    edit(work: (edits: SlideDocumentEdits) => void) {
      const document = provider.getYDoc();
      document.transact(() => work(editSlideDocument(document)));
    },
    words: () => wordsOf(readPages(provider.getYDoc())),
    isThere: () => eventually(() => expect(provider.getState().status).toBe("synced")),
  };
}

/** Whether this computer knows that the server has all of the deck. */
const copied = (id: string) =>
  eventually(async () => {
    const copy = await window.readCopyOf(sharedName(organizationId, "slide", id), ann.id);
    expect(copy && window.holdsUnsentEdits(copy)).toBe(false);
  });

const lowerRights = (id: string) =>
  backend.request("PATCH", RESOURCE_SHARING.UPDATE_COLLABORATOR("slide", id, ann.id), {
    token: bob.token,
    body: { permission: "viewer" },
  });

/** What Ann finds in the deck's history because it found no place. */
const draftsOf = (id: string) => versionsOf(id, true);
async function versionsOf(id: string, areDrafts = false): Promise<string[]> {
  const ask = <Data>(path: string) => backend.request<Data>("GET", path, { token: ann.token });
  const { data } = await ask<VersionPage>(`${VERSION.LIST}?resource_type=kivslide&resource_id=${id}`);
  const versions = data!.versions.filter(({ is_draft }) => is_draft === areDrafts);
  const previews = await Promise.all(
    versions.map((version) => ask<VersionPreviewData>(VERSION.PREVIEW(version.id))),
  );
  return previews.map((preview) => wordsOf(preview.data!.pages!));
}

test("two people and two panes edit at once, and each pane takes back only what was done there", async () => {
  const id = await create();
  const other = openForBob(id);
  const [pane, second] = [await openHere(id), await openHere(id, "beside")];
  expect(shownIn(pane)).toBe("Aims|Budget|Costs");
  await other.isThere();
  write(pane, 0, "Ann's aims");
  write(second, 2, "Ann's costs");
  expect(shownIn(pane)).toBe("Ann's aims|Budget|Ann's costs");
  other.edit((edits) => edits.updateElement("b", "b1", { content: "Bob's budget" }));
  await eventually(() => expect(shownIn(second)).toBe("Ann's aims|Bob's budget|Ann's costs"));
  await pane.session.settled(PATIENCE_MS);
  expect(await stored(id)).toBe("Ann's aims|Bob's budget|Ann's costs");
  await eventually(() => expect(pane.deck.store.getState().saveStatus).toBe("saved"));
  pane.deck.history.getState().undo([]);
  await eventually(() => expect(other.words()).toBe("Aims|Bob's budget|Ann's costs"));
});

test("a page from another deck brings its fonts, which are this deck's own from then on", async () => {
  const [one, two] = [await create(), await create()];
  const font = { name: "Brand", style: "bold", format: "truetype" } as const;
  const ask = async (method: string, path: string, body?: object) =>
    (await backend.request<SlideProject>(method, path, { token: bob.token, ...(body && { body }) })).data!;
  await ask("PUT", SLIDE.UPDATE(one), { embedded_fonts: [{ ...font, data_base64: "QUJD" }] });
  const [from, to] = [await openHere(one, "one"), await openHere(two, "two")];
  write(from, 0, '<p><span style="font-family: Brand">Aims</span></p>');
  from.deck.store.getState().copyPage(0);
  to.deck.store.getState().pastePageAfter(0);
  await eventually(async () => {
    const { assets, embedded_fonts } = await ask("GET", SLIDE.DETAIL(two));
    expect(embedded_fonts).toMatchObject([font]);
    const [own] = Object.keys(assets);
    const shown = to.deck.store.getState().presentation!.fonts!.embeddedFonts;
    expect(shown).toEqual([{ ...font, src: `norvane-file://asset/${own}` }]);
  });
});

test("what was done offline comes along later; words that somebody else has replaced or deleted go to the history", async () => {
  const id = await create();
  const other = openForBob(id);
  const pane = await openHere(id);
  await other.isThere();
  await copied(id);
  wire.cut();
  write(pane, 0, "Ann's aims");
  write(pane, 1, "Secret budget");
  await eventually(() => expect(pane.session.store.getState().saveStatus).toBe("unsaved"));
  expect((await window.exportUnsentDecks()).data).toContain("Secret budget");
  await closeHere();
  other.edit((edits) => {
    edits.deletePage("b");
    edits.updateElement("c", "c1", { content: "Bob's costs" });
  });

  wire.mend();
  await signIn();
  const back = await openHere(id);
  await eventually(() => expect(shownIn(back)).toBe("Ann's aims|Bob's costs"));
  await eventually(async () => expect(await draftsOf(id)).toEqual(["Secret budget"]));
});

test("what somebody wrote and left is in the history, though others stay and replace it", async () => {
  const id = await create();
  const other = openForBob(id);
  const pane = await openHere(id);
  await other.isThere();
  write(pane, 0, "Ann's aims");
  await pane.session.settled(PATIENCE_MS);
  await closeHere();
  other.edit((edits) => edits.updateElement("a", "a1", { content: "Bob's aims" }));
  await eventually(async () => expect(await versionsOf(id)).toContain("Ann's aims|Budget|Costs"));
});

test("what came too late for lowered rights goes to the history, and the server's pages show", async () => {
  const id = await create();
  const pane = await openHere(id);
  await pane.session.settled(PATIENCE_MS);
  wire.cut();
  write(pane, 0, "Ann's aims");
  await lowerRights(id);
  wire.mend();
  await eventually(async () => expect(await draftsOf(id)).toEqual(["Ann's aims"]));
  await eventually(() => expect(shownIn(pane)).toBe("Aims|Budget|Costs"));
  expect(pane.session.store.getState()).toMatchObject({ canEdit: false, status: "ready" });
  write(pane, 0, "Again");
  expect(shownIn(pane)).toBe("Aims|Budget|Costs");
});

test("what somebody is just writing when they lose the right to goes to the history", async () => {
  const id = await create();
  const pane = await openHere(id);
  const { setEditing, updateElement } = pane.deck.store.getState();
  setEditing("a1");
  // as an open editor does
  const flush = () => updateElement("a1", { content: "<p>Half a sentence</p>" });
  globalThis.addEventListener(FLUSH_TEXT_EVENT, flush, { once: true });
  endings.push(() => globalThis.removeEventListener(FLUSH_TEXT_EVENT, flush));
  await lowerRights(id);
  await eventually(async () => expect(await draftsOf(id)).toEqual(["Half a sentence"]));
  await eventually(() => expect(shownIn(pane)).toBe("Aims|Budget|Costs"));
  expect(pane.deck.store.getState().editingElementId).toBeNull();
});

test("without a live connection pages are saved by requests, and a live one takes over again", async () => {
  const id = await create();
  const other = openForBob(id);
  const pane = await openHere(id);
  await other.isThere();
  await pane.session.settled(PATIENCE_MS);
  hurry();
  wire.cut();
  write(pane, 0, "Ann's aims");
  await eventually(() => expect(pane.session.store.getState()).toMatchObject({ link: "saved" }));
  await eventually(async () => expect(await stored(id)).toBe("Ann's aims|Budget|Costs"));
  // each on another page: both stay
  other.edit((edits) => edits.updateElement("b", "b1", { content: "Bob's budget" }));
  write(pane, 2, "Ann's costs");
  await pane.session.settled(PATIENCE_MS);
  await eventually(() => expect(shownIn(pane)).toBe("Ann's aims|Bob's budget|Ann's costs"));
  // the same text: it gets the words of both
  other.edit((edits) => edits.updateElement("a", "a1", { content: "Ann's aims for May" }));
  write(pane, 0, "Ann's great aims");
  const all = "Ann's great aims for May|Bob's budget|Ann's costs";
  await eventually(async () => expect(await stored(id)).toBe(all));

  wire.mend();
  await eventually(() =>
    expect(pane.session.store.getState()).toMatchObject({ link: "live", canEdit: true }),
  );
  await eventually(() => expect(shownIn(pane)).toBe(all));
  expect(await draftsOf(id)).toEqual([]);
  write(pane, 0, "Live");
  await eventually(() => expect(other.words()).toBe("Live|Bob's budget|Ann's costs"));
});

test("what a closed window has left here goes along when the live connection gives way", async () => {
  const id = await create();
  const pane = await openHere(id);
  await pane.session.settled(PATIENCE_MS);
  const second = new window.CollabProvider({
    serverUrl: "ws://127.0.0.1:9",
    documentName: sharedName(organizationId, "slide", id),
    token: ann.token,
    user: { id: ann.id, name: "Ann", color: "#888888" },
  });
  second.connect();
  await eventually(() => expect(second.getState().hasCachedContent).toBe(true));
  editSlideDocument(second.getYDoc()).updateElement("a", "a1", { content: "Ann's aims" });
  await second.disconnect();

  hurry();
  wire.cut();
  await eventually(() => expect(pane.session.store.getState()).toMatchObject({ link: "saved" }));
  await eventually(async () => expect(await stored(id)).toBe("Ann's aims|Budget|Costs"));
  expect(shownIn(pane)).toBe("Ann's aims|Budget|Costs");
  expect(await draftsOf(id)).toEqual([]);
});

test("a window that ends while nothing can be saved leaves its pages for the next one", async () => {
  const id = await create();
  hurry();
  wire.cut();
  const pane = show(id);
  await eventually(() =>
    expect(pane.session.store.getState()).toMatchObject({ link: "saved", canEdit: true }),
  );
  wire.kill();
  write(pane, 0, "Ann's aims");
  // before the window hears that it ends: a crash says nothing
  await eventually(async () => expect(await window.listLeftPages()).toHaveLength(1));
  write(pane, 2, "Ann's costs");
  await closeHere();

  wire.mend();
  await signIn();
  const back = await openHere(id);
  await eventually(() => expect(shownIn(back)).toBe("Ann's aims|Budget|Ann's costs"));
  await eventually(async () => expect(await window.listLeftPages()).toEqual([]));
  expect(await draftsOf(id)).toEqual([]);
});

test("a deck that somebody deletes says so and keeps what was shown; restored, it goes on", async () => {
  const id = await create();
  const pane = await openHere(id);
  await pane.session.settled(PATIENCE_MS);
  const ask = (path: string) => backend.request("POST", path, { token: bob.token });
  await ask(RESOURCE_TRASH.kivslide.TRASH(id));
  await eventually(() =>
    expect(pane.session.store.getState()).toMatchObject({ status: "gone", canEdit: false }),
  );
  expect(shownIn(pane)).toBe("Aims|Budget|Costs");
  await ask(RESOURCE_TRASH.kivslide.RESTORE(id));
  pane.session.retry();
  await eventually(() =>
    expect(pane.session.store.getState()).toMatchObject({ status: "ready", canEdit: true }),
  );
});

test("a picture whose deck was closed before it had arrived is there when that is opened again", async () => {
  const id = await create();
  const { deck, session } = await openHere(id);
  const src = window.addPicture(session, new File(["png"], "sea.png", { type: "image/png" }));
  const picture = { id: "picture", type: "image", src, width: 9, height: 9 };
  const [element] = projectPageToSlidePage({ elements: [picture] }).elements;
  deck.store.getState().addElement(element!);
  await session.settled(PATIENCE_MS);
  await closeHere();
  uploading.resolve();

  await signIn();
  const back = await openHere(id);
  const sources = () => back.deck.store.getState().presentation!.pages[0]!.elements.at(-1);
  await eventually(() => expect(sources()).toMatchObject({ src: "norvane-file://asset/stored" }));
});

test("an agent leaves alone what somebody is writing in, and says so", async () => {
  const id = await create();
  const { deck } = await openHere(id);
  deck.store.getState().setEditing("a1");
  const edits = ["a1", "b1"].map((element) => ({
    op: "change_element",
    page: element[0],
    element,
    fields: { content: "<p>Agent</p>" },
  }));
  await eventually(async () => {
    const { data } = await backend.request<EditSlidesAnswer>("POST", SLIDE.EDIT(id), {
      token: bob.token,
      body: { edits },
    });
    expect(data).toMatchObject({ busy: ["a1"] });
  });
  expect(await stored(id)).toMatch(/\|Agent\|Costs$/);
});
