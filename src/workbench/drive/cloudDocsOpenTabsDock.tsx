import { ChevronDown, Cloud, X } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { keepInWindow, readFromWindow } from "#src/services/windowMemory.ts";
import { useSpaceContextTabsStore, useTabScope } from "#src/shell/useSpaceContextTabsStore.ts";
import { IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { SidebarRow } from "#src/ui/sidebarRow.tsx";
import { closeTabs } from "../canvas/tabCommands.ts";
import { currentItem, iconOf, labelOf } from "../canvas/tabLook.tsx";

const COLLAPSED = "drive-open-tabs-collapsed";

/** What is open in Drive, where there is something besides the library. */
export function CloudDocsOpenTabsDock({ tabScopeKey }: { tabScopeKey: string }) {
  const { t } = useTranslation("sidebar");
  const { order, items, activeKey } = useTabScope(tabScopeKey);
  const [isOpen, setOpen] = useState(() => readFromWindow(COLLAPSED) !== true);
  const list = useRef<HTMLDivElement>(null);
  useEffect(() => {
    list.current?.querySelector("[aria-current]")?.scrollIntoView({ block: "nearest" });
  }, [activeKey, isOpen, order.length]);
  if (order.length === 0) return null;
  const context = { spaceId: null, tabScopeKey };
  const show = (tabKey: string | null) =>
    useSpaceContextTabsStore.getState().setActiveKey(tabScopeKey, tabKey);
  return (
    <section className="flex max-h-[40%] shrink-0 flex-col px-2 pt-1 pb-2">
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={() => {
          setOpen(!isOpen);
          keepInWindow(COLLAPSED, isOpen);
        }}
        className="flex h-7 shrink-0 items-center gap-1 rounded-control px-2 text-left text-xs font-semibold text-muted hover:bg-hover"
      >
        {t("cloudDocs.openTabs.label", "当前打开")}
        <span className="flex-1 tabular-nums">
          {t("cloudDocs.openTabs.count", "{{count}}", { count: order.length })}
        </span>
        <ChevronDown
          size={14}
          aria-hidden
          className={cx("transition-[rotate] duration-(--motion-fast)", !isOpen && "rotate-180")}
        />
      </button>
      {isOpen && (
        <div ref={list} className="min-h-0 overflow-y-auto">
          <SidebarRow
            label={t("rail.domains.cloud-docs", "云文档")}
            leading={<Cloud />}
            active={activeKey === null}
            onClick={() => show(null)}
          />
          {order.map((tabKey) => {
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
      )}
    </section>
  );
}
