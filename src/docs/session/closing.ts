import i18n from "#src/services/i18n.ts";
import type { ContextTabItem } from "#src/shell/contextRegistry.ts";
import { discardResource, listUnsavedResources, saveResource } from "#src/shell/unsavedResources.ts";
import { useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { toast } from "#src/ui/toast.tsx";

/**
 * What would be lost of a document, only where words are in danger: what the server lacks normally waits on this
 * computer's disk.
 */
const findUnsaved = (documentId: string) =>
  listUnsavedResources().find(({ type, id }) => type === "kivdoc" && id === documentId);

/** Saves a document, and answers whether everything is on the server. */
async function saveDocument(documentId: string): Promise<boolean> {
  const unsaved = findUnsaved(documentId);
  return !unsaved || (await saveResource(unsaved)).isSaved;
}

export type CloseChoice = "cancel" | "discard" | "save";

async function confirmDocumentClose(name: string): Promise<CloseChoice> {
  return (await import("./closeConfirm.tsx")).requestKivdocCloseConfirm(name);
}

/** Asks the person where unsaved words would go with the document's last tab. */
export async function mayCloseDocument({ id, tabKey, title = "" }: ContextTabItem): Promise<boolean> {
  const { scopes } = useSpaceContextTabsStore.getState();
  const isElsewhere = Object.values(scopes).filter(({ items }) => items[tabKey]).length > 1;
  const unsaved = findUnsaved(id);
  if (!unsaved || isElsewhere) return true;
  const choice = await confirmDocumentClose(unsaved.title || title);
  if (choice === "discard") await discardResource(unsaved);
  if (choice !== "save") return choice === "discard";
  if (await saveDocument(id)) return true;
  toast.error(
    i18n.t(
      "kivdoc:closeConfirm.saveFailedDesc",
      '文档未能保存到服务器，标签已保留。请检查网络后重试，或选择"放弃修改"关闭。',
    ),
    { title: i18n.t("kivdoc:closeConfirm.saveFailedTitle", "保存失败") },
  );
  return false;
}
