import { X } from "lucide-react";
import { useLayoutEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import type { ContextTabItem, TabContext } from "#src/shell/contextRegistry.ts";
import { isUnsaved } from "#src/shell/unsavedResources.ts";
import { type TabScope, useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { Menu, MenuContent, MenuItem, MenuTrigger } from "#src/ui/menu.tsx";
import { onMiddleClick } from "#src/ui/middleClick.ts";
import { closeTabs, goIntoActiveTab } from "./tabCommands.ts";
import { currentItem, iconOf, labelOf } from "./tabLook.tsx";

interface TabOverflowMenuProps {
  tabKeys: readonly string[];
  scope: TabScope;
  context: TabContext;
}

/** The tabs for which the strip has no room: to be shown, or closed one after the other. */
export function TabOverflowMenu({ tabKeys, scope, context }: TabOverflowMenuProps) {
  const { t } = useTranslation("context");
  const [isOpen, setOpen] = useState(false);
  const hasChosen = useRef(false);
  const items = tabKeys.flatMap((key) => (scope.items[key] ? [currentItem(scope.items[key], context)] : []));
  return (
    <Menu open={isOpen} onOpenChange={setOpen}>
      <MenuTrigger>
        <IconButton
          label={t("tab.overflow.open", { count: items.length, defaultValue: "查看隐藏的 {{count}} 个标签" })}
          className="w-auto px-1.5 text-sm tabular-nums"
        >
          +{items.length}
        </IconButton>
      </MenuTrigger>
      <MenuContent
        align="end"
        onCloseAutoFocus={(event) => {
          if (!hasChosen.current) return;
          hasChosen.current = false;
          // as by a press on the tab itself, one types on there
          event.preventDefault();
          goIntoActiveTab(context.tabScopeKey, 0);
        }}
      >
        {items.map((item) => (
          <Row
            key={item.tabKey}
            item={item}
            isActive={item.tabKey === scope.activeKey}
            onSelect={() => {
              hasChosen.current = true;
              useSpaceContextTabsStore.getState().setActiveKey(context.tabScopeKey, item.tabKey);
            }}
            onClose={() => {
              // the question about its changes needs the place
              if (isUnsaved(item.tabKey)) setOpen(false);
              void closeTabs([item.tabKey], context);
            }}
          />
        ))}
      </MenuContent>
    </Menu>
  );
}

interface RowProps {
  item: ContextTabItem;
  isActive: boolean;
  onSelect: () => void;
  onClose: () => void;
}

function Row({ item, isActive, onSelect, onClose }: RowProps) {
  const { t } = useTranslation("context");
  const label = labelOf(item);
  return (
    <MenuItem
      icon={iconOf(item)}
      title={label}
      onSelect={onSelect}
      onKeyDown={({ key }) => key === "Delete" && onClose()}
      {...onMiddleClick(onClose)}
      className={cx("group/row", isActive && "font-semibold")}
      suffix={
        <button
          type="button"
          // at the keyboard and for screen readers there is Delete
          aria-hidden
          tabIndex={-1}
          title={t("tab.menu.close", "关闭标签")}
          // the row would take the press for its own
          onPointerDown={(event) => event.stopPropagation()}
          onPointerUp={(event) => event.stopPropagation()}
          onClick={(event) => {
            event.stopPropagation();
            onClose();
          }}
          className="flex size-5 items-center justify-center rounded-[4px] group-not-data-highlighted/row:opacity-0 hover:bg-selected"
        >
          <X size={14} aria-hidden />
        </button>
      }
    >
      {label}
    </MenuItem>
  );
}

/** Keeps the active tab in sight, and tells which others have no room. Where the strip goes on, it fades. */
export function useTabOverflow(
  strip: { readonly current: HTMLElement | null },
  scope: TabScope,
  activeKey: string | null,
): readonly string[] {
  const [hidden, setHidden] = useState<readonly string[]>([]);
  useLayoutEffect(() => {
    const box = strip.current;
    if (!box) return;
    const look = () => {
      const { scrollLeft, clientWidth, scrollWidth } = box;
      box.toggleAttribute("data-more-left", scrollLeft > 0);
      box.toggleAttribute("data-more-right", scrollLeft + clientWidth < scrollWidth - 1);
      const keys = tabsBeyondEdges(box);
      setHidden((before) => (before.join("\n") === keys.join("\n") ? before : keys));
    };
    const active = box.querySelector("[role=tab][aria-selected=true]")?.parentElement;
    const showActive = () => {
      active?.scrollIntoView({ inline: "nearest" });
      look();
    };
    showActive();
    const observer = new ResizeObserver(showActive);
    observer.observe(box);
    // it grows with the mark of unsaved work, and those before it push it along when their icons have loaded
    for (const tab of box.querySelectorAll("[data-tab-key]")) observer.observe(tab);
    box.addEventListener("scroll", look);
    return () => {
      observer.disconnect();
      box.removeEventListener("scroll", look);
    };
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- they decide which tab that is, and how much room all need
  }, [strip, scope, activeKey]);
  return hidden;
}

function tabsBeyondEdges(strip: HTMLElement): string[] {
  const edges = strip.getBoundingClientRect();
  const tabs = [...strip.querySelectorAll<HTMLElement>("[data-tab-key]")];
  const hidden = tabs.filter((tab) => {
    // one that is cut off a little is still there to be pressed
    const { left, width } = tab.getBoundingClientRect();
    const middle = left + width / 2;
    return middle < edges.left || middle > edges.right;
  });
  return hidden.map((tab) => tab.dataset["tabKey"]!);
}
