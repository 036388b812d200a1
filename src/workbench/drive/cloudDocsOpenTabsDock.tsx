/*
 * Draws the open tabs of one scope as a foldable list, headed by a row for the library itself. The
 * outer component reads the scope to decide whether there is anything to show, and the inner one
 * reads it again to draw the rows. Pressing a row writes the active key to the tabs store, and the
 * new value comes back through the scope to mark that row; a null key stands for the library.
 */
import { Cloud, X } from "lucide-react";
import { useEffect, useRef } from "react";
import { useTranslation } from "react-i18next";
import { useSpaceContextTabsStore, useTabScope } from "#src/shell/useSpaceContextTabsStore.ts";
import { IconButton } from "#src/ui/button.tsx";
import { SidebarDock } from "#src/ui/sidebarDock.tsx";
import { SidebarRow } from "#src/ui/sidebarRow.tsx";
import { closeTabs } from "../canvas/tabCommands.ts";
import { currentItem, iconOf, labelOf } from "../canvas/tabLook.tsx";

/** What is open in Drive, where there is something besides the library. */
export function CloudDocsOpenTabsDock({ tabScopeKey }: { tabScopeKey: string }) {
  const { t } = useTranslation("sidebar");
  const { order } = useTabScope(tabScopeKey);
  if (order.length === 0) return null;
  return (
    <SidebarDock
      label={t("cloudDocs.openTabs.label", "当前打开")}
      count={t("cloudDocs.openTabs.count", "{{count}}", { count: order.length })}
      foldedKey="drive-open-tabs-collapsed"
      className="max-h-[40%]"
    >
      <OpenTabs tabScopeKey={tabScopeKey} />
    </SidebarDock>
  );
}

function OpenTabs({ tabScopeKey }: { tabScopeKey: string }) {
  const { t } = useTranslation("sidebar");
  const { order, items, activeKey } = useTabScope(tabScopeKey);
  const list = useRef<HTMLDivElement>(null);
  // Runs when another tab becomes active or the number of tabs changes, so that the current row is
  // not left outside the scrolled part. With "nearest" a row that is already visible does not
  // move.
  useEffect(() => {
    list.current?.querySelector("[aria-current]")?.scrollIntoView({ block: "nearest" });
  }, [activeKey, order.length]);
  const context = { spaceId: null, tabScopeKey };
  const show = (tabKey: string | null) =>
    useSpaceContextTabsStore.getState().setActiveKey(tabScopeKey, tabKey);
  return (
    <div ref={list}>
      <SidebarRow
        label={t("rail.domains.cloud-docs", "云文档")}
        leading={<Cloud />}
        active={activeKey === null}
        onClick={() => show(null)}
      />
      {order.map((tabKey) => {
        // A key in the order may have no item to draw; it is passed over instead of breaking the
        // list.
        const item = items[tabKey] && currentItem(items[tabKey], context);
        if (!item) return null;
        const title = labelOf(item);
        return (
          <SidebarRow
            key={tabKey}
            label={title}
            leading={iconOf(item)}
            active={tabKey === activeKey}
            onClick={() => show(tabKey)}
            actions={
              <IconButton
                size="small"
                label={t("cloudDocs.openTabs.close", "关闭 {{title}}", { title })}
                onClick={() => void closeTabs([tabKey], context)}
              >
                <X size={14} />
              </IconButton>
            }
          />
        );
      })}
    </div>
  );
}
