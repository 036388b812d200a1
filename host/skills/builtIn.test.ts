import { readFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, it } from "vitest";
import { type AgentRecord, ORGANIZATION_AGENT } from "#protocol/api/agent.ts";
import type { ToolResultBlock } from "#protocol/agent/messages.ts";
import { type BuiltInSkill, builtInSkills } from "#machine/builtInSkills.ts";
import { isExpertSkill } from "#protocol/skills/experts.ts";
import { SKILL_MD } from "#protocol/skills/files.ts";
import { type Script, textOf } from "../../tests/models/scriptedServer.ts";
import { startWork } from "../../tests/startWork.ts";
import { slideTools } from "../agents/tools/slides.ts";
import { webPageTool } from "../agents/tools/webPage.ts";
import { scanWorkspace } from "./workspaceSkills.ts";

let close: (() => Promise<void>) | undefined;
afterEach(async () => {
  await close?.();
  close = undefined;
});

const [experts, others] = [true, false].map((isExpert) =>
  builtInSkills().filter(({ record }) => isExpertSkill(record.skill_key) === isExpert),
) as [BuiltInSkill[], BuiltInSkill[]];

const textIn = (skills: readonly BuiltInSkill[]) =>
  skills.map(({ folder }) => readFileSync(join(folder, SKILL_MD), "utf8")).join("\n");

/** Lines such as `list_tables {"query": "x"}`, by which a skill shows a call. */
const callsIn = (text: string) =>
  [...text.matchAll(/^(\w+) (\{.*\})$/gm)].map(([, call = "", input = ""]) => ({ call, input }));

/** No test asks the web, and these have no built pages that could draw a deck. */
const OF_BROWSERS = [
  webPageTool(async () => null as never, { interactions: null as never }),
  ...slideTools(null as never, "").filter(({ name }) => name === "view_slide"),
];

const FILES = {
  "orders.csv": "Number,Amount\nA-2,10\nA-3,20\n",
  "notes.md": "# Notes\n\nThe price is high.\n",
};

it.each([
  ...others.map((skill) => ({ slug: skill.record.slug, skills: [skill] })),
  { slug: "experts", skills: experts },
])("$slug: agents can do what it tells them", async ({ slug, skills: tried }) => {
  const calls = callsIn(textIn(tried)).filter(({ call, input }) => {
    const needsBrowser = OF_BROWSERS.find(({ name }) => name === call);
    if (!needsBrowser) return true;
    expect(needsBrowser.input.safeParse(JSON.parse(input)).success).toBe(true);
    return false;
  });
  expect(calls.length).toBeGreaterThan(0);
  const script: Script = ({ messages }) => {
    const answers = messages.filter(({ role }) => role === "tool").map(({ content }) => textOf(content));
    const next = calls[answers.length];
    // of a subagent, too, which is asked for something else
    if (!next || !textOf(messages[1]!.content).includes("Try the skill")) return [{ text: "Done" }];
    // what stands there for an id is that of the first thing that was made
    const idOf = (kind: string) => new RegExp(`${kind}_id ([\\w-]+)`).exec(answers.join("\n"))?.[1] ?? "";
    const input = next.input
      .replace('"TABLE"', `"${idOf("table")}"`)
      .replace('"DOCUMENT"', `"${idOf("document")}"`)
      .replace('"SLIDES"', `"${idOf("slide")}"`);
    return [{ call: next.call, input: JSON.parse(input) }];
  };
  const { test, page, workingDir } = await startWork(script, FILES, () => ({
    confirmAutomation: async () => undefined,
  }));
  close = () => test.close();
  let asked = 0;
  const answering = setInterval(() => {
    for (const { batch_id, action_requests } of page.payloadsOf("approval_requested").slice(asked)) {
      asked += 1;
      const decisions = (action_requests as { request_id: string }[]).map(({ request_id }) => ({
        requestId: request_id,
        outcome: "approve" as const,
      }));
      void page.ask.resolveApproval({ sessionId: test.sessionId, batchId: String(batch_id), decisions });
    }
  }, 5);
  const { data } = await test.backend.request<{ agents: AgentRecord[] }>(
    "GET",
    ORGANIZATION_AGENT.LIST(test.organizationId),
    { token: test.person.token },
  );
  const place = { workingDir, spaceId: test.workspace.id, agentId: data!.agents[0]!.id };
  await page.ask.startRun(test.request("Try the skill", place));
  await page.ended().finally(() => clearInterval(answering));

  const stored = await test.engine.transcripts.readLocal({
    userId: test.person.id,
    organizationId: test.organizationId,
    sessionId: test.sessionId,
  });
  const results = stored!
    .flatMap(({ content_blocks_json: blocks = [] }) => blocks)
    .filter((block): block is ToolResultBlock => block.type === "tool_result");
  expect(results.filter(({ is_error }) => is_error).map(({ content }) => content)).toEqual([]);
  expect(results).toHaveLength(calls.length);
  // what a tool doesn't know, it passes over without a word
  const known = new Map(
    test.models.requests[0]!.body.tools!.map(({ function: { name, parameters } }) => [name, parameters]),
  );
  for (const { call, input } of calls)
    expect(Object.keys((known.get(call) as { properties: object }).properties)).toEqual(
      expect.arrayContaining(Object.keys(JSON.parse(input))),
    );
  if (slug !== "writing-skills") return;
  const folder = { root: workingDir, path: workingDir };
  const { skills } = await scanWorkspace(folder, "w", new AbortController().signal);
  expect(skills).toMatchObject([{ key: "workspace:w/skills/weekly-report", display_name: "Weekly report" }]);
});

it("says in each what it is for, in words that fit into every request", () => {
  for (const { record } of builtInSkills()) {
    expect(record).toMatchObject({
      name: record.slug,
      emoji: expect.any(String),
      category: expect.any(String),
    });
    expect(record.description.length).toBeLessThanOrEqual(200);
  }
});
