import "fake-indexeddb/auto";
import { Window } from "happy-dom";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { type Doc, type XmlElement, XmlText } from "yjs";
import { DOCUMENT, type DocumentAnswer, type DocumentDetail } from "#protocol/api/document.ts";
import { RESOURCE_SHARING, type SharedRole } from "#protocol/api/resource.ts";
import { COLLAB_PATH, sharedName } from "#protocol/collab.ts";
import { type DocumentNode, SHARED_BODY } from "#protocol/docs/nodes.ts";
import type { ApiProxyRequest } from "#protocol/host/http.ts";
import type { DocumentSession } from "#src/docs/session/session.ts";
import { PATIENCE_MS, TEST_TIMEOUT_MS } from "../../tests/patience.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";

/** Ann's window with its editor, and Bob's, who types without one. */

// what people wait for between two tries needn't be waited for here
vi.mock("#src/realtime/collab/constants.ts", async (original) => ({
  ...(await original<object>()),
  RECONNECTION: { delay: 20, minDelay: 20, factor: 1.5, maxDelay: 200, jitter: true },
  CONFIRMATION_MS: 100,
  TYPING_PAUSE_MS: 20,
}));
vi.mock("../collab/limits.ts", async (original) => ({
  ...(await original<object>()),
  PAUSE_AFTER: { lastEdit: 50, firstEdit: 500 },
}));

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
  window = await pages();
  // most of the pages' modules are made for it
}, 4 * TEST_TIMEOUT_MS);

beforeEach(async () => {
  for (const level of ["info", "debug", "warn"] as const) vi.spyOn(console, level).mockReturnValue();
  endings = [];
  const team = await backend.createTeam();
  [ann, organizationId] = [team.owner, team.id];
  bob = await team.add("editor");
  window.fillAccountsPort({ organizationId: () => organizationId });
  window.useAuthStore.setState({ user: ann.user });
  window.apiService.setAuthToken(ann.token);
  window.reconnectGateway();
});
afterEach(async () => {
  for (const end of endings.toReversed()) await end();
  await window.runAllResetActions("logout");
});
afterAll(() => backend.close());

async function carry({ method, url, headers, body }: ApiProxyRequest) {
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
const textOf = ({ editor }: DocumentSession) => editor.getText({ blockSeparator: "|" });
const eventually = (check: () => unknown) => vi.waitFor(check, { timeout: PATIENCE_MS, interval: 10 });

function openForBob(id: string) {
  const provider = new window.CollabProvider({
    serverUrl: backend.url.replace("http", "ws") + COLLAB_PATH.docs,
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
