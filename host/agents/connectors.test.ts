import { copyFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, it } from "vitest";
import type { ApprovalAction } from "#protocol/agent/interactions.ts";
import type { McpTransport } from "#protocol/connectors/records.ts";
import { startService, type StandIn } from "../../tests/connectors/service.ts";
import type { ModelRequest, Script } from "../../tests/models/scriptedServer.ts";
import { startWork } from "../../tests/startWork.ts";
import { type Connectors, createConnectors } from "../connectors/connectors.ts";
import { createConnectorTools } from "./tools/connectors.ts";

const AGENT = "agent-1";

let work: Awaited<ReturnType<typeof startWork>>;
let connectors: Connectors;
let service: StandIn;
afterEach(async () => {
  await connectors.close();
  service.close();
  await work.test.close();
});

interface Given {
  attachedAgentIds?: string[];
  /** How many tools the service has besides. */
  more?: number;
  /** Whether a program in the working folder stands in the connector's place. */
  isProgram?: boolean;
}

async function begin(script: Script, { attachedAgentIds = [AGENT], more = 0, isProgram }: Given = {}) {
  service = await startService({ more });
  work = await startWork(script, {}, ({ ownData, accounts, grants, requests }) => {
    connectors = createConnectors({
      people: join(ownData, "people"),
      ownData,
      grants,
      requests,
      openAddress: async () => undefined,
      onChanged: () => undefined,
    });
    return { carriedTools: createConnectorTools(connectors, accounts) };
  });
  const { workingDir: cwd } = work;
  copyFileSync(join(import.meta.dirname, "../../tests/connectors/program.mjs"), join(cwd, "program.mjs"));
  const transport: McpTransport = isProgram
    ? { kind: "stdio", command: "/usr/bin/env", args: ["node", "program.mjs"], cwd }
    : { kind: "http", url: service.url };
  const { id } = await connectors.create(work.test.person.id, {
    name: "My shop",
    enabled: true,
    attachedAgentIds,
    source: { kind: "manual", label: "JSON" },
    transport,
  });
  await connectors.probe(work.test.person.id, id);
  return id;
}

const requests = () => work.test.models.requests.map(({ body }) => body);
const toolsOf = ({ tools = [] }: ModelRequest) => tools.map(({ function: { name } }) => name);
const ofShop = (request: ModelRequest | undefined) =>
  toolsOf(request!).filter((name) => name.startsWith("my_shop__"));

it("an agent calls a tool of its connector when the person has allowed this very tool", async () => {
  const refund = { call: "my_shop__refund", input: { order: "7", explanation: "They want it back" } };
  await begin([[refund], [refund], [{ text: "Done." }]]);
  const { test, page } = work;
  await page.ask.startRun(test.request("Refund it", { workingDir: work.workingDir, agentId: AGENT }));
  await expect.poll(() => page.payloadsOf("approval_requested")).toHaveLength(1);
  const { batch_id, action_requests } = page.payloadsOf("approval_requested")[0]!;
  const [asked] = action_requests as ApprovalAction[];
  expect(asked).toMatchObject({
    decision_reason: { type: "mcp_default_ask", server: "My shop" },
    tool_input: { order: "7" },
  });
  const decisions = [{ requestId: asked!.request_id, outcome: "approve" as const, scope: "thread" as const }];
  await page.ask.resolveApproval({ sessionId: test.sessionId, batchId: String(batch_id), decisions });
  await page.ended();
  expect(page.payloadsOf("approval_requested")).toHaveLength(1);
  expect(ofShop(requests()[0])).toEqual(["my_shop__list_orders", "my_shop__refund"]);
  expect(requests()[1]!.messages.at(-1)!.content).toContain('refund {"order":"7"}');
});

it("other agents have none of it, unless the person points them to it", async () => {
  const id = await begin([[{ text: "Hi." }], [{ text: "I see." }]], { attachedAgentIds: [] });
  const { test, page, workingDir } = work;
  await page.ask.startRun(test.request("Hello", { workingDir, agentId: AGENT }));
  await page.ended();
  const contextBlocks = [{ type: "mcp_server", connection_id: id, server_name: "My shop" }];
  await page.ask.startRun(test.request("Look at this", { workingDir, agentId: AGENT, contextBlocks }));
  await page.ended(2);
  expect(requests().map(ofShop)).toEqual([[], ["my_shop__list_orders", "my_shop__refund"]]);
});

it("goes on without connectors when the model's service refuses their tools", async () => {
  await begin((request) =>
    ofShop(request).length > 0 ? { status: 400, error: "Invalid schema for function" } : [{ text: "Done." }],
  );
  const { test, page, workingDir } = work;
  await page.ask.startRun(test.request("Hello", { workingDir, agentId: AGENT }));
  await page.ended();
  expect(requests().map((request) => ofShop(request).length)).toEqual([2, 0]);
  expect(JSON.stringify(requests()[1]!.messages[0])).toContain("has refused the tools of your connectors");
  expect((await test.storedMessages()).at(-1)).toMatchObject({ content: "Done." });
});

it("finds a tool among many, which is asked about like any other", async () => {
  await begin(
    [
      [{ call: "connector_tools", input: { query: "refund" } }],
      [{ call: "use_connector_tool", input: { tool: "my_shop__refund", input: { order: "7" } } }],
      [{ text: "Done." }],
    ],
    { more: 60 },
  );
  const { test, page, workingDir, approve } = work;
  await page.ask.startRun(test.request("Refund it", { workingDir, agentId: AGENT }));
  expect(await approve(1)).toEqual(["use_connector_tool"]);
  await page.ended();
  expect(ofShop(requests()[0])).toEqual([]);
  expect(requests()[1]!.messages.at(-1)!.content).toContain("my_shop__refund");
  expect(requests()[2]!.messages.at(-1)!.content).toContain('refund {"order":"7"}');
});

it("reads what a connector keeps, and its words to a picture that the model can't see", async () => {
  await begin(
    [
      [{ call: "connector_resource", input: { connector: "My shop", uri: "notes://today" } }],
      [{ call: "my_shop__picture", input: {} }],
      [{ text: "Done." }],
    ],
    { isProgram: true },
  );
  const { test, page, workingDir, approve } = work;
  await page.ask.startRun(test.request("Look", { workingDir, agentId: AGENT }));
  await approve(1);
  await approve(2);
  await page.ended();
  expect(JSON.stringify(requests()[1]!.messages.at(-1))).toContain("Buy milk.");
  expect(JSON.stringify(requests()[2]!.messages.slice(-2))).toMatch(/Here it is.*a picture/s);
});
