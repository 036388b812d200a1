/*
 * Builds the menu for one library entry or for several that are chosen together. The hook takes
 * what the surrounding list can do and returns a function that turns the entries concerned into an
 * array of menu entries, in the order in which they appear. What doesn't apply leaves a falsy
 * value in its place instead of an entry. Opening, renaming, moving and trashing go back to the
 * caller through its actions, while adding to a chat, sharing, sending, pinning and dismissing are
 * started from here.
 */
import {
  Eye,
  FolderInput,
  FolderOpen,
  MessageSquareShare,
  PencilLine,
  Pin,
  PinOff,
  Send,
  Share2,
  Trash2,
  X,
} from "lucide-react";
import { useTranslation } from "react-i18next";
import type { ContextItem } from "#protocol/api/resource.ts";
import { canBeSent, openSendResourceTo } from "#src/im/sendToHost.tsx";
import { openShareDialog, type SharedResource } from "#src/sharing/shareDialogHost.tsx";
import type { MenuEntry } from "#src/ui/menuEntries.tsx";
import { addItemToChat } from "./addToChat.ts";
import { canBeRenamed, canBeTrashed, type Entry } from "./entries.ts";
import { dismissSharedResourcePlacement, isPinned, togglePin } from "./entryActions.ts";

export interface EntryMenuActions {
  tabScopeKey: string;
  onOpen: (entry: Entry) => void;
  /** Begins to rename an entry. Without it names can't be written where the menu opens. */
  onRename?: (entry: Entry) => void;
  /** Moves entries. Without it there are no folders to choose from, or they can't go into another one. */
  onMove?: ((entries: readonly Entry[]) => void) | undefined;
  onTrash: (entries: readonly Entry[]) => void;
}

/** What can be done with an entry, or with all that are chosen. */
export function useResourceContextMenu(
  actions: EntryMenuActions,
): (entries: readonly Entry[]) => MenuEntry[] {
  const { t } = useTranslation(["context", "kivchat"]);
  const { tabScopeKey, onMove, onRename } = actions;
  return (entries) => {
    const [first] = entries;
    if (!first) return [];
    // Set for a single entry alone, so with two or more chosen all that reads `alone` or `item`
    // drops out, and only moving and trashing can remain. For one folder `alone` is set and `item`
    // is not, which leaves out chat, sharing and sending.
    const alone = entries.length === 1 ? first : undefined;
    const item = alone?.kind === "item" ? alone.item : undefined;
    return [
      alone && {
        label: t("library.open", "打开"),
        icon: item ? <Eye /> : <FolderOpen />,
        onSelect: () => actions.onOpen(alone),
      },
      item && {
        label: t("tab.menu.addToChat", "添加到对话"),
        icon: <MessageSquareShare />,
        onSelect: () => void addItemToChat(item, tabScopeKey),
      },
      item && {
        label: t("library.share", "分享…"),
        icon: <Share2 />,
        onSelect: () => openShareDialog(sharedItem(item)),
      },
      item &&
        canBeSent(item.item_type) && {
          label: t("kivchat:shareToConversation", "分享到会话"),
          icon: <Send />,
          onSelect: () => openSendResourceTo(sharedItem(item)),
        },
      "separator",
      // others' things would be pinned for them
      alone &&
        !item?.shared_by &&
        canBeRenamed(alone) && {
          label: isPinned(alone) ? t("library.unpin", "取消置顶") : t("library.pin", "置顶"),
          icon: isPinned(alone) ? <PinOff /> : <Pin />,
          onSelect: () => void togglePin(alone),
        },
      alone &&
        onRename &&
        canBeRenamed(alone) && {
          label: t("home.rename", "重命名"),
          icon: <PencilLine />,
          shortcut: "F2",
          onSelect: () => onRename(alone),
        },
      onMove && {
        label: t("sidebar.moveToCollectionTitle", "移动到..."),
        icon: <FolderInput />,
        // Hands on the whole choice. Whoever passes `onMove` has to have checked that each of the
        // entries may be moved.
        onSelect: () => onMove(entries),
      },
      "separator",
      item?.shared_by && {
        label: t("library.dismiss", "从云盘移除"),
        icon: <X />,
        onSelect: () => void dismissSharedResourcePlacement(item),
      },
      entries.every(canBeTrashed) && {
        label: t("library.toTrash", "移到回收站"),
        icon: <Trash2 />,
        shortcut: "Delete",
        danger: true,
        // One entry that can't be trashed takes this away for the whole choice. The list can't be
        // empty here, where `every` would be true for nothing.
        onSelect: () => actions.onTrash(entries),
      },
    ];
  };
}

/**
 * What both the share dialog and the sending need of an item. Any role but "manager", or none,
 * gives `canManage` false.
 */
const sharedItem = (item: ContextItem): SharedResource => ({
  resourceType: item.item_type,
  resourceId: item.resource_id,
  resourceTitle: item.title,
  organizationId: item.organization_id,
  canManage: item.current_user_role === "manager",
});
