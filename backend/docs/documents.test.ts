import "fake-indexeddb/auto";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { type Doc, XmlElement, XmlText } from "yjs";
import {
  type CreateDocumentRequest,
  DOCUMENT,
  type DocumentAnswer,
  type DocumentDetail,
  type DocumentRecord,
} from "#protocol/api/document.ts";
import { AGENT_RUN_HEADER } from "#protocol/api/notice.ts";
import { RESOURCE_SHARING, type SharedRole } from "#protocol/api/resource.ts";
import { COLLAB_PATH, sharedName } from "#protocol/collab.ts";
import { type DocumentNode, SHARED_BODY } from "#protocol/docs/nodes.ts";
import { CollabProvider } from "#src/realtime/collabProvider.ts";
import { PATIENCE_MS } from "../../tests/patience.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";

// what people wait for between two tries needn't be waited for here
vi.mock("#src/realtime/collab/constants.ts", async (original) => ({
  ...(await original<object>()),
  RECONNECTION: { delay: 20, minDelay: 20, factor: 1.5, maxDelay: 200, jitter: true },
  CONFIRMATION_MS: 100,
}));
vi.mock("../collab/limits.ts", async (original) => ({
  ...(await original<object>()),
  PAUSE_AFTER: { lastEdit: 50, firstEdit: 500 },
}));

let backend: TestBackend;
let endings: (() => unknown)[];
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

const line = (blockId: string, text: string): DocumentNode => ({
  type: "paragraph",
  attrs: { blockId },
  ...(text && { content: [{ type: "text", text }] }),
});
const doc = (...content: DocumentNode[]): DocumentNode => ({ type: "doc", content });
const PLAN = doc(line("a", "Aims"), line("b", "Budget"), line("c", "Calendar"));

interface Request {
  body?: unknown;
  /** Of the agent that asks in the person's name. */
  run?: string;
}
const send = <Data>(person: TestPerson, method: string, path: string, { body, run }: Request = {}) =>
  backend.request<Data>(method, path, {
    token: person.token,
    body,
    ...(run && { headers: { [AGENT_RUN_HEADER]: `${run} session` } }),
  });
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
const save = (base_version: number | null, content: DocumentNode, run?: string) => ({
  body: { base_version, base_updated_at: null, content_pm_json: content, content_markdown: "" },
  ...(run && { run }),
});
const share = (id: string, person: TestPerson, permission: SharedRole) =>
  ask(ann, "POST", RESOURCE_SHARING.INVITE("doc", id), { body: { user_ids: [person.id], permission } });

const textsOf = ({ content = [] }: DocumentNode) =>
  content.map((block) => (block.content ?? []).map(({ text }) => text).join(""));
const textsIn = async (id: string) => textsOf((await read(id)).content!.description_json);

/** The person's window with the document, in which they type without an editor. */
function open(person: TestPerson, id: string, { hasCopy = false } = {}) {
  const provider = new CollabProvider({
    serverUrl: backend.url.replace("http", "ws") + COLLAB_PATH.docs,
    documentName: sharedName(organizationId, "doc", id),
    token: person.token,
    user: { id: person.id, name: person.phone, color: "#888" },
    enableIndexedDB: hasCopy,
  });
  provider.connect();
  endings.push(() => provider.disconnect());
  const blocks = () => (provider.getYDoc() as Doc).getXmlFragment(SHARED_BODY).toArray() as XmlElement[];
  const textOf = (block: XmlElement) => (block.get(0) as XmlText | undefined)?.toString() ?? "";
  return {
    provider,
    state: () => provider.getState(),
    texts: () => blocks().map(textOf),
    type(blockId: string, text: string) {
      const block = blocks().find((one) => one.getAttribute("blockId") === blockId)!;
      (block.get(0) as XmlText).insert(0, text);
    },
    add(node: XmlElement) {
      provider.getYDoc().getXmlFragment(SHARED_BODY).push([node]);
    },
  };
}
const eventually = (check: () => unknown) => vi.waitFor(check, { timeout: PATIENCE_MS, interval: 10 });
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
    travelling.provider.getProvider()!.disconnect();
    travelling.type("c", "Ann's ");
    await travelling.provider.flushToIndexedDB();
    travelling.provider.disconnect();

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
    next.content![1] = content!.description_json.content![1]!;
    await ask(ann, "POST", DOCUMENT.SAVE_CONTENT(id), save(latest.latest_version, next, "run"));
    await backend.crash();

    const back = open(ann, id, { hasCopy: true });
    await synced(back, staying);
    const merged = ["Aims, tightened", "Bob's Budget", "More", "Ann's Calendar"];
    await eventually(() => expect(back.texts()).toEqual(merged));
    expect(staying.texts()).toEqual(merged);
    expect(await textsIn(id)).toEqual(merged);
  });
});
