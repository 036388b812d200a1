import { afterEach, expect, it } from "vitest";
import { isBlock } from "#protocol/agent/messages.ts";
import { CHAT } from "#protocol/api/chat.ts";
import { type SubagentRoleTemplate, WORKSPACE } from "#protocol/api/workspace.ts";
import type { ModelRequest } from "../../tests/models/scriptedServer.ts";
import { startWork } from "../../tests/startWork.ts";

let work: Awaited<ReturnType<typeof startWork>>;
afterEach(() => work.test.close());

const wordsOf = (request: ModelRequest | undefined) => JSON.stringify(request?.messages[0]?.content);
const ask = <Answer>(method: string, path: string, body: object) =>
  work.test.backend.request<Answer>(method, path, { token: work.test.person.token, body });
const run = async () => {
  const { test, page, workingDir } = work;
  await page.ask.startRun(test.request("Go", { workingDir }));
  await page.ended();
  return test.models.requests.map(({ body }) => body);
};

it("agents follow the rules of the workspace, and hand work to those whom its owner has described", async () => {
  work = await startWork((request) => {
    const isChild = wordsOf(request).includes("You are a subagent");
    if (isChild) return [{ text: "All clean." }];
    const isFirst = !request.messages.some(({ role }) => role === "assistant");
    return isFirst ? [{ call: "agent", input: { prompt: "Look", role: "reviewer" } }] : [{ text: "Done." }];
  });
  const { id } = work.test.workspace;
  await ask("PATCH", WORKSPACE.UPDATE(id), { custom_rules: "Write British English." });
  const { data: reviewer } = await ask<SubagentRoleTemplate>("POST", WORKSPACE.ADD_SUBAGENT(id), {
    name: "Reviewer",
    description: "Reads code",
    subagent_type: "explore",
    system_prompt: "Be strict.",
    denied_tools: ["grep_search"],
  });
  await ask("POST", WORKSPACE.ADD_SUBAGENT(id), { name: "Writer", subagent_type: "execute" });
  // the person wants only one of them here
  const roles = [{ template_id: reviewer!.id, enabled: true }];
  await ask("PUT", CHAT.PUT_CONTEXT(work.test.sessionId), { group_runtime: { is_active: true, roles } });
  const [first, child] = await run();
  expect(wordsOf(first)).toContain("Write British English.");
  expect(wordsOf(first)).toContain("- Reviewer: Reads code");
  expect(wordsOf(first)).not.toContain("- Writer");
  expect(wordsOf(child)).toMatch(/You are Reviewer in Norvane.*Be strict\..*Write British English\./);
  const offered = child!.tools!.map((tool) => tool.function.name);
  expect(offered).toContain("read_file");
  expect(offered).not.toContain("write_file");
  expect(offered).not.toContain("grep_search");
});

it("an agent that has worked as long as it may says how far it came", async () => {
  work = await startWork((request) => {
    const isLast = JSON.stringify(request.messages.at(-1)).includes("your next answer is the last one");
    const look = { call: "list_directory", input: { path: "." } };
    return isLast ? [{ text: "I got as far as this." }, look] : [look];
  });
  await ask("PATCH", WORKSPACE.UPDATE(work.test.workspace.id), {
    execution_limits: { enabled: true, max_iterations_per_run: 3 },
  });
  expect(await run()).toHaveLength(3);
  // below it stands why it ended
  const last = async () => (await work.test.storedMessages()).at(-2)?.content_blocks_json;
  await expect.poll(async () => JSON.stringify(await last())).toContain("I got as far as this.");
  const answer = (await last())!.find((block) => isBlock(block, "tool_result"));
  expect(answer).toMatchObject({ is_error: true });
});

it("the organisation's own agent goes on where another one was deleted", async () => {
  work = await startWork([[{ text: "Hello." }]]);
  const { test, page, workingDir } = work;
  await page.ask.startRun(test.request("Go", { workingDir, agentId: "gone" }));
  await page.ended();
  expect(wordsOf(test.models.requests[0]!.body)).toContain("You are Pellor in Norvane");
});
