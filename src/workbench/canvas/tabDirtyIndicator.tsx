import { useTranslation } from "react-i18next";
import { type ContextTabItem, contextRegistry } from "#src/shell/contextRegistry.ts";
import { useSaveStatus } from "#src/shell/unsavedResources.ts";
import { cx } from "#src/ui/className.ts";
import { Spinner } from "#src/ui/progress.tsx";

export interface TabDirtyIndicatorProps {
  tab: ContextTabItem;
  isActive: boolean;
}

/** Whether the work in a tab is saved. Under the pointer it gives way to the closing cross, but for a failure. */
export function TabDirtyIndicator({ tab, isActive }: TabDirtyIndicatorProps) {
  const { t } = useTranslation("context");
  const { holds } = contextRegistry.getHandler(tab.type) ?? {};
  const status = useSaveStatus(tab.tabKey, (resource) => holds?.(tab, resource) ?? false);
  if (!status) return null;
  const title = {
    dirty: t("tab.dirtyIndicator.dirty", "有未保存改动"),
    saving: t("tab.dirtyIndicator.saving", "正在保存…"),
    error: t("tab.dirtyIndicator.error", "保存失败"),
  }[status];
  return (
    <span
      role="img"
      aria-label={title}
      title={title}
      data-tab-dirty-indicator={status}
      className={cx(
        "flex shrink-0 items-center",
        isActive && "mr-4",
        // beside the cross, over the end of the name
        !isActive && (status === "error" ? "group-hover/tab:-translate-x-4" : "group-hover/tab:opacity-0"),
      )}
    >
      {status === "saving" ? (
        <Spinner size={14} />
      ) : (
        <span className={cx("size-2 rounded-full", status === "error" ? "bg-danger" : "bg-muted")} />
      )}
    </span>
  );
}
