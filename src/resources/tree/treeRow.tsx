/*
 * Draws one page of the knowledge tree as a row with its indent, arrow, icon, name and, where it
 * helps, project. It keeps no state: what is open, current, active or being renamed comes in
 * through the props, and clicks go back out through `onToggle` and `onOpen`. Dragging works the
 * same way, with the handlers passed in and `zone` telling which mark to draw.
 */
import { ChevronRight } from "lucide-react";
import type { ComponentProps } from "react";
import { useTranslation } from "react-i18next";
import { ResourceHoverCard } from "#src/sharing/resourceHoverCard.tsx";
import { cx } from "#src/ui/className.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import type { Entry } from "../library/entries.ts";
import { EntryIcon, NameField } from "../library/entryParts.tsx";
import { projectNameOf } from "../place.ts";
import type { DropZone, TreeRow } from "./knowledgeTree.ts";

/**
 * The handlers picked here go to the row's element untouched, so whoever renders the row decides
 * what dragging and the context menu do.
 */
interface KnowledgeTreeRowProps extends Pick<
  ComponentProps<"div">,
  "onContextMenu" | "onDragStart" | "onDragEnd" | "onDragOver" | "onDragLeave" | "onDrop"
> {
  /**
   * Becomes the id of the element in the page, so it has to be unique there.
   */
  id: string;
  row: TreeRow;
  /**
   * Serves the icon alone; the name, the project and the hover card are taken from the row's node.
   */
  entry: Entry;
  /**
   * Counts only for a page with children. Others have no arrow and no `aria-expanded`, whatever
   * this says.
   */
  isOpen: boolean;
  /** Whether the row has the keyboard. */
  isCurrent: boolean;
  /** Whether the tab in sight shows the page. */
  isActive: boolean;
  /** What letting go here would do. */
  zone: DropZone | undefined;
  /** The field for the page's name, while that is being written. */
  nameField: ComponentProps<"input"> | undefined;
  onToggle: () => void;
  /**
   * Called for a click on the row, except on the arrow, which keeps its click to itself.
   */
  onOpen: () => void;
}

export function KnowledgeTreeRow(props: KnowledgeTreeRowProps) {
  const { t } = useTranslation("context");
  // What is left in `events` are the handlers for dragging and the context menu. A new prop of the
  // row must be taken out here too, or it ends up on the `div`.
  const { id, row, entry, isOpen, isCurrent, isActive, zone, nameField, onToggle, onOpen, ...events } = props;
  // Depth counts from 0: at depth 2 the row is indented by 4 + 2 * 12 = 28 pixels and its
  // `aria-level` is 3.
  const { node, depth, parent } = row;
  // At the top `parent` is null, so the comparison is with undefined. A `space_id` of null differs
  // from that, and the name is looked up there as well.
  const project = useSpaceStore((state) =>
    // below a page of the same project that says it already
    node.space_id === parent?.space_id ? undefined : projectNameOf(node.space_id, state),
  );
  const name = node.title || t("home.untitled", "未命名");
  return (
    // oxlint-disable-next-line jsx-a11y/click-events-have-key-events -- the tree has the keys
    <div
      {...events}
      id={id}
      role="treeitem"
      tabIndex={-1}
      aria-level={depth + 1}
      aria-selected={isActive}
      aria-expanded={node.child_count > 0 ? isOpen : undefined}
      draggable={!nameField}
      onClick={onOpen}
      style={{ paddingLeft: 4 + depth * 12 }}
      className={cx(
        "relative flex h-7 items-center gap-2 rounded-control pr-2 select-none",
        isActive ? "bg-surface font-semibold shadow-raised" : "hover:bg-hover",
        isCurrent &&
          "group-focus-visible/tree:outline-2 group-focus-visible/tree:-outline-offset-2 group-focus-visible/tree:outline-ring",
        zone === "nest" && "bg-selected",
        zone === "before" && "before:absolute before:inset-x-1 before:-top-px before:h-0.5 before:bg-mark",
        zone === "after" && "after:absolute after:inset-x-1 after:-bottom-px after:h-0.5 after:bg-mark",
      )}
    >
      <span className="-mr-1 flex size-4 shrink-0 items-center justify-center">
        {node.child_count > 0 && (
          <button
            type="button"
            tabIndex={-1}
            // the arrow keys do the same
            aria-hidden
            onClick={(event) => {
              // Without this the click would go on to the row and open the page along with its
              // children.
              event.stopPropagation();
              onToggle();
            }}
            className="flex size-5 items-center justify-center rounded-[4px] text-muted hover:bg-hover"
          >
            <ChevronRight
              size={14}
              className={cx("transition-[rotate] duration-(--motion-fast)", isOpen && "rotate-90")}
            />
          </button>
        )}
      </span>
      <EntryIcon entry={entry} />
      {nameField ? (
        <NameField {...nameField} />
      ) : (
        <ResourceHoverCard type={node.node_type} id={node.resource_id}>
          <span className="min-w-0 flex-1 truncate">{name}</span>
        </ResourceHoverCard>
      )}
      {project !== undefined && !nameField && (
        <span title={project} className="max-w-2/5 shrink-0 truncate text-sm font-normal text-muted">
          {project}
        </span>
      )}
    </div>
  );
}
