import { type ReactNode, useState } from "react";
import { useTranslation } from "react-i18next";
import { LayoutConstraints } from "#src/shell/constants.ts";
import { isSidebarHidden, useUIStore } from "#src/shell/useUIStore.ts";
import { ResizeHandle } from "#src/ui/resizeHandle.tsx";

/** The sidebar, as wide as the person likes it. What it holds isn't drawn anew while they drag its edge. */
export function SidebarColumn({ children }: { children: ReactNode }) {
  const { t } = useTranslation("sidebar");
  const { sidebarWidth, setSidebarWidth } = useUIStore();
  const isHidden = useUIStore(isSidebarHidden);
  const [dragged, setDragged] = useState<number | null>(null);
  const width = dragged ?? sidebarWidth;
  return (
    <aside
      data-sidebar=""
      hidden={isHidden}
      // in a narrow window it leaves room for the work
      style={{ width: `min(${width}px, max(${LayoutConstraints.sidebar.minWidth}px, 30vw))` }}
      className="@container/column relative flex shrink-0 flex-col [&[hidden]]:hidden"
    >
      {children}
      <ResizeHandle
        {...LayoutConstraints.sidebar}
        aria-label={t("sidebarWidth", "侧边栏宽度")}
        edge="right"
        width={width}
        onDrag={setDragged}
        onCommit={setSidebarWidth}
      />
    </aside>
  );
}
