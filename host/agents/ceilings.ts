import { normalizeExecutionLimitsForCostCap } from "#protocol/agent/config.ts";
import { whatStands } from "#protocol/agent/loweredLimits.ts";
import { APPROVAL_MODES, type ApprovalMode } from "#protocol/agent/operations.ts";
import { CHAT } from "#protocol/api/chat.ts";
import { ORGANIZATION } from "#protocol/api/organization.ts";
import { type SubagentRoleTemplate, WORKSPACE, type WorkspaceRecord } from "#protocol/api/workspace.ts";
import { messageOf } from "../core/failure.ts";
import type { Log } from "../core/log.ts";
import type { OwnRequests } from "../requests/ownRequests.ts";
import type { SessionRef } from "./contracts.ts";
import type { RunLimits } from "./runs/limits.ts";

/** The strictest of several modes. */
export const strictest = (...modes: ApprovalMode[]): ApprovalMode =>
  APPROVAL_MODES.find((mode) => modes.includes(mode)) ?? "always_ask";

const GET = { method: "GET" } as const;

export type Ceilings = ReturnType<typeof createCeilings>;

/** What holds where an agent works, as the workspace's owner and the organisation say. */
export interface Surroundings {
  mode: ApprovalMode;
  workspace?: WorkspaceRecord | undefined;
  /** The subagents to which the workspace's agents can hand work. */
  subagents: readonly SubagentRoleTemplate[];
}

const UNKNOWN: Surroundings = { mode: "always_ask", subagents: [] };

/**
 * How freely agents may work at most, how long, and by which rules of the workspace. It is asked of the backend,
 * whatever a page says of it; before the answer, and without one, agents always ask.
 */
export function createCeilings(
  requests: Pick<OwnRequests, "call">,
  log: Log,
  /** The limits around a conversation were read: `stands` says what is left of a choice there. */
  hasRead: (sessionId: string, stands: (choice: ApprovalMode) => ApprovalMode) => void = () => undefined,
) {
  const known = new Map<string, Surroundings>();

  async function read(
    userId: string,
    organization_id: string,
    workspaceId: string | null | undefined,
  ): Promise<Surroundings> {
    const [organization, { workspaces }, { subagents }] = await Promise.all([
      requests.call(userId, ORGANIZATION.DETAIL(organization_id), GET),
      requests.call(userId, WORKSPACE.LIST, { ...GET, query: { organization_id } }),
      workspaceId
        ? requests.call(userId, WORKSPACE.SUBAGENTS(workspaceId), GET).catch(() => ({ subagents: [] }))
        : { subagents: [] },
    ]);
    const isFree = organization.settings?.allow_member_yolo === true;
    const workspace = workspaces.find(({ id }) => id === workspaceId);
    return {
      mode: strictest(isFree ? "full_access" : "always_ask", workspace?.approval_grant ?? "always_ask"),
      workspace,
      subagents: subagents.filter(({ is_enabled: isEnabled }) => isEnabled),
    };
  }

  const of = ({ sessionId }: SessionRef): Surroundings => known.get(sessionId) ?? UNKNOWN;

  return {
    /** The ceiling of a workspace in which no conversation has begun. */
    ofWorkspace: (userId: string, organizationId: string, workspaceId: string): Promise<ApprovalMode> =>
      read(userId, organizationId, workspaceId).then(
        ({ mode }) => mode,
        () => "always_ask",
      ),

    of: (session: SessionRef): ApprovalMode => of(session).mode,

    limitsOf(session: SessionRef): Partial<RunLimits> {
      const held = normalizeExecutionLimitsForCostCap(of(session).workspace?.execution_limits);
      return {
        ...(held?.max_iterations_per_run && { steps: held.max_iterations_per_run }),
        ...(held?.max_credits_per_run && { credits: held.max_credits_per_run }),
      };
    },

    /** Answers what holds now; what was known holds on where nobody answers. */
    async refresh(session: SessionRef): Promise<Surroundings> {
      const { userId, sessionId } = session;
      try {
        const found = await requests.call(userId, CHAT.SESSION(sessionId), GET);
        const before = known.get(sessionId)?.workspace;
        const next = await read(userId, found.organization_id, found.workspace_id);
        known.set(sessionId, next);
        const now = next.workspace?.approval_lowered;
        const then = before && before.id === next.workspace?.id ? before.approval_lowered : now;
        hasRead(sessionId, (choice) => strictest(whatStands(choice, then, now), next.mode));
      } catch (error) {
        // a limit that was lowered meanwhile is heard of before the next run
        log.write("info", "agents", `the limits of a workspace can't be read: ${messageOf(error)}`);
      }
      return of(session);
    },
  };
}
