import type { ReactNode } from "react";
import type { TabContext } from "#src/shell/contextRegistry.ts";
import { shownKeyOf, useTabScope } from "#src/shell/useSpaceContextTabsStore.ts";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import type { CanvasHome } from "./canvasHome.tsx";
import { FileDropArea } from "./droppedFiles.tsx";
import { OpenedWords } from "./openedWords.tsx";
import { Panes } from "./panes.tsx";
import { TabStrip } from "./tabStrip.tsx";

const HomePage = late(async () => ({ default: (await import("../home/homePage.tsx")).HomePage }));

export interface CanvasSheetProps extends TabContext {
  /** Whether the sheet is in sight. Out of sight it stays as it is: editors, terminals and pages live on behind it. */
  isInSight: boolean;
  home?: CanvasHome;
  /** What stands at the right end of the strip. */
  children?: ReactNode;
}

/** The files and everything else that people and agents have open beside a conversation. */
export function CanvasSheet({ spaceId, tabScopeKey, isInSight, home, children }: CanvasSheetProps) {
  const scope = useTabScope(tabScopeKey);
  const context = { spaceId, tabScopeKey };
  const activeKey = shownKeyOf(scope, home !== undefined);
  return (
    <FileDropArea context={context}>
      {(!home?.isWholeAlone || scope.order.length > 0) && (
        <TabStrip context={context} scope={scope} activeKey={activeKey} home={home}>
          {children}
        </TabStrip>
      )}
      {home ? (
        <div hidden={activeKey !== null} className="flex min-h-0 flex-1 flex-col [&[hidden]]:hidden">
          {home.content}
        </div>
      ) : (
        activeKey === null && (
          <LateParts>
            <HomePage context={context} isInSight={isInSight} />
          </LateParts>
        )
      )}
      <Panes context={context} scope={scope} activeKey={activeKey} isInSight={isInSight} />
      <OpenedWords context={context} item={scope.items[activeKey ?? ""]} isInSight={isInSight} />
    </FileDropArea>
  );
}
