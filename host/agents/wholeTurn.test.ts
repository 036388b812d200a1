import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, it } from "vitest";
import { startTestEngine, type TestEngine } from "../../tests/startEngine.ts";
import { createCheckpoints } from "../checkpoints/checkpoints.ts";
import { createGrants, type Grants } from "../files/grants.ts";
import { createAllowances } from "./permissions/allowances.ts";
import { createTools } from "./tools/tools.ts";

let test: TestEngine;
afterEach(() => test.close());

it("an agent deletes a file with the person's word, and all of it is told in order", async () => {
  let grants: Grants | undefined;
  test = await startTestEngine(
    [
      [
        { reasoning: "One file." },
        { call: "delete_file", input: { path: "old.txt" }, id: "c1" },
        { usage: { prompt_tokens: 900, completion_tokens: 30 } },
      ],
      [{ text: "Done." }, { usage: { prompt_tokens: 1000, completion_tokens: 8 } }],
    ],
    (surroundings, dataDir) => {
      const ownData = join(dataDir, "data");
      mkdirSync(ownData);
      grants = createGrants({
        file: join(ownData, "folders.json"),
        agentFolders: join(dataDir, "own"),
        ownData,
      });
      const checkpoints = createCheckpoints(join(ownData, "checkpoints"), ownData);
      const accounts = join(dataDir, "accounts");
      const allowances = createAllowances(accounts);
      return createTools({ accounts, ownData, grants, allowances, checkpoints })(surroundings);
    },
  );
  const workingDir = join(test.dataDir, "work");
  const file = join(workingDir, "old.txt");
  mkdirSync(workingDir);
  writeFileSync(file, "Old");
  await grants!.allowFolder({ accountId: test.person.id, organizationId: test.organizationId }, workingDir);

  const page = test.openPage();
  await page.ask.watchSession(test.sessionId);
  await page.ask.startRun(test.request("Delete old.txt", { workingDir }));
  await expect.poll(() => page.payloadsOf("approval_requested")).toHaveLength(1);
  expect(existsSync(file)).toBe(true);
  const [{ batch_id, action_requests } = {}] = page.payloadsOf("approval_requested");
  const [{ request_id: requestId }] = action_requests as [{ request_id: string }];
  await page.ask.resolveApproval({
    sessionId: test.sessionId,
    batchId: String(batch_id),
    decisions: [{ requestId, outcome: "approve" }],
  });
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
