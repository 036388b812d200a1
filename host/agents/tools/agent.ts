/*
 * Gives the model one tool with which it starts subagents, resumes them, waits for them or looks
 * at how they are doing. The flat input is first sorted into an intent, which perform carries out
 * through Subagents. Each of its successful paths ends in answerAbout, so results have one shape:
 * answers for the model under data, runs for the window under presentation.
 */
import { shorten } from "#protocol/shorten.ts";
import { z } from "zod";
import {
  hasSubagentEnded,
  type SubagentIntent,
  classifySubagentToolInput,
} from "#protocol/agent/subagents.ts";
import type { ToolResult } from "#protocol/agent/toolResults.ts";
import type { SubagentReport, Subagents, Tool, ToolJob } from "../contracts.ts";
import { depthOf } from "../lineage.ts";
import { ToolFailure } from "./failure.ts";
import type { AgentAnswer } from "./result.ts";

/**
 * Every field is optional because the intent decides which are needed; a missing prompt is
 * reported while the call runs, not by the schema.
 */
const input = z.object({
  prompt: z
    .string()
    .optional()
    .describe("The whole task, with all it must know: it sees nothing of this conversation"),
  description: z.string().optional().describe("Two to five words that name the task for the person"),
  role: z
    .string()
    .optional()
    .describe("Who shall do it, by name: a subagent of this workspace, or another agent"),
  model: z.string().optional().describe("Only where the person has asked for one"),
  background: z.boolean().optional().describe("Go on meanwhile; you are told when it has ended"),
  resume_agent_id: z.string().optional().describe("Gives the prompt to one that has ended"),
  wait_agent_ids: z.array(z.string()).optional().describe("Waits for those in the background"),
  check_agent_id: z.string().optional(),
});

type Input = z.infer<typeof input>;

const LABEL_LENGTH = 60;

/** Hands work to another agent, which has a conversation of its own. */
export function agentTool(subagents: Subagents): Tool<Input> {
  return {
    name: "agent",
    description:
      "Hands a task to a subagent, which tells you what came of it. For parts of the work that don't need each other, or " +
      "that mean much reading: several calls in one message work side by side.",
    input,
    // what it does itself is judged call by call
    access: () => [{ kind: "object", name: "agent", writes: false }],

    async run(given, job) {
      const intent = classifySubagentToolInput(given);
      if (!intent) throw new ToolFailure("missing_required_param", '"prompt" is missing.');
      return perform(intent, given, job);
    },
  };

  async function perform(intent: SubagentIntent, given: Input, job: ToolJob): Promise<ToolResult> {
    if (intent.kind === "wait") return answerAbout(await subagents.wait(intent.ids, job), "subagent_wait");
    if (intent.kind === "check")
      return answerAbout(await subagents.look([intent.id], job.run), "subagent_check");
    // Resuming waits for the end even where background was asked for: that field isn't read on
    // this path.
    if (intent.kind === "resume") {
      if (!intent.prompt) throw new ToolFailure("missing_required_param", '"prompt" is missing.');
      await subagents.goOn(intent.id, intent.prompt, job);
      return answerAbout(await subagents.wait([intent.id], job));
    }
    // what a subagent starts must not outlive it: nobody would hear of its end
    const mayGoOn = depthOf(job.run) === 0;
    const { description, model, role, background } = given;
    // A blank description counts as none. The prompt "Find the tests\nThen run them" then gives
    // the label "Find the tests".
    const label = shorten(description?.trim() || intent.prompt.trim().split("\n")[0]!, LABEL_LENGTH);
    const task = { prompt: intent.prompt, label, model, role, isBackground: mayGoOn ? background : false };
    // At the top level background may be undefined, so what start answers decides whether to wait,
    // not what was asked for.
    const { id, isBackground } = await subagents.start(task, job);
    return answerAbout(await (isBackground ? subagents.look([id], job.run) : subagents.wait([id], job)));
  }
}

/** The answer of the tool "agent" about subagents, as the model reads it and as the window shows it. */
export function answerAbout(reports: readonly SubagentReport[], kind = "subagent_result"): ToolResult {
  // Until a subagent has ended its words are held back, so that the model doesn't take something
  // half done for the result.
  const agents = reports.map(({ run, answer: words }): AgentAnswer => ({
    id: run.subagentRunId,
    label: run.label,
    status: run.status,
    killed_reason: run.killed_reason,
    answer: hasSubagentEnded(run.status) ? words : "",
  }));
  // Says that the reports could be given; how each subagent fared stands in its status.
  return {
    success: true,
    data: { agents },
    presentation: { kind, data: { runs: reports.map(({ run }) => run) } },
  };
}
