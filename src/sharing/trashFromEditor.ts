import { RESOURCE_TRASH } from "#protocol/api/resource.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { toast } from "#src/ui/toast.tsx";

/** Puts what an editor shows into the trash. Its tabs close; one press brings all of it back. */
export async function trashFromEditor(type: keyof typeof RESOURCE_TRASH, id: string): Promise<void> {
  const tabKey = contextRegistry.buildTabKey(type, id)!;
  const { scopes, closeResourceTabEverywhere, openResourceTab } = useSpaceContextTabsStore.getState();
  const open = Object.entries(scopes).flatMap(([scopeKey, { items }]) => {
    const tab = items[tabKey];
    return tab ? [{ scopeKey, tab }] : [];
  });
  const restore = async () => {
    if (await restoreFromEditor(type, id))
      for (const { scopeKey, tab } of open) openResourceTab(scopeKey, tab);
  };
  try {
    await apiService.call(RESOURCE_TRASH[type].TRASH(id), { method: "POST" });
    closeResourceTabEverywhere(type, id);
    toast.success(i18n.t("context:editorActions.trashed", "已移到回收站"), {
      description: open[0]?.tab.title,
      action: { label: i18n.t("common:undo", "撤销"), onClick: () => void restore() },
    });
  } catch (error) {
    toast.error(failureText(error, i18n.t("context:editorActions.trashFailed", "无法移到回收站")));
  }
}

/** Takes a thing out of the trash. True when it is back; why not, the person is told here. */
export async function restoreFromEditor(type: keyof typeof RESOURCE_TRASH, id: string): Promise<boolean> {
  try {
    await apiService.call(RESOURCE_TRASH[type].RESTORE(id), { method: "POST" });
    return true;
  } catch (error) {
    toast.error(failureText(error, i18n.t("context:editorActions.restoreFailed", "无法从回收站恢复")));
    return false;
  }
}
