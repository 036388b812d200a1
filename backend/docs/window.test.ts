import "fake-indexeddb/auto";
import { Window } from "happy-dom";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { type Doc, type XmlElement, XmlText } from "yjs";
import { DOCUMENT, type DocumentAnswer, type DocumentDetail } from "#protocol/api/document.ts";
import { RESOURCE_SHARING, RESOURCE_TRASH, type SharedRole } from "#protocol/api/resource.ts";
import { VERSION, type VersionPage, type VersionPreviewData } from "#protocol/api/version.ts";
import { COLLAB_PATH, sharedName } from "#protocol/collab.ts";
import { type DocumentNode, SHARED_BODY } from "#protocol/docs/nodes.ts";
import type { ApiProxyRequest } from "#protocol/host/http.ts";
import type { DocumentSession } from "#src/docs/session/session.ts";
import { PATIENCE_MS, TEST_TIMEOUT_MS } from "../../tests/patience.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";

/** Ann's window with its editor, and Bob's, who types without one. */

const patience = vi.hoisted(() => ({ untilSavedRoad: 60_000 }));

// what people wait for between two tries needn't be waited for here
vi.mock("#src/realtime/collab/constants.ts", async (original) => ({
  ...(await original<object>()),
  RECONNECTION: { delay: 20, minDelay: 20, factor: 1.5, maxDelay: 200, jitter: true },
  CONFIRMATION_MS: 100,
  CONFIRMED_NOTE_DELAY_MS: 20,
  get DISCONNECT_LIMIT_MS() {
    return patience.untilSavedRoad;
  },
  RELEASE_DELAY_MS: 0,
  TYPING_PAUSE_MS: 20,
}));
vi.mock("../collab/limits.ts", async (original) => ({
  ...(await original<object>()),
  PAUSE_AFTER: { lastEdit: 50, firstEdit: 500 },
}));

/** Ann's way to the shared documents can be cut, while everything else goes on. */
const wire = { isCut: false, isDead: false, sockets: new Set<WebSocket>() };
const FOR_BOB = "?bob";

class CuttableSocket extends WebSocket {
  constructor(url: string | URL, protocols?: string | string[]) {
    const isHers = String(url).includes(COLLAB_PATH.docs) && !String(url).includes(FOR_BOB);
    super(isHers && wire.isCut ? "ws://127.0.0.1:9" : url, protocols);
    if (isHers) wire.sockets.add(this);
  }
}
function cut() {
  wire.isCut = true;
  for (const socket of wire.sockets) socket.close();
  wire.sockets.clear();
}
const mend = () => void (wire.isCut = wire.isDead = false);
/** Cut off, she doesn't wait for a minute until the text travels by requests. */
const hurry = () => void (patience.untilSavedRoad = 100);

const DOM = [
  ["document", "localStorage", "sessionStorage", "matchMedia", "getComputedStyle", "getSelection"],
  ["Node", "Element", "HTMLElement", "MutationObserver", "DOMParser", "innerHeight", "innerWidth"],
  ["addEventListener", "removeEventListener", "requestAnimationFrame", "cancelAnimationFrame"],
].flat();

let backend: TestBackend;
let ann: TestPerson;
let bob: TestPerson;
let organizationId: string;
let endings: (() => unknown)[];

const pages = async () => ({
  ...(await import("#src/docs/session/session.ts")),
  ...(await import("#src/docs/session/offlineDrafts.ts")),
  ...(await import("#src/docs/session/unsentWords.ts")),
  ...(await import("#src/services/accountsPort.ts")),
  ...(await import("#src/services/api.ts")),
  ...(await import("#src/services/resets.ts")),
  ...(await import("#src/realtime/gateway.ts")),
  ...(await import("#src/realtime/collabProvider.ts")),
  ...(await import("#src/accounts/authStore.ts")),
});
let window: Awaited<ReturnType<typeof pages>>;

beforeAll(async () => {
  backend = await startTestBackend();
  const dom = new Window();
  const socketBase = backend.url.replace("http", "ws");
  Object.assign(dom, {
    __norvaneEnvironment: {
      BUILD_API_BASE_URL: `${backend.url}/api`,
      BUILD_WS_BASE_URL: socketBase,
      BUILD_COLLAB_WS_BASE: socketBase,
    },
    Norvane: {
      apiRequest: carry,
      auth: { getAccessToken: async () => ({ success: true, token: ann.token }) },
    },
  });
  for (const name of DOM) vi.stubGlobal(name, dom[name as keyof Window]);
  vi.stubGlobal("window", dom);
  vi.stubGlobal("WebSocket", CuttableSocket);
  window = await pages();
  // most of the pages' modules are made for it
}, 4 * TEST_TIMEOUT_MS);

