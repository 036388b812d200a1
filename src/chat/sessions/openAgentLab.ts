import { openTab } from "#src/shell/openTab.ts";
import { draftScopeKey } from "#src/shell/conversationScopes.ts";
import { resolveWorkspaceSpaceId } from "#src/spaces/activeSpace.ts";
import { openDraftConversation } from "./newTask.ts";

/** The kind of the agent lab's tab, and the id of the expert that leads there. */
export const AGENT_LAB = "agent-lab";

/**
 * Opens the agent lab beside a new task in this space, or in the one where the person works. False while there is none.
 */
export function openAgentLab(spaceId = resolveWorkspaceSpaceId()): boolean {
  if (!spaceId || !openDraftConversation(spaceId)) return false;
  openTab(draftScopeKey(spaceId), { type: AGENT_LAB, id: AGENT_LAB });
  return true;
}
