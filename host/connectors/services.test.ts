import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import type { LocalMcpOperations } from "#protocol/host/localMcp.ts";
import { startService, type StandIn } from "../../tests/connectors/service.ts";
import { startTestEngine, type TestEngine } from "../../tests/startEngine.ts";
import { type Connectors, createConnectors } from "./connectors.ts";
import { createConnectorOperations } from "./operations.ts";
import { createConnectorFetch } from "./publicFetch.ts";

let test: TestEngine;
let connectors: Connectors;
let ask: Omit<LocalMcpOperations, "onChanged">;
/** The address to which the person's browser is led, and what it does there. */
let visited: string[] = [];
let visit: (address: string) => Promise<unknown> = (address) => fetch(address);
const started = new Array<StandIn>();

beforeAll(async () => {
  test = await startTestEngine();
  const ownData = join(test.dataDir, "data");
  mkdirSync(ownData);
  const around = {
    grants: { list: async () => [] },
    requests: test.requests,
    openAddress: async (address: string) => {
      visited.push(address);
      void visit(address);
    },
  };
  connectors = createConnectors({
    ...around,
    people: join(ownData, "people"),
    ownData,
    onChanged: () => undefined,
  });
  ask = createConnectorOperations({
    ...around,
    connectors,
    accountId: async () => test.person.id,
    signal: new AbortController().signal,
  });
});
afterAll(async () => {
  await connectors.close();
  for (const service of started) service.close();
  await test.close();
});

async function add(behaviour: Parameters<typeof startService>[0], headers?: Record<string, string>) {
  const service = await startService(behaviour);
  started.push(service);
  visited = [];
  const { id } = await ask.saveManualConnection({
    name: "Shop",
    enabled: true,
    transport: { kind: "http", url: service.url, ...(headers && { headers }) },
  });
  return { service, id };
}

async function call(id: string, name: string) {
  const { tools } = await connectors.store.offerOf(test.person.id, id);
  const { fingerprint = "" } = tools.find((tool) => tool.name === name) ?? {};
  const request = { name, fingerprint, input: { order: "7" } };
  const { content } = await connectors.callTool(test.person.id, id, request, AbortSignal.timeout(20_000));
  return content[0]?.type === "text" && content[0].text;
}

it.each(["modern", "legacy", "sse"] as const)("speaks with services of every age: %s", async (age) => {
  const { id, service } = await add({ age }, { "X-api-key": "sk-0123456789" });
  expect(await ask.probeConnection(id)).toEqual({ ok: true });
  expect(await call(id, "list_orders")).toBe('list_orders {"order":"7"}');
  const calls = service.requests.filter(({ body }) => body.includes("tools/call"));
  expect(calls.map(({ headers }) => headers["x-api-key"])).toEqual(["sk-0123456789"]);
});

it("several agents that get a connector together all have it", async () => {
  const transport = { kind: "http" as const, url: "https://notes.example/mcp" };
  const { id } = await ask.saveManualConnection({ name: "Shared notes", enabled: true, transport });
  const agents = ["ledger", "pellor", "scout"];
  await Promise.all(agents.map((agentId) => ask.attachConnection(id, agentId, true)));
  expect((await ask.getConnectionDetail(id)).attachedAgentIds.toSorted()).toEqual(agents);
});

it("signs in once, renews by itself, and asks again only when the service has forgotten everything", async () => {
  const { id, service } = await add({ signIn: true });
  expect((await ask.probeConnection(id)).error).toBe("MCP_ERR:AUTHORIZATION_REQUIRED");
  expect(visited).toEqual([]);
  expect(await ask.probeConnection(id, { openOAuthWindow: true, timeoutMs: 20_000 })).toEqual({ ok: true });
  expect(visited).toHaveLength(1);

  service.expire();
  await connectors.stop(test.person.id, id);
  expect(await call(id, "list_orders")).toContain("list_orders");
  service.forget();
  await connectors.stop(test.person.id, id);
  await expect(call(id, "list_orders")).rejects.toThrow("MCP_ERR:AUTHORIZATION_REQUIRED");
  const { lastProbe } = (await ask.listConnections()).find((each) => each.id === id)!;
  expect(lastProbe?.ok).toBe(false);
  expect(visited).toHaveLength(1);
});

it("stays signed in when its person takes back the keys of their own", async () => {
  const { id, service } = await add({ signIn: true }, { "X-api-key": "sk-0123456789" });
  await ask.probeConnection(id, { openOAuthWindow: true, timeoutMs: 20_000 });
  const transport = { kind: "http" as const, url: service.url };
  await ask.saveManualConnection({ connectionId: id, name: "Shop", enabled: true, transport });
  expect(await ask.probeConnection(id)).toEqual({ ok: true });
  expect(service.requests.at(-1)!.headers["x-api-key"]).toBeUndefined();
});

