import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { json } from "node:stream/consumers";
import { afterEach, expect, it } from "vitest";
import { type CreatedProvider, LLM_ORGANIZATION } from "#protocol/api/llm.ts";
import { noTools } from "../../tests/models/noTools.ts";
import { startTestEngine, type TestEngine } from "../../tests/startEngine.ts";
import type { WebFindings } from "./contracts.ts";

let test: TestEngine;
let service: Server;
afterEach(async () => {
  service.close();
  await test.close();
});

const PAGE = { url: "https://a.example/", title: "Harbours", encrypted_content: "", page_age: null };

/** A service with a search of its own, which says "Hello." to everything else. */
function startService(refusesSearch: boolean): Promise<string> {
  const answer = (content: object[]) => ({
    id: "m",
    type: "message",
    role: "assistant",
    model: "claude-sonnet-4-5",
    content,
    stop_reason: "end_turn",
    stop_sequence: null,
    usage: { input_tokens: 9, output_tokens: 9 },
  });
  service = createServer(async (request, response) => {
    const send = (body: object, status = 200) =>
      response.writeHead(status, { "content-type": "application/json" }).end(JSON.stringify(body));
    if (request.method === "GET") return send({ data: [{ id: "claude-sonnet-4-5", type: "model" }] });
    const { stream, tools } = (await json(request)) as { stream?: boolean; tools?: { type?: string }[] };
    if (tools?.some(({ type }) => type?.startsWith("web_search")))
      return refusesSearch
        ? send({ type: "error", error: { type: "invalid_request_error", message: "Not enabled." } }, 400)
        : send(
            answer([
              {
                type: "web_search_tool_result",
                tool_use_id: "s",
                content: [{ type: "web_search_result", ...PAGE }],
              },
              { type: "text", text: "12 m deep." },
            ]),
          );
    if (!stream) return send(answer([{ type: "text", text: "Hello." }]));
    const events = [
      { type: "message_start", message: { ...answer([]), stop_reason: null } },
      { type: "content_block_start", index: 0, content_block: { type: "text", text: "" } },
      { type: "content_block_delta", index: 0, delta: { type: "text_delta", text: "Hello." } },
      { type: "content_block_stop", index: 0 },
      { type: "message_delta", delta: { stop_reason: "end_turn" }, usage: { output_tokens: 1 } },
      { type: "message_stop" },
    ];
    response.writeHead(200, { "content-type": "text/event-stream" });
    for (const event of events) response.write(`event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`);
    response.end();
  });
  return new Promise((resolve) =>
    service.listen(0, "127.0.0.1", () =>
      resolve(`http://127.0.0.1:${(service.address() as AddressInfo).port}/v1`),
    ),
  );
}

it.each<[string, boolean, unknown[]]>([
  ["searches the web", false, ["12 m deep.", true]],
  ["isn't offered a search that its service has refused once", true, ["Not enabled.", false]],
])("an agent whose model's service has a search %s", async (_what, refusesSearch, expected) => {
  const seen: unknown[] = [];
  test = await startTestEngine(undefined, ({ searchOf }) => ({
    ...noTools,
    async describe(run) {
      const search = searchOf?.(run);
      const found = await search?.("How deep is it?", run.signal).catch((error: Error) => error.message);
      seen.push(typeof found === "string" ? found : (found as WebFindings).summary);
      seen.push(searchOf?.(run) !== undefined);
      return [];
    },
  }));
  const { data } = await test.backend.request<CreatedProvider>(
    "POST",
    LLM_ORGANIZATION.CREATE_PROVIDER(test.organizationId),
    {
      token: test.person.token,
      body: {
        provider_name: "anthropic",
        provider_key: "harbour",
        display_name: "Harbour",
        api_key: "key",
        base_url: await startService(refusesSearch),
        discover_models: true,
      },
    },
  );
  const window = await test.openConversation();
  await window.ask.startRun(test.request("How deep is the harbour?", { modelId: data!.models[0]!.id }));
  await window.ended();
  expect([window.text(), ...seen]).toEqual(["Hello.", ...expected]);
});
