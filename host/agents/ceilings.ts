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

export type Ceilings = ReturnType<typeof createCeilings>;

/**
 * How freely agents may work at most, as the workspace's owner and the organisation say. It is asked of the backend,
 * whatever a page says of it; before the answer, and without one, agents always ask.
 */
export function createCeilings(requests: Pick<OwnRequests, "call">, log: Log) {
  const known = new Map<string, ApprovalMode>();

  return {
    of: ({ sessionId }: SessionRef): ApprovalMode => known.get(sessionId) ?? "always_ask",

    async refresh({ userId, sessionId }: Pick<SessionRef, "userId" | "sessionId">): Promise<void> {
      const ask = { method: "GET" } as const;
      try {
        const session = await requests.call(userId, CHAT.SESSION(sessionId), ask);
        const { organization_id, workspace_id } = session;
        const [organization, { workspaces }] = await Promise.all([
          requests.call(userId, ORGANIZATION.DETAIL(organization_id), ask),
          requests.call(userId, WORKSPACE.LIST, { ...ask, query: { organization_id } }),
        ]);
        const isFree = organization.settings?.allow_member_yolo === true;
        const grant = workspaces.find(({ id }) => id === workspace_id)?.approval_grant;
        known.set(sessionId, strictest(isFree ? "full_access" : "always_ask", grant ?? "always_ask"));
      } catch (error) {
        // what was known holds on: a limit that was lowered meanwhile is heard of before the next run
        log.write("info", "agents", `the limits of a workspace can't be read: ${messageOf(error)}`);
      }
    },
  };
}