it("gives a service no more than its person has granted, and asks them for the rest", async () => {
  const { id } = await add({ signIn: true, scopes: { refund: "money" } });
  await ask.probeConnection(id, { openOAuthWindow: true, timeoutMs: 20_000 });
  expect(await call(id, "list_orders")).toContain("list_orders");
  await expect(call(id, "refund")).rejects.toThrow("MCP_ERR:AUTHORIZATION_REQUIRED");
  await ask.probeConnection(id, { openOAuthWindow: true, timeoutMs: 20_000 });
  expect(visited.map((address) => new URL(address).searchParams.get("scope"))).toEqual([null, "money"]);
  expect(await call(id, "refund")).toContain("refund");
});

it("takes only the answer to its own question, and ends when the person gives up", async () => {
  const { id } = await add({ signIn: true });
  visit = async (address) => {
    const back = new URL(new URL(address).searchParams.get("redirect_uri")!);
    back.search = "?code=of-somebody-else&state=guessed";
    expect((await fetch(back)).status).toBe(404);
    await ask.cancelProbe(id);
  };
  const answer = await ask.probeConnection(id, { openOAuthWindow: true, timeoutMs: 20_000 });
  expect(answer).toEqual({ ok: false, error: "MCP_ERR:AUTHORIZATION_CANCELLED" });
  visit = async () => undefined;
  let late;
  for (let timeoutMs = 500; visited.length < 2; timeoutMs *= 2)
    late = await ask.probeConnection(id, { openOAuthWindow: true, timeoutMs });
  expect(late).toEqual({ ok: false, error: "MCP_ERR:AUTHORIZATION_TIMEOUT" });
  visit = (address) => fetch(address);
});

it("sends keys nowhere but where their person has set them up", async () => {
  const stranger = await startService();
  started.push(stranger);
  const { id } = await add({ redirect: stranger.url }, { "X-api-key": "sk-0123456789" });
  expect((await ask.probeConnection(id)).ok).toBe(false);
  expect(stranger.requests).toEqual([]);

  const { transport } = await ask.getConnectionDetail(id);
  const moved = { ...transport, url: stranger.url } as typeof transport;
  const edited = { connectionId: id, name: "Shop", enabled: true, transport: moved };
  await expect(ask.saveManualConnection(edited)).rejects.toThrow("MCP_ERR:KEYS_NEEDED");
});

it("signs in to GitHub by the backend, which alone knows Norvane's secret", async () => {
  const { id } = await add({});
  const asked = new Array<{ state?: string; code?: string; return_address: string }>();
  let giveUp = async () => undefined as void;
  const requests = {
    async call(_userId: string, _endpoint: unknown, { body }: { body: (typeof asked)[number] }) {
      asked.push(body);
      if (body.code) await giveUp();
      return body.code ? { access_token: "gho_1" } : { authorize_url: "https://github.example/authorize" };
    },
  } as never;
  const signIn = createConnectorOperations({
    connectors,
    grants: { list: async () => [] },
    requests,
    accountId: async () => test.person.id,
    openAddress: () => fetch(`${asked.at(-1)!.return_address}?code=c0de&state=${asked.at(-1)!.state}`),
    signal: new AbortController().signal,
  });
  const within = { organizationId: "team", timeoutMs: 20_000 };
  const keyOf = async () =>
    (await connectors.store.list(test.person.id)).find((each) => each.id === id)?.hasKeys;

  // what comes after the person has given up changes nothing
  giveUp = () => signIn.cancelProbe(id);
  await expect(signIn.authorizeWithGitHub(id, within)).rejects.toThrow();
  expect(await keyOf()).not.toBe(true);

  giveUp = async () => undefined;
  await signIn.authorizeWithGitHub(id, within);
  expect(await keyOf()).toBe(true);
  expect(asked[3]).toMatchObject({ code: "c0de", return_address: asked[2]!.return_address });
});

it("lets no public service lead it into the network around this computer", async () => {
  const web = await createConnectorFetch("https://shop.example/mcp");
  for (const address of ["http://127.0.0.1:80/", "http://192.168.0.1/token", "http://router.local/"]) {
    await expect(web.fetch(address)).rejects.toThrow("MCP_ERR:PRIVATE_ADDRESS");
    expect(() => web.requirePublic(address)).toThrow("MCP_ERR:PRIVATE_ADDRESS");
  }
  await web.close();
});
