import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, it } from "vitest";
import type { ApprovalAction } from "#protocol/agent/interactions.ts";
import { huntBug, SHOP } from "../../tests/models/bugHunt.ts";
import type { Script } from "../../tests/models/scriptedServer.ts";
import { startTestEngine, type TestEngine } from "../../tests/startEngine.ts";
import { createCheckpoints } from "../checkpoints/checkpoints.ts";
import { createGrants, type Grants } from "../files/grants.ts";
import { createAllowances } from "./permissions/allowances.ts";
import { createTools } from "./tools/tools.ts";

let test: TestEngine;
afterEach(() => test.close());

/** A conversation in a folder of its own, with all tools. */
async function open(script: Script, files: Record<string, string>) {
  let grants: Grants | undefined;
  test = await startTestEngine(script, (surroundings, dataDir) => {
    const ownData = join(dataDir, "data");
    const accounts = join(dataDir, "accounts");
    mkdirSync(ownData, { recursive: true });
    grants = createGrants({
      file: join(ownData, "folders.json"),
      agentFolders: join(dataDir, "own"),
      ownData,
    });
    const allowances = createAllowances(accounts);
    const checkpoints = createCheckpoints(join(ownData, "checkpoints"), ownData);
    return createTools({ accounts, ownData, grants, allowances, checkpoints })(surroundings);
  });
  const workingDir = join(test.dataDir, "work");
  mkdirSync(workingDir);
  for (const [name, content] of Object.entries(files)) writeFileSync(join(workingDir, name), content);
  await grants!.allowFolder({ accountId: test.person.id, organizationId: test.organizationId }, workingDir);
  const page = test.openPage();
  await page.ask.watchSession(test.sessionId);

  /** Says yes to what is asked next; answers what that was. */
  const approve = async (asked: number) => {
    await expect.poll(() => page.payloadsOf("approval_requested")).toHaveLength(asked);
    const { batch_id, action_requests } = page.payloadsOf("approval_requested").at(-1)!;
    const actions = action_requests as ApprovalAction[];
    await page.ask.resolveApproval({
      sessionId: test.sessionId,
      batchId: String(batch_id),
      decisions: actions.map(({ request_id }) => ({ requestId: request_id, outcome: "approve" })),
    });
    return actions.map(({ tool_name }) => tool_name);
  };
  return { page, workingDir, approve };
}

it("an agent deletes a file with the person's word, and all of it is told in order", async () => {
  const script: Script = [
    [
      { reasoning: "One file." },
      { call: "delete_file", input: { path: "old.txt" }, id: "c1" },
      { usage: { prompt_tokens: 900, completion_tokens: 30 } },
    ],
    [{ text: "Done." }, { usage: { prompt_tokens: 1000, completion_tokens: 8 } }],
  ];
  const { page, workingDir, approve } = await open(script, { "old.txt": "Old" });
  const file = join(workingDir, "old.txt");
  await page.ask.startRun(test.request("Delete old.txt", { workingDir }));
  await expect.poll(() => page.payloadsOf("approval_requested")).toHaveLength(1);
  expect(existsSync(file)).toBe(true);
  await approve(1);
  await page.ended();
  expect(existsSync(file)).toBe(false);

  const told = page.events().flatMap(({ type, payload }) => {
    const { status, phase, notice_type, index, block, delta } = payload as Record<string, never>;
    const part = (block ?? delta) as { type?: string } | undefined;
    const words = [type.replace("agent.stream.", ""), status, phase, notice_type, index, part?.type];
    return type.endsWith("message_committed") ? [] : [words.filter((word) => word !== undefined).join(" ")];
  });
  expect(told).toEqual([
    "run_sync running",
    "user",
    "lifecycle start",
    "message_start",
    "content_block_start 0 thinking",
    "content_block_delta 0 thinking_delta",
    "content_block_stop 0",
    "content_block_start 1 tool_use",
    "content_block_delta 1 input_json_delta",
    "content_block_stop 1",
    "message_delta",
    "approval_requested",
    "approval_resolved",
    "system_notice tool_started",
    "system_notice tool_completed",
    "content_block_start 2 tool_result",
    "content_block_stop 2",
    "message_stop",
    "message_start",
    "content_block_start 0 text",
    "content_block_delta 0 text_delta",
    "content_block_stop 0",
    "message_delta",
    "message_stop",
    "done",
    "lifecycle end",
    "run_sync completed",
  ]);
});

it("an agent finds a fault, mends it and runs the tests", async () => {
  const { page, workingDir, approve } = await open(huntBug, SHOP);
  await page.ask.startRun(test.request("Make the failing test pass.", { workingDir }));
  const asked = [await approve(1), await approve(2), await approve(3)].flat();
  await page.ended();
  expect(asked).toEqual(["run_terminal_command", "edit_file", "run_terminal_command"]);
  expect(readFileSync(join(workingDir, "price.js"), "utf8")).toContain("total >= 100");
  const results = page
    .payloadsOf("system_notice")
    .filter(({ notice_type: type }) => type === "tool_completed");
  const codes = results.map(({ output }) => (output as { data: { exit_code?: number } }).data.exit_code);
  expect(codes).toEqual([1, undefined, undefined, undefined, 0]);
  expect(page.text()).toContain("Both tests pass now.");
});

it("a stopped run takes its command along, with all that it has started", async () => {
  const command = "(sleep 2; touch late.txt) & sleep 30";
  const script: Script = [[{ call: "run_terminal_command", input: { command } }]];
  const { page, workingDir, approve } = await open(script, {});
  await page.ask.startRun(test.request("Wait", { workingDir }));
  await approve(1);
  await expect.poll(page.typesOf).toContain("system_notice");
  await page.ask.abortRun(test.sessionId);
  expect(page.terminals()).toEqual(["aborted"]);
  await new Promise((resolve) => setTimeout(resolve, 2_500));
  expect(existsSync(join(workingDir, "late.txt"))).toBe(false);
});
