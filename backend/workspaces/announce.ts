import { SPACE_EVENT, type SpaceListChangedPayload } from "#protocol/api/workspace.ts";
import type { Backend } from "../core/backend.ts";

/** Tells this person's windows that their list of workspaces and projects is another one now. */
export function announceSpace(
  { events }: Pick<Backend, "events">,
  { id, organization_id, user_id }: { id: string; organization_id: string; user_id: string },
  action: SpaceListChangedPayload["action"],
) {
  events.publish({
    type: SPACE_EVENT.LIST_CHANGED,
    payload: { action, space_id: id, organization_id } satisfies SpaceListChangedPayload,
    audience: { userId: user_id },
    organizationId: organization_id,
  });
}
