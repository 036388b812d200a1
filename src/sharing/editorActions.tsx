import { MessageSquareShare, MessageSquareText, Pencil, Share2, Trash2 } from "lucide-react";
import { use } from "react";
import { useTranslation } from "react-i18next";
import type { RESOURCE_TRASH } from "#protocol/api/resource.ts";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { mentionTab } from "#src/opening/injectContext.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { PanePlace } from "#src/shell/panePlace.ts";
import { tabScope } from "#src/shell/useSpaceContextTabsStore.ts";
import { IconButton } from "#src/ui/button.tsx";
import type { MenuEntry } from "#src/ui/menuEntries.tsx";
import { MoreMenu } from "#src/ui/moreMenu.tsx";
import { openShareDialog } from "./shareDialogHost.tsx";
import { othersThan, type Participant, PresenceAvatars } from "./presenceAvatars.tsx";
import { trashFromEditor } from "./trashFromEditor.ts";

export interface EditorActionsProps {
  type: keyof typeof RESOURCE_TRASH;
  id: string;
  title: string;
  /** The organisation's id; nothing until it is known. */
  organizationId: string | undefined;
  /** The others who have the document open. */
  people: readonly Participant[];
  comments?: { isOpen: boolean; onToggle(): void };
  /** The editor's own, between those that all editors have. */
  entries: readonly MenuEntry[];
  /** Leads to the field with the name; left out for whoever may not change it. */
  onRename?: (() => void) | undefined;
  /** Whether this person manages the document: only managers share and trash it. */
  canManage?: boolean;
}

/** The right end of every editor's bar, so that people find the same things at the same place. */
export function EditorActions({
  type,
  id,
  title,
  organizationId,
  people,
  comments,
  entries,
  onRename,
  canManage = false,
}: EditorActionsProps) {
  const { t } = useTranslation("context");
  const place = use(PanePlace);
  const user = useAuthStore((state) => state.user);
  const self = user && { id: user.id, name: user.nickname || user.username, avatar: user.avatar };
  const others = othersThan(self, people);
  const mention = () => {
    const tab = place && tabScope(place.tabScopeKey).items[contextRegistry.buildTabKey(type, id)];
    if (tab) mentionTab(tab, place);
  };
  return (
    <div className="flex shrink-0 items-center gap-0.5">
      {others.length > 0 && <PresenceAvatars peers={others} self={self} isOnline className="mr-1" />}
      {comments && (
        <IconButton
          label={t("editorActions.comments", "评论")}
          pressed={comments.isOpen}
          onClick={comments.onToggle}
        >
          <MessageSquareText size={16} />
        </IconButton>
      )}
      {place && (
        <IconButton label={t("tab.menu.addToChat", "添加到对话")} onClick={mention}>
          <MessageSquareShare size={16} />
        </IconButton>
      )}
      {organizationId && (
        <IconButton
          label={t("editorActions.share", "分享")}
          onClick={() =>
            openShareDialog({
              resourceType: type,
              resourceId: id,
              resourceTitle: title,
              organizationId,
              canManage,
            })
          }
        >
          <Share2 size={16} />
        </IconButton>
      )}
      <MoreMenu
        entries={[
          onRename && {
            label: t("editorActions.rename", "重命名"),
            icon: <Pencil size={16} />,
            onSelect: onRename,
          },
          ...entries,
          "separator",
          canManage && {
            label: t("editorActions.trash", "移到回收站"),
            icon: <Trash2 size={16} />,
            danger: true,
            onSelect: () => void trashFromEditor(type, id),
          },
        ]}
      />
    </div>
  );
}
