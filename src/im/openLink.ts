import { openResourceUrlInSpace } from "#src/opening/resourceRouter.ts";
import { driveScopeKey } from "#src/shell/conversationScopes.ts";
import type { IMMessage } from "./messages.ts";
import { useIMStore } from "./useIMStore.ts";

/**
 * Opens what a message leads to. A conversation with people has no tabs of its own: documents and files open in the Drive
 * of its organisation, web pages in the person's own browser.
 */
export const openLinkOf =
  ({ conversation_id }: Pick<IMMessage, "conversation_id">) =>
  (address: string): void =>
    void openResourceUrlInSpace(address, tabScopeOf(conversation_id));

export function tabScopeOf(conversationId: string): string | null {
  const conversation = useIMStore.getState().conversations.find(({ id }) => id === conversationId);
  return conversation ? driveScopeKey(conversation.organization_id) : null;
}
