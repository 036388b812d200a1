import { GripVertical, Trash2 } from "lucide-react";
import type { ReactNode } from "react";
import { labelled } from "#src/services/phrases.ts";
import { IconButton } from "./button.tsx";
import { cx } from "./className.ts";
import { useKitTexts } from "./kitTexts.ts";
import { SortableItem } from "./sortable.tsx";

export interface SortableRuleRowProps {
  id: string;
  /** The name of what is put in order; where each row has a control that says so, it isn't needed. */
  name?: string;
  canDrag?: boolean;
  /** Whether the delete button is disabled. */
  disabled?: boolean;
  onDelete?: () => void;
  /** The rule's editors. */
  children: ReactNode;
  className?: string;
  hideDelete?: boolean;
}

/** One rule of a list that can be put in order, inside a `DndOverlayContainer`. */
export function SortableRuleRow({
  id,
  name,
  canDrag = false,
  disabled = false,
  onDelete,
  children,
  className,
  hideDelete = false,
}: SortableRuleRowProps) {
  const t = useKitTexts();
  return (
    <SortableItem id={id} disabled={!canDrag}>
      {({ setNodeRef, setActivatorNodeRef, attributes, listeners, style, isDragging }) => (
        <div
          ref={setNodeRef}
          style={style}
          className={cx("flex items-center gap-2", isDragging && "opacity-50", className)}
        >
          {canDrag && (
            <button
              type="button"
              ref={setActivatorNodeRef}
              {...attributes}
              {...listeners}
              aria-label={name ? labelled(name, t("sortable.drag")) : t("sortable.drag")}
              className="flex h-7 w-4 shrink-0 cursor-grab touch-none items-center justify-center rounded-control text-faint hover:text-foreground active:cursor-grabbing"
            >
              <GripVertical size={14} aria-hidden />
            </button>
          )}
          {children}
          {!hideDelete && (
            <>
              <span className="flex-1" />
              <IconButton label={t("sortable.deleteRule")} disabled={disabled} onClick={onDelete}>
                <Trash2 size={14} />
              </IconButton>
            </>
          )}
        </div>
      )}
    </SortableItem>
  );
}
