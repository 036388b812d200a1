import { z } from "zod";
import { TRACKER, type TrackerRecord, type TrackerRequest } from "#protocol/api/tracker.ts";
import { type AskedTimes, triggerOf } from "#protocol/automations/asked.ts";
import { firstTime, problemIn } from "#protocol/automations/schedule.ts";
import { timeIn, zoneOfPerson } from "../../core/localTime.ts";
import type { OwnRequests } from "../../requests/ownRequests.ts";
import type { Confirmations } from "../automations.ts";
import type { RunRef, Tool, ToolSurroundings } from "../contracts.ts";
import { ToolFailure } from "./failure.ts";
import { explainAs } from "./resources.ts";

const TIME = /^([01]?\d|2[0-3]):[0-5]\d$/;

const input = z.object({
  name: z.string().min(1).max(200),
  instructions: z
    .string()
    .min(1)
    .max(20_000)
    .describe("All that the agent has to know at each run: it has no memory of this conversation"),
  repeat: z
    .enum(["hourly", "daily", "weekdays", "mondays"])
    .optional()
    .describe("Without repeat, cron and once_at the person starts it by hand"),
  time: z.string().regex(TIME).optional().describe('Of the person\'s day, such as "07:30"'),
  cron: z.string().optional().describe("Five fields, only where repeat can't say it"),
  once_at: z
    .string()
    .optional()
    .describe("ISO time of a single run, in the person's own time zone unless it names another"),
});

/** An agent prepares what shall go on after the conversation. The person always has the last word, and reads it whole. */
export function createAutomationTool(
  requests: Pick<OwnRequests, "call">,
  confirm: Confirmations["confirm"],
  { placeOf }: Pick<ToolSurroundings, "placeOf">,
): Tool<z.infer<typeof input>> {
  return {
    name: "create_automation",
    description:
      "Has you work by yourself at set times, in a new conversation each time; what comes of it is told in this one, too. Agree with the person on the times first.",
    input,
    access: () => [{ kind: "object", name: "automations", writes: true, asks: "always" }],
    check: async (times, { run }) => prepare(times, run, placeOf(run)),
    async run({ name, instructions, ...times }, { run, signal }) {
      const { userId, organizationId } = run.session;
      const { agentId, workspaceId, trigger } = prepare(times, run, placeOf(run));
      const body: TrackerRequest = {
        name,
        skill_params: { instructions },
        agent_id: agentId,
        activate_on_create: true,
        from_session_id: run.session.sessionId,
        trigger_type: trigger.type,
        trigger_config: trigger.config,
      };
      const tracker = await requests
        .call(userId, TRACKER.CREATE(organizationId, workspaceId), { method: "POST", body, signal })
        .catch(explainAs("agent or workspace"));
      // the person has just read these words and said yes to them
      await confirm(userId, confirmedOf(tracker));
      const { id, next_run_at } = tracker;
      // the agent tells it to the person
      const next = next_run_at && timeIn(zoneOfPerson(placeOf(run)), new Date(next_run_at));
      return { success: true, data: { automation_id: id, name, next_run_at: next } };
    },
  };
}

function prepare(times: AskedTimes, { options }: RunRef, place: Readonly<Record<string, unknown>>) {
  const { agentId, workspaceId = options.spaceId } = options;
  if (!workspaceId || !agentId)
    throw new ToolFailure("host_unsupported", "Automations need an agent and a workspace.");
  const zone = zoneOfPerson(place);
  const trigger = triggerOf(times, zone);
  const problem = problemIn(trigger);
  if (problem === "often") throw wrongTimes("There must be at least a minute between two runs.");
  if (problem) throw wrongTimes("That is no time that a run could begin at.");
  if (trigger.type !== "manual" && firstTime(trigger, Date.now()) === null)
    throw wrongTimes(`That time has passed. It is ${timeIn(zone, new Date())}.`);
  return { agentId, workspaceId, trigger };
}

const wrongTimes = (words: string) => new ToolFailure("invalid_param_format", words);

const confirmedOf = (tracker: TrackerRecord) => ({
  id: tracker.id,
  organizationId: tracker.organization_id,
  workspaceId: tracker.workspace_id!,
  agentId: tracker.agent_id!,
  instructions: tracker.instructions,
});
