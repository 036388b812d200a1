import { PanelsTopLeft } from "lucide-react";
import { type ReactNode, useEffect } from "react";
import { useTranslation } from "react-i18next";
import type { TabContext } from "#src/shell/contextRegistry.ts";
import { reopenClosedTab } from "#src/shell/recentlyClosedTabs.ts";
import { tabScope, useTabScope } from "#src/shell/useSpaceContextTabsStore.ts";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { registerShortcuts } from "#src/ui/shortcuts.ts";
import { Panes } from "./panes.tsx";
import { canOpenFiles, closeTabs, openChosenFile, stepThroughTabs } from "./tabCommands.ts";
import { TabStrip } from "./tabStrip.tsx";

export interface CanvasSheetProps extends TabContext {
  spaceId: string;
  /** At the right end of the strip. */
  children?: ReactNode;
}

/** The files and everything else that people and agents have open beside a conversation. */
export function CanvasSheet({ spaceId, tabScopeKey, children }: CanvasSheetProps) {
  const scope = useTabScope(tabScopeKey);
  const context = { spaceId, tabScopeKey };
  // what an agent opened in the background is there to be looked at
  const activeKey = scope.activeKey ?? scope.order[0] ?? null;
  useTabKeys(spaceId, tabScopeKey);
  return (
    <>
      <TabStrip context={context} scope={scope} activeKey={activeKey}>
        {children}
      </TabStrip>
      {activeKey ? (
        <Panes scopeKey={tabScopeKey} spaceId={spaceId} scope={scope} activeKey={activeKey} />
      ) : (
        <NoTabs context={context} />
      )}
    </>
  );
}

function NoTabs({ context }: { context: TabContext }) {
  const { t } = useTranslation("context");
  return (
    <EmptyState
      className="m-auto"
      icon={<PanelsTopLeft size={28} strokeWidth={1.5} aria-hidden />}
      title={t("canvasRail.noTabs", "没有打开的内容")}
      description={t("canvasRail.noTabsHint", "Agent 处理的文件和你打开的文件会显示在这里。")}
      action={
        canOpenFiles() && (
          <Button onClick={() => void openChosenFile(context)}>{t("tab.openFile", "打开文件…")}</Button>
        )
      }
    />
  );
}

/** The keys for tabs, as people know them from browsers and editors. */
function useTabKeys(spaceId: string, tabScopeKey: string): void {
  const { t } = useTranslation("context");
  useEffect(() => {
    const context = { spaceId, tabScopeKey };
    const closeActive = () => {
      const { activeKey, order } = tabScope(tabScopeKey);
      const tabKey = activeKey ?? order[0];
      if (tabKey) void closeTabs([tabKey], context);
    };
    return registerShortcuts([
      { id: "tabs.close", keys: "Mod+W", label: () => t("tab.menu.close", "关闭标签"), run: closeActive },
      {
        id: "tabs.reopen",
        keys: "Mod+Shift+T",
        label: () => t("tab.menu.reopenClosedTab", "恢复关闭的标签"),
        run: () => reopenClosedTab(tabScopeKey),
      },
      {
        id: "tabs.open",
        keys: "Mod+O",
        label: () => t("tab.openFile", "打开文件…"),
        run: () => void openChosenFile(context),
        isEnabled: canOpenFiles,
      },
      { id: "tabs.next", keys: ["Ctrl+Tab", "Ctrl+PageDown"], run: () => stepThroughTabs(tabScopeKey, 1) },
      {
        id: "tabs.previous",
        keys: ["Ctrl+Shift+Tab", "Ctrl+PageUp"],
        run: () => stepThroughTabs(tabScopeKey, -1),
      },
    ]);
  }, [spaceId, tabScopeKey, t]);
}
