import { useTranslation } from "react-i18next";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { useSaveStatus } from "#src/shell/unsavedResources.ts";

/** The mark of unsaved words, also of a file that doesn't show any more. */
export function UnsavedDot({ path }: { path: string }) {
  const { t } = useTranslation("context");
  const status = useSaveStatus(fileTabKey(path));
  if (!status) return null;
  const label = t("tab.dirtyIndicator.dirty", "有未保存改动");
  return (
    <span role="img" aria-label={label} title={label} className="size-2 shrink-0 rounded-full bg-muted" />
  );
}

/** The key under which an open file says whether it is saved. */
export const fileTabKey = (path: string) => contextRegistry.buildTabKey("file", path);
