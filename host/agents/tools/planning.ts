/*
 * Two tools by which an agent turns to the person before it works. One lays a plan into the
 * conversation as the presentation of its result and is done. The other sends a request to switch
 * between planning and working, waits until it is settled, and then reports the mode that the run
 * is really in.
 */
import { randomUUID } from "node:crypto";
import { z } from "zod";
import type { PlanProposal } from "#protocol/agent/plans.ts";
import type { Tool, ToolSurroundings } from "../contracts.ts";
import { ToolFailure } from "./failure.ts";

const planInput = z.object({
  plan_name: z.string().min(1).describe("A few words"),
  overview: z.string().describe("What will be different then, in one or two sentences"),
  todos: z.array(z.string()).min(1).describe("The steps, a few words each"),
  body: z.string().describe("The whole plan in Markdown, with all that is needed to carry it out"),
});

/** Stands whole in the conversation: nothing is written anywhere else. */
export const proposePlanTool: Tool<z.infer<typeof planInput>> = {
  name: "propose_plan",
  description: "Shows the person your plan, which they can have carried out. It is the end of your turn.",
  input: planInput,
  access: () => [{ kind: "object", name: "plan", writes: true }],

  async run({ plan_name, overview, todos, body }, { callId }) {
    const plan: PlanProposal = {
      plan_ref: { kind: "call", id: callId },
      plan_name,
      overview,
      todos: todos.map((content, place) => ({ id: `todo-${place}`, content, status: "pending" })),
      body,
    };
    // The agent reads only that the plan was proposed, as it wrote the text itself; the whole plan
    // goes into the presentation.
    return { success: true, data: { proposed: true }, presentation: { kind: "plan", data: { ...plan } } };
  },
};

const modeInput = z.object({
  target_mode_id: z.enum(["plan", "agent"]).describe('"plan" changes nothing, "agent" does the work'),
  reason: z.string().describe("For the person, in one sentence"),
});

/** The person decides, and whoever takes their answer switches. */
export const switchModeTool = ({
  interactions,
}: Pick<ToolSurroundings, "interactions">): Tool<z.infer<typeof modeInput>> => ({
  name: "switch_mode",
  description:
    "Asks the person to let you plan first, when a task is large or unclear, or to let you do the work when you only plan.",
  input: modeInput,
  access: () => [{ kind: "object", name: "mode", writes: true }],

  async run({ target_mode_id, reason }, { run, callId, signal }) {
    // Keeps the mode from before the question, since run.agentMode may be another one afterwards.
    const { agentMode: from_mode_id, session } = run;
    if (from_mode_id === target_mode_id)
      throw new ToolFailure("invalid_param_format", `You are in the mode "${target_mode_id}" already.`);
    // One id serves as request, interrupt and proposal, so an answer to any of them leads to the
    // same question.
    const id = randomUUID();
    const request = {
      request_id: id,
      interrupt_id: id,
      proposal_id: id,
      tool_call_id: callId,
      message_id: randomUUID(),
      session_id: session.sessionId,
      blocking_policy: "soft" as const,
      target_mode_id,
      from_mode_id,
      reason,
    };
    // What ask returns isn't used. The mode is read from run again: if the person declines the
    // step from "plan" to "agent", the result is mode "plan" and switched false.
    await interactions.ask(run, { kind: "mode_switch", request }, signal);
    // what holds now, whoever has switched and however
    return { success: true, data: { mode: run.agentMode, switched: run.agentMode === target_mode_id } };
  },
});
