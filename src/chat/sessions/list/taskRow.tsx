/*
 * Draws a task's heading as a row that folds and unfolds its conversations, with their count shown
 * while folded; the list keeps the fold state and gets the task's id back through onToggle.
 */
import { ChevronDown, ChevronRight } from "lucide-react";
import { type KeyboardEvent, memo } from "react";
import { SidebarRow } from "#src/ui/sidebarRow.tsx";
import { LIST_ROW } from "./rowKeys.ts";
import type { SpaceGroupHeaderProps } from "./spaceGroupHeader.tsx";

/** The name of a project's task, above the conversations in which agents work on it. */
export const TaskRow = memo(function TaskRow({ item, onToggle }: SpaceGroupHeaderProps) {
  const { space, isCollapsed, count } = item;
  const handleKey = ({ key }: KeyboardEvent) => {
    // ArrowRight only unfolds and ArrowLeft only folds, so pressing one twice doesn't undo it.
    if (key === (isCollapsed ? "ArrowRight" : "ArrowLeft")) onToggle(space.id);
  };
  return (
    <SidebarRow
      {...LIST_ROW}
      heading
      label={space.name}
      leading={isCollapsed ? <ChevronRight className="size-3.5!" /> : <ChevronDown className="size-3.5!" />}
      trailing={isCollapsed && count}
      aria-expanded={!isCollapsed}
      onClick={() => onToggle(space.id)}
      onKeyDown={handleKey}
    />
  );
});
