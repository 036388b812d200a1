/*
 * Builds the menu of a session from its state and carries out what is chosen. useSessionMenu reads
 * whether the session can be shared or is nested, then lists the entries in a fixed order; a
 * condition that fails leaves false in its place. Most entries hand over to session actions, while
 * the new title and the copied reference go through the two helpers below.
 */
import {
  Archive,
  ArchiveRestore,
  GitFork,
  Link2,
  Pencil,
  Pin,
  PinOff,
  Sparkles,
  Unlink,
  UserRoundPlus,
} from "lucide-react";
import { useTranslation } from "react-i18next";
import type { ChatSession } from "#protocol/api/chat.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { conversationReferenceForSession } from "#src/chat/runtime/conversationReference.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { copyText } from "#src/ui/copy.tsx";
import type { MenuEntry } from "#src/ui/menuEntries.tsx";
import { toast } from "#src/ui/toast.tsx";
import { archiveSessionWithUndo, restoreWithNotice } from "../archiveWithUndo.tsx";
import { regenerateTitle } from "../sessionActions.ts";
import { forkSession, unforkSession } from "../forkSession.ts";
import { togglePinned } from "./pinWithNotice.ts";
import { openShareSession, useCanShareSession } from "../shareSession.tsx";

/** The keys of a row in lists. */
const ROW_KEYS = { rename: "F2", archive: "Delete" };

/** What people do with a session: behind its header's button, and at the pointer in lists, where keys do it, too. */
export function useSessionMenu(
  session: ChatSession | undefined,
  rename: () => void,
  { isRow = false } = {},
): MenuEntry[] {
  const { t } = useTranslation("chat");
  const canShare = useCanShareSession(session);
  // below its first conversation it has no place among the pinned ones
  const isNested = useChatStore(({ getSessionById }) =>
    Boolean(getSessionById(session?.forked_from_id ?? "")),
  );
  // The hooks above have to run first, since React needs the same ones at each render; without a
  // session the menu is then empty.
  if (!session) return [];
  // One callback serves both pin entries, as it toggles and the label alone depends on is_pinned.
  const pin = () => void togglePinned(session);
  // These are labels only: in a row, handleKey of SessionRow acts on F2 and Delete, so both places
  // must change together. Elsewhere no shortcut is shown.
  const keys = isRow ? ROW_KEYS : undefined;
  return [
    { label: t("sessionMenu.rename", "重命名"), icon: <Pencil />, shortcut: keys?.rename, onSelect: rename },
    (session.message_count ?? 0) > 0 && {
      label: t("session.regenerateTitle", "重新生成标题"),
      icon: <Sparkles />,
      // A missing message_count counts as 0, which hides this entry as well as forking and
      // copying.
      onSelect: () => void nameAnew(session.id),
    },
    !isNested &&
      (session.is_pinned
        ? { label: t("sessionMenu.unpin", "取消置顶"), icon: <PinOff />, onSelect: pin }
        : { label: t("sessionMenu.pin", "置顶"), icon: <Pin />, onSelect: pin }),
    (session.message_count ?? 0) > 0 && {
      label: t("session.forkSession", "分叉对话"),
      icon: <GitFork />,
      onSelect: () => void forkSession(session.space_id, session.id),
    },
    Boolean(session.forked_from_id) && {
      label: t("session.unforkSession", "弹出为独立对话"),
      icon: <Unlink />,
      // This asks for the id alone, not for isNested: a fork whose origin isn't in the store can
      // be both pinned and detached.
      onSelect: () => void unforkSession(session.space_id, session.id),
    },
    (session.message_count ?? 0) > 0 && {
      label: t("session.copyReference", "复制引用"),
      icon: <Link2 />,
      onSelect: () => void copyReference(session),
    },
    canShare && {
      label: t("session.share", "共享给同事…"),
      icon: <UserRoundPlus />,
      onSelect: () => openShareSession(session),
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
          // Takes the whole session, where restoring takes its two ids.
          onSelect: () => void archiveSessionWithUndo(session),
        },
  ];
}

/**
 * The menu doesn't wait for the result, so a failure has to be caught and told here.
 */
async function nameAnew(sessionId: string): Promise<void> {
  try {
    await regenerateTitle(sessionId);
  } catch (error) {
    toast.error(failureText(error, i18n.t("chat:session.renameFailed", "重命名失败，请重试")));
  }
}

/** Pasted into another conversation, its agent can read this one. */
async function copyReference(session: ChatSession): Promise<void> {
  const { organization_id: organizationId, workspace_id, space_id } = session;
  // The workspace's id goes first: "w" and "s" give "w", null and "s" give "s".
  const spaceId = workspace_id ?? space_id;
  // The stores are read once, at the click. Where an organization or space isn't found, its name
  // stays undefined and the id still goes along.
  const organization = useOrganizationStore.getState().organizations.find(({ id }) => id === organizationId);
  const space = useSpaceStore.getState().spaces.find(({ id }) => id === spaceId);
  const place = { organizationId, organizationName: organization?.name, spaceId, spaceName: space?.name };
  await copyText(conversationReferenceForSession(session, place), {
    done: i18n.t("chat:session.referenceCopied", "引用已复制，可粘贴到另一段对话中"),
  });
}
