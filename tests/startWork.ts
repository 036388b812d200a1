import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { ApprovalAction } from "#protocol/agent/interactions.ts";
import { expect } from "vitest";
import { createCheckpoints } from "../host/checkpoints/checkpoints.ts";
import { createGrants, type Grants } from "../host/files/grants.ts";
import { createAllowances } from "../host/agents/permissions/allowances.ts";
import type { ToolSurroundings } from "../host/agents/contracts.ts";
import type { OwnRequests } from "../host/requests/ownRequests.ts";
import { createSkills } from "../host/skills/skills.ts";
import { createTools, type ToolOptions } from "../host/agents/tools/tools.ts";
import type { Script } from "./models/scriptedServer.ts";
import { startTestEngine } from "./startEngine.ts";

interface Around {
  accounts: string;
  ownData: string;
  grants: Grants;
  requests: OwnRequests;
}

/** A conversation in a folder of its own, with the real tools and a window that watches. */
export async function startWork(
  script: Script,
  files: Record<string, string | Uint8Array> = {},
  /** What agents here have besides. */
  more: (around: Around) => Partial<ToolOptions> = () => ({}),
) {
  let known: Grants | undefined;
  const grantsIn = (dataDir: string) => {
    const ownData = join(dataDir, "data");
    mkdirSync(ownData, { recursive: true });
    const file = join(ownData, "folders.json");
    return (known ??= createGrants({ file, agentFolders: join(dataDir, "own"), ownData }));
  };
  const startTools = (surroundings: ToolSurroundings, dataDir: string, requests: OwnRequests) => {
    const ownData = join(dataDir, "data");
    const accounts = join(dataDir, "accounts");
    const grants = grantsIn(dataDir);
    const allowances = createAllowances(accounts);
    const checkpoints = createCheckpoints(join(ownData, "checkpoints"), ownData);
    // asking this computer's package managers takes a second, and no test needs them
    const registries = async () => [];
    const around = { accounts, ownData, grants, requests };
    return createTools({ ...around, allowances, checkpoints, registries, ...more(around) })(surroundings);
  };
  const startOffers = (dataDir: string, requests: OwnRequests) =>
    createSkills({
      // within Norvane's own data, as always
      accounts: join(dataDir, "data", "accounts"),
      grants: grantsIn(dataDir),
      requests,
      onChanged: () => undefined,
    }).offers;
  const test = await startTestEngine(script, startTools, startOffers);
  const workingDir = join(test.dataDir, "work");
  mkdirSync(workingDir);
  for (const [name, content] of Object.entries(files)) writeFileSync(join(workingDir, name), content);
  const allow = (folder: string) =>
    grantsIn(test.dataDir).allowFolder(
      { accountId: test.person.id, organizationId: test.organizationId },
      folder,
    );
  await allow(workingDir);
  const page = test.openPage();
  await page.ask.watchSession(test.sessionId);

  /** Says yes to what is asked next; answers what that was. */
  const approve = async (asked: number, sessionId = test.sessionId) => {
    await expect.poll(() => page.payloadsOf("approval_requested")).toHaveLength(asked);
    const { batch_id, action_requests } = page.payloadsOf("approval_requested").at(-1)!;
    const actions = action_requests as ApprovalAction[];
    await page.ask.resolveApproval({
      sessionId,
      batchId: String(batch_id),
      decisions: actions.map(({ request_id }) => ({ requestId: request_id, outcome: "approve" })),
    });
    return actions.map(({ tool_name }) => tool_name);
  };
  return { test, page, workingDir, allow, approve };
}
