import { APPROVAL_MODES, type ApprovalMode } from "#protocol/agent/operations.ts";
import { CHAT } from "#protocol/api/chat.ts";
import { ORGANIZATION } from "#protocol/api/organization.ts";
import { WORKSPACE } from "#protocol/api/workspace.ts";
import { messageOf } from "../core/failure.ts";
import type { Log } from "../core/log.ts";
import type { OwnRequests } from "../requests/ownRequests.ts";
import type { SessionRef } from "./contracts.ts";

/** The strictest of them. */
export const strictest = (...modes: ApprovalMode[]): ApprovalMode =>
  APPROVAL_MODES.find((mode) => modes.includes(mode)) ?? "always_ask";

const GET = { method: "GET" } as const;

export type Ceilings = ReturnType<typeof createCeilings>;

/**
 * How freely agents may work at most, as the workspace's owner and the organisation say. It is asked of the backend,
 * whatever a page says of it; before the answer, and without one, agents always ask.
 */
export function createCeilings(requests: Pick<OwnRequests, "call">, log: Log) {
  const known = new Map<string, ApprovalMode>();

  async function read(userId: string, organization_id: string, workspaceId: string | null | undefined) {
    const [organization, { workspaces }] = await Promise.all([
      requests.call(userId, ORGANIZATION.DETAIL(organization_id), GET),
      requests.call(userId, WORKSPACE.LIST, { ...GET, query: { organization_id } }),
    ]);
    const isFree = organization.settings?.allow_member_yolo === true;
    const grant = workspaces.find(({ id }) => id === workspaceId)?.approval_grant;
    return strictest(isFree ? "full_access" : "always_ask", grant ?? "always_ask");
  }

  return {
    /** Of a workspace in which no conversation has begun. */
    ofWorkspace: (userId: string, organizationId: string, workspaceId: string): Promise<ApprovalMode> =>
      read(userId, organizationId, workspaceId).catch(() => "always_ask"),

    of: ({ sessionId }: SessionRef): ApprovalMode => known.get(sessionId) ?? "always_ask",

    async refresh({ userId, sessionId }: Pick<SessionRef, "userId" | "sessionId">): Promise<void> {
      try {
        const session = await requests.call(userId, CHAT.SESSION(sessionId), GET);
        known.set(sessionId, await read(userId, session.organization_id, session.workspace_id));
      } catch (error) {
        // what was known holds on: a limit that was lowered meanwhile is heard of before the next run
        log.write("info", "agents", `the limits of a workspace can't be read: ${messageOf(error)}`);
      }
    },
  };
}