beforeEach(async () => {
  for (const level of ["info", "debug", "warn"] as const) vi.spyOn(console, level).mockReturnValue();
  endings = [];
  const team = await backend.createTeam();
  [ann, organizationId] = [team.owner, team.id];
  bob = await team.add("editor");
  signIn();
});
afterEach(async () => {
  mend();
  patience.untilSavedRoad = 60_000;
  for (const end of endings.toReversed()) await end();
  await window.runAllResetActions("logout");
});
afterAll(() => backend.close());

function signIn() {
  window.fillAccountsPort({ organizationId: () => organizationId });
  window.useAuthStore.setState({ user: ann.user });
  window.apiService.setAuthToken(ann.token);
  window.reconnectGateway();
}

async function carry({ method, url, headers, body }: ApiProxyRequest) {
  if (wire.isDead) throw new Error("no way to the server");
  const path = url.slice(`${backend.url}/api`.length);
  const { status, ...data } = await backend.request(method, path, {
    headers,
    body: body && JSON.parse(body),
  });
  return { status, headers: {}, data };
}

const line = (blockId: string, text: string): DocumentNode => ({
  type: "paragraph",
  attrs: { blockId },
  content: [{ type: "text", text }],
});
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
const stored = async (id: string) =>
  (await backend.request<DocumentDetail>("GET", DOCUMENT.DETAIL(id), { token: bob.token })).data!.content!
    .description_plaintext;

async function openHere(id: string): Promise<DocumentSession> {
  const { session } = window.openDocument(id, { organizationId });
  await eventually(() => expect(session.store.getState()).toMatchObject({ status: "ready", canEdit: true }));
  return session;
}
/** Where the words of a block begin. */
function textStart({ editor }: DocumentSession, blockId: string): number {
  let start = -1;
  editor.state.doc.forEach((block, offset) => {
    if (block.attrs["blockId"] === blockId) start = offset + 1;
  });
  return start;
}
const textOf = ({ editor }: DocumentSession) => editor.getText({ blockSeparator: "|" });
const eventually = (check: () => unknown) => vi.waitFor(check, { timeout: PATIENCE_MS, interval: 10 });

function openForBob(id: string) {
  const provider = new window.CollabProvider({
    serverUrl: backend.url.replace("http", "ws") + COLLAB_PATH.docs + FOR_BOB,
    documentName: sharedName(organizationId, "doc", id),
    token: bob.token,
    user: { id: bob.id, name: "Bob", color: "#888888" },
    enableIndexedDB: false,
  });
  provider.connect();
  endings.push(() => provider.disconnect());
  const body = () => (provider.getYDoc() as Doc).getXmlFragment(SHARED_BODY);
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
  session.editor.commands.insertContentAt(1, "Ann's ");
  other.type("b", "Bob's ");
  await eventually(() => expect(textOf(session)).toBe("Ann's Aims|Bob's Budget|Costs"));
  await session.settled(PATIENCE_MS);
  expect(await stored(id)).toContain("Ann's Aims");
  session.editor.commands.undo();
  expect(textOf(session)).toBe("Aims|Bob's Budget|Costs");
});

const closeHere = () => window.runAllResetActions("logout");

/** What Ann finds in the document's history because it could not be merged. */
async function draftsOf(id: string): Promise<string[]> {
  const query = `?resource_type=kivdoc&resource_id=${id}`;
  const ask = <Data>(path: string) => backend.request<Data>("GET", path, { token: ann.token });
  const { data } = await ask<VersionPage>(VERSION.LIST + query);
  const drafts = data!.versions.filter(({ is_draft }) => is_draft);
  const previews = await Promise.all(
    drafts.map((draft) => ask<VersionPreviewData>(VERSION.PREVIEW(draft.id))),
  );
  return previews.map((preview) => JSON.stringify(preview.data));
}

test("what was written offline comes along later; words in a block that was deleted meanwhile go to the history", async () => {
  const id = await create();
  const other = openForBob(id);
  const session = await openHere(id);
  await other.isThere();
  await session.settled(PATIENCE_MS);
  cut();
  session.editor.commands.insertContentAt(1, "Ann's ");
  session.editor.commands.insertContentAt(textStart(session, "b"), "secret ");
  await eventually(() => expect(session.store.getState().saveState).toBe("dirty"));
  await closeHere();
  other.remove("b");
  other.type("c", "Bob's ");

  mend();
  signIn();
  const back = await openHere(id);
  await eventually(() => expect(textOf(back)).toBe("Ann's Aims|Bob's Costs"));
  await eventually(async () =>
    expect(await draftsOf(id)).toEqual([expect.stringContaining("secret Budget")]),
  );
});

