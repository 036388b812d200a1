/*
 * Fills a pane with a message, a button to try again and, where it applies, one that closes the
 * tab. To decide on the latter it builds the tab's key from type and id and looks it up in the tab
 * scope that the PanePlace context names.
 */
import { type ReactNode, use } from "react";
import { useTranslation } from "react-i18next";
import { closeContextTab } from "#src/shell/closeContextTab.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { PanePlace } from "#src/shell/panePlace.ts";
import { useTabScope } from "#src/shell/useSpaceContextTabsStore.ts";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";

interface UnopenedResourceProps {
  type: string;
  id: string;
  title: ReactNode;
  description?: ReactNode;
  onRetry: () => void;
}

/** Stands in place of a resource that has gone or can't be loaded now. Its tab, if it has one, can be closed here. */
export function UnopenedResource({ type, id, title, description, onRetry }: UnopenedResourceProps) {
  const { t } = useTranslation("context");
  const place = use(PanePlace);
  const tabKey = contextRegistry.buildTabKey(type, id);
  // Hooks must run on every render, so without a place this still asks for a scope, by a fallback
  // key. The close button tests place as well, because closeContextTab needs it.
  const isInTab = useTabScope(place?.tabScopeKey ?? "").items[tabKey] !== undefined;
  return (
    <EmptyState
      className="m-auto"
      icon="file"
      title={title}
      description={description}
      action={
        <div className="flex gap-2">
          <Button onClick={onRetry}>{t("tabError.retry", "重试")}</Button>
          {place && isInTab && (
            <Button onClick={() => void closeContextTab(tabKey, place)}>
              {t("tabError.close", "关闭标签")}
            </Button>
          )}
        </div>
      }
    />
  );
}
