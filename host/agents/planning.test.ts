/*
 * Plays whole runs against a scripted model and checks what reaches the disk, the page, the stored
 * messages and the model's requests. Each inner list of a script is one answer of the model, and
 * the answers are used up in order, across runs too. That is why a request's index tells which
 * step it belongs to. The first test carries a plan from one run into the next, the second
 * switches modes within a single run.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, it } from "vitest";
import { isBlock } from "#protocol/agent/messages.ts";
import type { ModelRequest } from "../../tests/models/scriptedServer.ts";
import { startWork } from "../../tests/startWork.ts";

let work: Awaited<ReturnType<typeof startWork>>;
afterEach(() => work.test.close());

const toolsOf = ({ tools = [] }: ModelRequest) => tools.map(({ function: { name } }) => name);
const requests = () => work.test.models.requests.map(({ body }) => body);

/** The proposal that is open, once it is. */
async function proposal(number: number) {
  // Payloads pile up on the page, so the number is the count so far and the last one is the
  // newest. Proposals must therefore be awaited in order: 1, 2, 3.
  await expect.poll(() => work.page.payloadsOf("mode_switch_proposal")).toHaveLength(number);
  return work.page.payloadsOf("mode_switch_proposal").at(-1)!;
}

it("a plan stands whole in the conversation, and is carried out by a message that brings it along", async () => {
  const plan = {
    plan_name: "Tidy up",
    overview: "One folder for all reports.",
    todos: ["Make the folder"],
    body: "# How\nMove them.",
  };
  // The same write is scripted once for each run, so that only the mode and the person's approval
  // differ between them.
  work = await startWork([
    [{ call: "write_file", input: { path: "a.md", content: "A" } }],
    [{ call: "propose_plan", input: plan }],
    [{ text: "What do you think?" }],
    [{ call: "write_file", input: { path: "a.md", content: "A" } }],
    [{ text: "Done." }],
  ]);
  const { test, page, workingDir } = work;
  await page.ask.startRun(test.request("Plan it", { workingDir, agentMode: "plan" }));
  await page.ended();
  expect(existsSync(join(workingDir, "a.md"))).toBe(false);
  const results = (await test.storedMessages())
    .flatMap(({ content_blocks_json: blocks = [] }) => blocks)
    .filter((block) => isBlock(block, "tool_result"));
  // The first result that has a presentation must be the plan's; the write before it must not
  // bring one.
  const kept = results.find(({ presentation }) => presentation)!;
  expect(kept.presentation).toEqual({
    kind: "plan",
    data: {
      ...plan,
      plan_ref: { kind: "call", id: kept.tool_use_id },
      todos: [{ id: "todo-0", content: "Make the folder", status: "pending" }],
    },
  });

  // The second run gets the plan's name and body as a block, and the words looked for below stand
  // only in that body.
  const contextBlocks = [{ type: "plan", plan_name: plan.plan_name, plan_text: plan.body }];
  const options = { workingDir, agentMode: "agent" as const, contextBlocks };
  await page.ask.startRun(test.request("Carry it out", options));
  await work.approve(1);
  await page.ended(2);
  expect(existsSync(join(workingDir, "a.md"))).toBe(true);
  // The first run used up requests 0 to 2, so index 3 is the first request of the second run.
  expect(JSON.stringify(requests()[3]!.messages.at(-1))).toContain("Move them.");
  expect(toolsOf(requests()[0]!)).toContain("propose_plan");
  expect(toolsOf(requests()[3]!)).not.toContain("propose_plan");
});

it("an agent changes its mode only with the person's yes, in both directions", async () => {
  const write = { call: "write_file", input: { path: "a.md", content: "A" } };
  const ask = (target_mode_id: string) => ({
    call: "switch_mode",
    input: { target_mode_id, reason: "It is large." },
  });
  // The steps are: to plan mode, approved; back to agent mode, cancelled; a write without effect;
  // back to agent mode, approved; a write that lands.
  work = await startWork([
    [ask("plan")],
    [ask("agent")],
    [write],
    [ask("agent")],
    [write],
    [{ text: "Done." }],
  ]);
  const { test, page, workingDir } = work;
  const { sessionId } = test;
  await page.ask.startRun(test.request("Tidy up", { workingDir, agentMode: "agent" }));

  const toPlan = await proposal(1);
  expect(toPlan).toMatchObject({ from_mode_id: "agent", target_mode_id: "plan", reason: "It is large." });
  // a window that comes late is asked as well
  const late = test.openPage();
  await late.ask.watchSession(sessionId);
  expect(late.payloadsOf("mode_switch_proposal")).toEqual([toPlan]);
  const answer = (proposalId: unknown, outcome: "approved" | "cancelled") =>
    page.ask.executeModeSwitch({ sessionId, proposalId: String(proposalId), outcome });
  expect(await answer(toPlan.proposal_id, "approved")).toEqual({ success: true, status: "resolved" });
  // A second answer to the same proposal is told that it came too late, and no longer counts as
  // resolving it.
  expect(await answer(toPlan.proposal_id, "approved")).toMatchObject({ status: "already_handled" });

  await answer((await proposal(2)).proposal_id, "cancelled");
  const again = await proposal(3);
  // The third proposal follows the first write in the script, so that write is over by now and has
  // left no file.
  expect(existsSync(join(workingDir, "a.md"))).toBe(false);
  await answer(again.proposal_id, "approved");
  // The yes to the mode does not cover the write, which needs an approval of its own.
  await work.approve(1);
  await page.ended();
  expect(existsSync(join(workingDir, "a.md"))).toBe(true);
});
