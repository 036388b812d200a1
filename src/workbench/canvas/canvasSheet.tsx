import { PanelsTopLeft } from "lucide-react";
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import type { TabContext } from "#src/shell/contextRegistry.ts";
import { useTabScope } from "#src/shell/useSpaceContextTabsStore.ts";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import type { CanvasHome } from "./canvasHome.tsx";
import { FileDropArea } from "./droppedFiles.tsx";
import { useNewTabEntries } from "./newTabMenu.tsx";
import { Panes } from "./panes.tsx";
import { TabStrip } from "./tabStrip.tsx";

export interface CanvasSheetProps extends TabContext {
  /** Out of sight it stays as it is: editors, terminals and pages live on behind it. */
  isInSight: boolean;
  home?: CanvasHome;
  /** At the right end of the strip. */
  children?: ReactNode;
}

/** The files and everything else that people and agents have open beside a conversation. */
export function CanvasSheet({ spaceId, tabScopeKey, isInSight, home, children }: CanvasSheetProps) {
  const scope = useTabScope(tabScopeKey);
  const context = { spaceId, tabScopeKey };
  // what an agent opened in the background is there to be looked at
  const activeKey = scope.activeKey ?? (home ? null : scope.order[0]) ?? null;
  return (
    <FileDropArea scopeKey={tabScopeKey}>
      <TabStrip context={context} scope={scope} activeKey={activeKey} home={home}>
        {children}
      </TabStrip>
      {home ? (
        <div hidden={activeKey !== null} className="flex min-h-0 flex-1 flex-col [&[hidden]]:hidden">
          {home.content}
        </div>
      ) : (
        activeKey === null && <NoTabs context={context} />
      )}
      <Panes context={context} scope={scope} activeKey={activeKey} isInSight={isInSight} />
    </FileDropArea>
  );
}

function NoTabs({ context }: { context: TabContext }) {
  const { t } = useTranslation("context");
  const entries = useNewTabEntries(context);
  return (
    <EmptyState
      className="m-auto"
      icon={<PanelsTopLeft size={28} strokeWidth={1.5} aria-hidden />}
      title={t("canvasRail.noTabs", "没有打开的内容")}
      description={t("canvasRail.noTabsHint", "Agent 处理的文件和你打开的文件会显示在这里。")}
      action={
        <div className="flex flex-col gap-1">
          {entries.map(({ label, icon, onSelect }) => (
            <Button key={label} icon={icon} onClick={onSelect} className="justify-start [&_svg]:size-4">
              {label}
            </Button>
          ))}
        </div>
      }
    />
  );
}
