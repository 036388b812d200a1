/*
 * Turns the labels in the store into menu entries with a check mark, leaving out system labels. A
 * press goes through toggleLabel of useOwnActions with the label's id; with no own labels the
 * result is empty, and the conversation menu drops its submenu.
 */
import type { MenuAction } from "#src/ui/menuEntries.tsx";
import type { IMConversation } from "../model/conversations.ts";
import { useIMStore } from "../useIMStore.ts";
import { useOwnActions } from "./ownActions.ts";

/** The person's own labels; a press gives one to the conversation or takes it away. */
export function useLabelEntries(conversation: IMConversation): MenuAction[] {
  const labels = useIMStore((state) => state.labels);
  const { toggleLabel } = useOwnActions(conversation);
  return labels
    .filter(({ is_system: isSystem }) => !isSystem)
    .map(({ id, name, color }) => ({
      label: name,
      icon: <span aria-hidden className="size-2 rounded-full" style={{ backgroundColor: color }} />,
      checked: conversation.labels.some((held) => held.id === id),
      onSelect: () => void toggleLabel(id),
    }));
}
