/*
 * Draws one column of a board, either folded to a narrow strip with its head and count, or open as
 * a header over a virtual list of cards. The open column is registered as a drop target and each
 * card as something to drag. Where a carried card would land is worked out by useCarriedCard,
 * which finds columns, cards and the drop line through the data-column, data-card and
 * data-drop-line attributes set here, so both sides must agree on them. The landing index comes
 * back as a prop and is turned into a line beside a single card.
 */
import { useDraggable, useDroppable } from "@dnd-kit/core";
import { ChevronsLeft, Plus } from "lucide-react";
import { type KeyboardEvent, memo, type ReactNode } from "react";
import { useTranslation } from "react-i18next";
import type { KanbanColumn as Column } from "#src/tables/data/types.ts";
import { useRecord } from "#src/tables/data/scope.tsx";
import { Button, IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { VirtualList } from "#src/ui/virtualList.tsx";
import { RecordCard } from "../cards/recordCard.tsx";
import type { CardScene } from "../cards/useCardScene.ts";

interface BoardColumnProps {
  column: Column;
  /** The column's value, as its cards would show it. */
  head: ReactNode;
  /**
   * Plain text for labels, since the head is made of drawn nodes.
   */
  name: string;
  scene: CardScene;
  isFolded: boolean;
  /** The card before which the carried one would go. */
  landing: number | undefined;
  /** Whether the order of the view decides where in the column a card lands. */
  isSorted: boolean;
  /**
   * Set in every column while a card is carried, also in those that don't hold it.
   */
  carriedId: string | undefined;
  mayCarry: boolean;
  onFold: () => void;
  onMore: () => void;
  /**
   * Left undefined where records can't be added: the button goes, and an empty column says that it
   * has no cards.
   */
  onAdd: (() => void) | undefined;
  /**
   * Must stay the same function between drawings, or the memo around BoardCard has no effect.
   */
  onCardKey: (event: KeyboardEvent, recordId: string) => void;
  onCardBlur: () => void;
}

/** The cards with one value, or only their number. */
export function BoardColumn(props: BoardColumnProps) {
  const { column, head, name, scene, isFolded, landing, isSorted, carriedId, onFold, onMore, onAdd } = props;
  const { t, i18n } = useTranslation("view");
  const { key, count, ids } = column;
  // Runs before the folded return because hooks have to be called on every drawing. A folded
  // column gets neither this ref nor a data-column attribute, so placeAt never finds it.
  const { setNodeRef } = useDroppable({
    id: `kanban-col-${key}`,
    data: { groupValue: column.value },
    disabled: isFolded,
  });
  const number = new Intl.NumberFormat(i18n.language);
  if (isFolded)
    return (
      <button
        type="button"
        aria-expanded={false}
        aria-label={`${name} ${count}`}
        title={t("kanban.unfold", "展开")}
        onClick={onFold}
        className="flex w-8 shrink-0 flex-col items-center gap-2 self-start rounded-card py-1 hover:bg-hover"
      >
        <span className="max-h-60 rotate-180 overflow-hidden [writing-mode:vertical-rl] [&_*]:max-h-full [&_span]:px-0 [&_span]:py-0.5">
          {head}
        </span>
        <span className="text-sm text-muted tabular-nums">{number.format(count)}</span>
      </button>
    );

  // The landing index counts the cards without the carried one. With ids a, b, c and b carried,
  // others is a, c: landing 1 draws the line before c, and landing 2, which is past the end, draws
  // it after c.
  const others = carriedId === undefined ? ids : ids.filter((id) => id !== carriedId);
  // In a sorted view the index says nothing about the final place, so no line is drawn and the
  // whole column is tinted instead. If there is no other card to hold the line, the list's
  // "before" slot draws it.
  const line = landing === undefined || isSorted ? undefined : landing;
  // The count covers more than the ids that are loaded: 120 records with 50 ids leave 70 to ask
  // for.
  const remaining = count - ids.length;
  return (
    <section
      ref={setNodeRef}
      aria-label={name}
      data-column={key}
      className={cx(
        "flex max-w-90 min-w-50 flex-1 flex-col rounded-card",
        landing !== undefined && isSorted && "bg-selected",
      )}
    >
      <header className="flex h-8 shrink-0 items-center gap-2 px-1">
        <span className="min-w-0 truncate">{head}</span>
        <span className="text-muted tabular-nums">{number.format(count)}</span>
        <span className="flex-1" />
        <IconButton size="small" aria-expanded label={t("kanban.fold", "折叠")} onClick={onFold}>
          <ChevronsLeft size={14} />
        </IconButton>
      </header>
      <VirtualList
        items={ids}
        keyOf={(id) => id}
        rowHeight={120}
        className="flex-1 px-1 pt-0.5 pb-2"
        before={others.length === 0 && line !== undefined && <DropLine />}
        after={
          <footer className="flex flex-wrap items-center justify-between gap-x-2 text-muted">
            {ids.length === 0 && !onAdd && (
              <span className="px-2 py-1">{t("kanban.emptyCards", "没有卡片")}</span>
            )}
            {onAdd && (
              <Button variant="ghost" icon={<Plus size={16} />} onClick={onAdd}>
                {t("table:toolbar.addRecord", "添加记录")}
              </Button>
            )}
            {remaining > 0 && (
              <Button variant="ghost" onClick={onMore}>
                {t("kanban.loadMore", "加载更多（还有 {{remaining}}）", {
                  remaining: number.format(remaining),
                })}
              </Button>
            )}
          </footer>
        }
      >
        {(id) => (
          <BoardCard
            recordId={id}
            scene={scene}
            isCarried={id === carriedId}
            line={
              line === undefined || id === carriedId
                ? undefined
                : id === others[line]
                  ? "before"
                  : line >= others.length && id === others.at(-1)
                    ? "after"
                    : undefined
            }
            mayCarry={props.mayCarry}
            onKey={props.onCardKey}
            onBlur={props.onCardBlur}
          />
        )}
      </VirtualList>
    </section>
  );
}

interface BoardCardProps {
  recordId: string;
  scene: CardScene;
  isCarried: boolean;
  /**
   * A word instead of the landing index, so that a move of the line changes the props of just the
   * cards that lose or gain it.
   */
  line: "before" | "after" | undefined;
  mayCarry: boolean;
  onKey: BoardColumnProps["onCardKey"];
  onBlur: () => void;
}

/**
 * The memo compares props one by one, which keeps the other cards still while one is carried
 * across the board.
 */
const BoardCard = memo(function BoardCard(props: BoardCardProps) {
  const { recordId, scene, isCarried, line, mayCarry, onKey, onBlur } = props;
  const record = useRecord(recordId);
  // The recordId in the data is what onDragStart reads to learn which card was lifted.
  const { setNodeRef, attributes, listeners } = useDraggable({
    id: `kanban-card-${recordId}`,
    data: { recordId },
    disabled: !mayCarry,
  });
  // An id may have no record to show. The return stands after the hooks, whose order must not
  // change.
  if (!record) return null;
  return (
    <div ref={setNodeRef} data-card={recordId} className="relative pb-2">
      {line && <DropLine isAfter={line === "after"} />}
      <RecordCard
        record={record}
        scene={scene}
        className={cx(isCarried && "opacity-40", mayCarry && "active:cursor-grabbing")}
        {...listeners}
        handle={{
          "aria-describedby": mayCarry ? attributes["aria-describedby"] : undefined,
          // The id is added here, so that one handler can serve the cards of all columns.
          onKeyDown: (event) => onKey(event, recordId),
          onBlur,
        }}
      />
    </div>
  );
});

/** A line in the gap between two cards, which stay where they are. */
const DropLine = ({ isAfter = false }: { isAfter?: boolean }) => (
  <span
    aria-hidden
    data-drop-line
    className={cx(
      "pointer-events-none absolute inset-x-0 z-2 h-0.5 rounded-full bg-mark",
      isAfter ? "bottom-[3px]" : "-top-[5px]",
    )}
  />
);
