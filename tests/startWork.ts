import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { ApprovalAction } from "#protocol/agent/interactions.ts";
import { expect } from "vitest";
import { createCheckpoints } from "../host/checkpoints/checkpoints.ts";
import { createGrants, type Grants } from "../host/files/grants.ts";
import { createAllowances } from "../host/agents/permissions/allowances.ts";
import { createTools } from "../host/agents/tools/tools.ts";
import type { Script } from "./models/scriptedServer.ts";
import { startTestEngine } from "./startEngine.ts";

/** A conversation in a folder of its own, with the real tools and a window that watches. */
export async function startWork(script: Script, files: Record<string, string | Uint8Array> = {}) {
  let grants: Grants | undefined;
  const test = await startTestEngine(script, (surroundings, dataDir, requests) => {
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
    // asking this computer's package managers takes a second, and no test needs them
    const registries = async () => [];
    return createTools({ accounts, ownData, grants, allowances, checkpoints, requests, registries })(
      surroundings,
    );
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
  return { test, page, workingDir, approve };
}
