import { queryOptions, useQueries, useQuery } from "@tanstack/react-query";
import {
  TRACKER,
  type TrackerRecord,
  type TrackerRun,
  type TrackerRunStatus,
} from "#protocol/api/tracker.ts";
import type { ConfirmedAutomation } from "#protocol/host/agentEngine.ts";
import { confirmAutomation, isAutomationConfirmed } from "#src/bridge/agentEngine.ts";
import { apiService } from "#src/services/api.ts";
import { queryClient } from "#src/services/queryClient.ts";
import { resolveSpaceExecutionControl } from "#src/spaces/runLocation.ts";

const KEY = "automations";

const listQuery = (organizationId: string | undefined) =>
  queryOptions({
    queryKey: [KEY, "list", organizationId],
    enabled: organizationId !== undefined,
    async queryFn() {
      const all = new Array<TrackerRecord>();
      for (let page = 1; ; page++) {
        const answer = await apiService.call(TRACKER.LIST, {
          query: { organization_id: organizationId!, page },
        });
        all.push(...answer.events);
        if (!answer.has_more) return all;
      }
    },
  });

/** The person's own, the newest first. */
export const useTrackerTaskList = (organizationId: string | undefined) =>
  useQuery({ ...listQuery(organizationId), select: (all) => all.filter((tracker) => !isDeleted(tracker)) });

/** The automations of which only the history is left. */
export const useDeletedTrackers = (organizationId: string | undefined) =>
  useQuery({ ...listQuery(organizationId), select: (all) => all.filter(isDeleted) });

export const isDeleted = ({ status }: Pick<TrackerRecord, "status">): boolean => status === "archived";

export const useTrackerRuns = (trackerId: string) =>
  useQuery({
    queryKey: [KEY, "runs", trackerId],
    queryFn: async () => (await apiService.call(TRACKER.RUNS(trackerId))).runs,
  });

/**
 * The automations that were changed elsewhere: on this computer their agents ask at each step until the person has read
 * them.
 */
export function useUnconfirmed(trackers: readonly TrackerRecord[]): ReadonlySet<TrackerRecord> {
  const answers = useQueries({
    queries: trackers.map((tracker) => {
      const automation = confirmedOf(tracker);
      return {
        queryKey: [KEY, "confirmed", automation ?? tracker.id],
        enabled: automation !== null,
        queryFn: () => isAutomationConfirmed(automation!),
      };
    }),
  });
  return new Set(
    trackers.filter(
      ({ workspace_id }, at) =>
        answers[at]?.data === false && !resolveSpaceExecutionControl(workspace_id).isRemoteViewer,
    ),
  );
}

/** Reads the automations anew, as something has happened to them, here or elsewhere. */
export const refreshAutomations = (): Promise<void> => queryClient.invalidateQueries({ queryKey: [KEY] });

/** Notes that the person has read what an automation says. */
export async function confirmHere(tracker: TrackerRecord): Promise<boolean> {
  const automation = confirmedOf(tracker);
  const isTaken = automation !== null && (await confirmAutomation(automation));
  await refreshAutomations();
  return isTaken;
}

/**
 * The person changes an agent's rules, and so has read them: whichever of their automations counted with the rules
 * before counts with the new ones.
 */
export async function withRulesChanged(
  { id, organization_id }: { id: string; organization_id: string },
  change: () => Promise<unknown>,
): Promise<void> {
  // without an answer they are asked at each step, which costs nobody's rules
  const trackers = await queryClient.fetchQuery(listQuery(organization_id)).catch(() => []);
  const own = trackers.flatMap((tracker) =>
    tracker.agent_id === id && !isDeleted(tracker) ? (confirmedOf(tracker) ?? []) : [],
  );
  const counted = await Promise.all(own.map(isAutomationConfirmed));
  await change();
  await Promise.all(own.filter((_, at) => counted[at]).map(confirmAutomation));
  await refreshAutomations();
}

function confirmedOf(tracker: TrackerRecord): ConfirmedAutomation | null {
  const { id, organization_id: organizationId, workspace_id, agent_id, instructions } = tracker;
  if (!workspace_id || !agent_id) return null;
  return { id, organizationId, workspaceId: workspace_id, agentId: agent_id, instructions };
}

export const isRunInProgress = (status: TrackerRunStatus): boolean =>
  status === "running" || status === "pending" || status === "waiting_device";

/** Tells which runs passed by, of an automation whose person wants nothing later. */
export function missedRunsNotice({
  schedule_config: config,
}: Pick<TrackerRecord, "schedule_config">): { count: number; lastAt: string } | null {
  const count = Number(config["_missed_count"] ?? 0);
  const lastAt = config["_last_missed_at"];
  const isWanted = config["catchup_policy"] === "skip" && Number.isFinite(count) && count > 0;
  return isWanted && typeof lastAt === "string" && lastAt ? { count, lastAt } : null;
}

/** The runs that were missed since the last one. Once it has run again, what was missed before is history. */
export function missedSinceLastRun(tracker: TrackerRecord): ReturnType<typeof missedRunsNotice> {
  const missed = missedRunsNotice(tracker);
  return missed && missed.lastAt > (tracker.last_run_at ?? "") ? missed : null;
}

/** Whether an automation lacks an agent or a workspace: without them nobody works on it. */
export const lacksPlace = ({ agent_id, workspace_id }: TrackerRecord): boolean => !agent_id || !workspace_id;

/** Whether a run ended because its agent asked something, and nobody came for half a day. */
export const wasUnanswered = (run: Pick<TrackerRun, "error_class"> | null): boolean =>
  run?.error_class === "UNANSWERED";

/** Why somebody should look at an automation. */
export const needsAttention = (tracker: TrackerRecord): boolean =>
  tracker.last_run?.is_waiting === true ||
  tracker.last_run?.status === "failed" ||
  wasUnanswered(tracker.last_run) ||
  lacksPlace(tracker) ||
  missedSinceLastRun(tracker) !== null;