test("words that came too late for lowered rights go to the history, and the server's text shows", async () => {
  const id = await create();
  const session = await openHere(id);
  await session.settled(PATIENCE_MS);
  cut();
  session.editor.commands.insertContentAt(1, "Ann's ");
  await backend.request("PATCH", RESOURCE_SHARING.UPDATE_COLLABORATOR("doc", id, ann.id), {
    token: bob.token,
    body: { permission: "viewer" },
  });
  mend();
  await eventually(async () => expect(await draftsOf(id)).toEqual([expect.stringContaining("Ann's Aims")]));
  await eventually(() => expect(textOf(session)).toBe("Aims|Budget|Costs"));
  expect(session.store.getState()).toMatchObject({ canEdit: false, status: "ready" });
});

test("without a live connection it is saved by requests, and a live one takes over again", async () => {
  const id = await create();
  const other = openForBob(id);
  const session = await openHere(id);
  await other.isThere();
  await session.settled(PATIENCE_MS);
  hurry();
  cut();
  session.editor.commands.insertContentAt(1, "Ann's ");
  await eventually(() => expect(session.store.getState()).toMatchObject({ link: "saved" }));
  await eventually(async () => expect(await stored(id)).toContain("Ann's Aims"));
  session.editor.commands.insertContentAt(1, "And ");
  await session.settled(PATIENCE_MS);
  other.type("b", "Bob's ");
  await eventually(() => expect(textOf(session)).toBe("And Ann's Aims|Bob's Budget|Costs"));

  mend();
  await eventually(() => expect(session.store.getState()).toMatchObject({ link: "live", status: "ready" }));
  expect(textOf(session)).toBe("And Ann's Aims|Bob's Budget|Costs");
  session.editor.commands.insertContentAt(1, "Live ");
  await eventually(async () => expect(await stored(id)).toContain("Live And Ann's Aims"));
  expect(await draftsOf(id)).toEqual([]);
});

test("two who save by requests at once lose nothing: one text stays, the other goes to the history", async () => {
  const id = await create();
  const other = openForBob(id);
  hurry();
  cut();
  const { session } = window.openDocument(id, { organizationId });
  await eventually(() => expect(session.store.getState()).toMatchObject({ link: "saved", status: "ready" }));
  await other.isThere();
  session.editor.commands.insertContentAt(1, "Ann's ");
  other.type("a", "Bob's ");
  await eventually(async () => expect(await draftsOf(id)).toEqual([expect.stringContaining("Ann's Aims")]));
  await eventually(() => expect(textOf(session)).toBe("Bob's Aims|Budget|Costs"));
  expect(session.store.getState()).toMatchObject({ recoveryState: "synced" });
});

test("a window that ends while nothing can be saved leaves its words for the next one", async () => {
  const id = await create();
  hurry();
  cut();
  const { session } = window.openDocument(id, { organizationId });
  await eventually(() => expect(session.store.getState()).toMatchObject({ link: "saved", status: "ready" }));
  wire.isDead = true;
  session.editor.commands.insertContentAt(1, "Ann's ");
  // before the window hears that it ends: a crash says nothing
  await eventually(async () => expect(await window.listOfflineDrafts()).toHaveLength(1));
  await closeHere();

  mend();
  signIn();
  const back = await openHere(id);
  await eventually(() => expect(textOf(back)).toBe("Ann's Aims|Budget|Costs"));
  await eventually(async () => expect(await window.listOfflineDrafts()).toEqual([]));
  expect(await draftsOf(id)).toEqual([]);
});

test("a document that somebody deletes says so, and its unsent words can still be taken out", async () => {
  const id = await create();
  const session = await openHere(id);
  await session.settled(PATIENCE_MS);
  cut();
  session.editor.commands.insertContentAt(1, "Ann's ");
  await backend.request("POST", RESOURCE_TRASH.kivdoc.TRASH(id), { token: bob.token });
  mend();
  await eventually(() => expect(session.store.getState()).toMatchObject({ status: "gone", canEdit: false }));
  expect((await window.exportUnsentWords()).data).toContain("Ann's Aims");
});
