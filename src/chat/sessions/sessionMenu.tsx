/*
 * Builds the menu entries for one session from its present fields: pinned, archived, forked,
 * holding messages. Picking an entry starts an imported helper without waiting for it, except
 * renaming, which goes back to the caller. Entries that don't apply stay in the array as `false`,
 * so whoever draws the menu has to skip them.
 */
import { Archive, ArchiveRestore, GitFork, Pencil, Pin, PinOff, Unlink } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { ChatSession } from "#protocol/api/chat.ts";
import type { MenuEntry } from "#src/ui/menuEntries.tsx";
import { archiveSessionWithUndo, restoreWithNotice } from "./archiveWithUndo.tsx";
import { forkSession, unforkSession } from "./forkSession.ts";
import { togglePinned } from "./pinWithNotice.ts";

/** The keys of a row in lists. */
const ROW_KEYS = { rename: "F2", archive: "Delete" };

/** What people do with a session: behind its header's button, and at the pointer in lists, where keys do it, too. */
export function useSessionMenu(
  session: ChatSession | undefined,
  rename: () => void,
  { isRow = false } = {},
): MenuEntry[] {
  const { t } = useTranslation("chat");
  // The translation hook has run by now, so a session that comes or goes between renders doesn't
  // change the order of hooks.
  if (!session) return [];
  const pin = () => void togglePinned(session);
  // Without `isRow`, both shortcuts are undefined. In a row, an archived session still has F2 but
  // no Delete, as its last entry restores and carries no shortcut.
  const keys = isRow ? ROW_KEYS : undefined;
  return [
    { label: t("sessionMenu.rename", "重命名"), icon: <Pencil />, shortcut: keys?.rename, onSelect: rename },
    session.is_pinned
      ? { label: t("sessionMenu.unpin", "取消置顶"), icon: <PinOff />, onSelect: pin }
      : { label: t("sessionMenu.pin", "置顶"), icon: <Pin />, onSelect: pin },
    (session.message_count ?? 0) > 0 && {
      label: t("session.forkSession", "分叉对话"),
      icon: <GitFork />,
      onSelect: () => void forkSession(session.space_id, session.id),
    },
    Boolean(session.forked_from_id) && {
      label: t("session.unforkSession", "弹出为独立对话"),
      icon: <Unlink />,
      onSelect: () => void unforkSession(session.space_id, session.id),
    },
    "separator",
    session.status === "archived"
      ? {
          label: t("session.restoreArchivedAction", "恢复"),
          icon: <ArchiveRestore />,
          onSelect: () => void restoreWithNotice(session.space_id, session.id),
        }
      : {
          label: t("sessionMenu.archive", "归档"),
          icon: <Archive />,
          shortcut: keys?.archive,
          onSelect: () => void archiveSessionWithUndo(session),
        },
  ];
}
