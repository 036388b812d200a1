import { join } from "node:path";
import { afterEach, expect, it } from "vitest";
import type { ApprovalAction } from "#protocol/agent/interactions.ts";
import type { McpConnection } from "#protocol/connectors/records.ts";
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

async function begin(script: Script, { attachedAgentIds = [AGENT] }: Partial<McpConnection> = {}) {
  service = await startService();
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
  const { id } = await connectors.create(work.test.person.id, {
    name: "My shop",
    enabled: true,
    attachedAgentIds,
    source: { kind: "manual", label: "JSON" },
    transport: { kind: "http", url: service.url },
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
