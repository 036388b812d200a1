/*
 * Covers the panes during a tab drag and turns the pointer's position into a split. TabDropZone
 * mounts the inner Zone only while the drag store holds a drag of its own scope, so the chosen
 * drop state starts empty with each mount. While the tab hovers, decideTabDrop picks a place,
 * which is kept as state for the box and the hint. Letting go decides once more, ends the drag and
 * asks the tab store to split.
 */
import { type DragEvent, useState } from "react";
import { useTranslation } from "react-i18next";
import { useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import type { Pane } from "#src/shell/splitLayout.ts";
import { decideTabDrop, type TabDrop } from "./tabDrop.ts";
import { endTabDrag, type TabDrag, useTabDragStore } from "./tabDrag.ts";

/** Lies over the panes while a tab is dragged: shows what letting it go would do, and does it. */
export function TabDropZone({ scopeKey, panes }: { scopeKey: string; panes: readonly Pane[] }) {
  const drag = useTabDragStore((state) => state.drag);
  return drag?.scopeKey === scopeKey ? <Zone {...drag} panes={panes} /> : null;
}

function Zone({ scopeKey, tabKey, isOverStrip, panes }: TabDrag & { panes: readonly Pane[] }) {
  const { t } = useTranslation("context");
  const [drop, setDrop] = useState<TabDrop>();
  // Gives the place as fractions of the zone, whatever its size: with left 200 and width 800, a
  // pointer at 400 gives x = 0.25.
  const decide = (event: DragEvent) => {
    const { left, top, width, height } = event.currentTarget.getBoundingClientRect();
    const [x, y] = [(event.clientX - left) / width, (event.clientY - top) / height];
    return decideTabDrop({ x, y, panes, draggedTabKey: tabKey });
  };
  const allow = (event: DragEvent) => {
    const next = decide(event);
    setDrop(next);
    // A browser lets an element take a drop only if its dragover was cancelled, so a blocked place
    // keeps its hint but refuses the drop.
    if (!next || "blocked" in next) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = "move";
  };
  const put = (event: DragEvent) => {
    event.preventDefault();
    const chosen = decide(event);
    // Comes before the checks, so that the drag also ends when nothing can be split.
    endTabDrag();
    if (!chosen || "blocked" in chosen) return;
    const { splitTab, setActiveKey } = useSpaceContextTabsStore.getState();
    if (splitTab(scopeKey, chosen.besideTabKey, tabKey, chosen.side, chosen.isAlongAll))
      setActiveKey(scopeKey, tabKey);
  };

  // The strip's hint goes first, as a drop found earlier over the panes may still be in state.
  const hint = () => {
    if (isOverStrip) return t("tab.restoreHint", "释放以解耦为独立标签");
    if (!drop) return undefined;
    if (!("blocked" in drop)) {
      const direction = t(`canvas.direction.${drop.side}`);
      return drop.isAlongAll
        ? t("canvas.dropDockHint", { direction, defaultValue: "释放后停靠到{{direction}}" })
        : t("canvas.dropCreateHint", { direction, defaultValue: "释放后在{{direction}}并排" });
    }
    if (drop.blocked === "self")
      return t("canvas.createGroupBlockedSelf", "不能用当前标签创建分屏，请拖拽另一个标签。");
    if (drop.blocked === "full")
      return t("canvas.dropBlockedGroupFull", "这个并排组已经有 3 个内容，请先移出一个。");
    return t("canvas.dropMoveToEdge", "移到内容边缘，选择要并排的位置。");
  };
  const box = drop && "box" in drop ? drop.box : undefined;
  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- at the keyboard the tab's menu does the same
    <div
      onDragOver={allow}
      onDragLeave={() => setDrop(undefined)}
      onDrop={put}
      className="absolute inset-0 z-(--layer-panel)"
    >
      {box && (
        <div
          style={{
            left: `${box.left * 100}%`,
            top: `${box.top * 100}%`,
            width: `${box.width * 100}%`,
            height: `${box.height * 100}%`,
          }}
          className="pointer-events-none absolute p-1 transition-[left,top,width,height] duration-(--motion-fast) motion-reduce:transition-none"
        >
          <div className="size-full rounded-card border-2 border-line-strong bg-selected" />
        </div>
      )}
      {(drop || isOverStrip) && (
        <div
          role="status"
          className="pointer-events-none absolute bottom-4 left-1/2 max-w-[90%] -translate-x-1/2 rounded-control bg-foreground px-2 py-1 text-sm text-background"
        >
          {hint()}
        </div>
      )}
    </div>
  );
}
