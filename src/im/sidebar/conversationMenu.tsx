/*
 * Builds the menu entries for one conversation as plain data, which the row shows both in its
 * button menu and on right click. Pinning, muting and labels go through useOwnActions, reading
 * goes straight to the store, and entries that make no sense at the moment are left out.
 */
import { AppWindow, BellOff, CheckCheck, Pin, Tag } from "lucide-react";
import { useTranslation } from "react-i18next";
import { openWindow } from "#src/shell/openWindow.ts";
import type { MenuEntry } from "#src/ui/menuEntries.tsx";
import { isDetachedIMWindow } from "../detachedWindow.ts";
import type { IMConversation } from "../model/conversations.ts";
import { useIMStore } from "../useIMStore.ts";
import { useLabelEntries } from "./labelEntries.tsx";
import { useOwnActions } from "./ownActions.ts";

/** What a person decides about a conversation for themselves. */
export function useConversationEntries(conversation: IMConversation): MenuEntry[] {
  const { t } = useTranslation("kivchat");
  const { id, pinned, is_muted: isMuted, unread_count: unread } = conversation;
  const { setPinned, setMuted } = useOwnActions(conversation);
  const labels = useLabelEntries(conversation);
  // A condition that fails puts false in the list in place of an entry, which the MenuEntry type
  // allows.
  return [
    {
      label: t("pin", "置顶"),
      icon: <Pin />,
      checked: pinned,
      // The new value is the opposite of what this render showed, the same value that sets the
      // check mark.
      onSelect: () => void setPinned(!pinned),
    },
    {
      label: t("mute", "免打扰"),
      icon: <BellOff />,
      checked: isMuted,
      onSelect: () => void setMuted(!isMuted),
    },
    labels.length > 0 && { label: t("labels", "标签"), icon: <Tag />, entries: labels },
    unread > 0 && {
      label: t("markRead", "标为已读"),
      icon: <CheckCheck />,
      onSelect: () => useIMStore.getState().markAsRead(id),
    },
    !isDetachedIMWindow() && {
      label: t("openInOwnWindow", "在独立窗口中打开"),
      icon: <AppWindow />,
      // The conversation's id goes along to tell the new window what to show; a window that is
      // already detached doesn't offer this.
      onSelect: () => void openWindow("im-detached", id),
    },
  ];
}
