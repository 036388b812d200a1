/*
 * Shows a table's records as a board and connects the carrying of cards with the changes it makes.
 * Columns come from the board store, and Board is mounted once they and the card scene are there.
 * It hands the columns to useCarriedCard, which follows pointer and keys and returns the carried
 * card with its landing place; each column then gets the part that concerns it. A drop goes to
 * moveCard, which writes the cell and the order. A card carried by the pointer is also drawn in an
 * overlay, outside the board's scrolling box.
 */
import { DragOverlay, type Modifier, pointerWithin } from "@dnd-kit/core";
import { useCallback, useLayoutEffect, useRef, useSyncExternalStore } from "react";
import { createPortal } from "react-dom";
import { useTranslation } from "react-i18next";
import { classOfField, isSystemField } from "#protocol/tables/fieldTypes.ts";
import { formatCellDisplayText } from "#src/tables/data/cellDisplay.ts";
import type { KanbanColumn as Column } from "#src/tables/data/types.ts";
import { useRecord, useShownView, useSurface, useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import { toggleGroupCollapse } from "#src/tables/data/views.ts";
import { openNewRecord } from "#src/tables/records/openRecord.ts";
import { useOverlayContainer } from "#src/ui/overlayContainer.tsx";
import { DndProvider, usePointerSensors } from "#src/ui/sortable.tsx";
import { CardValue, RecordCard } from "../cards/recordCard.tsx";
import { type CardScene, useCardScene } from "../cards/useCardScene.ts";
import { ViewFrame } from "../cards/viewFrame.tsx";
import type { ViewBodyProps } from "../pane/viewBody.tsx";
import { BoardColumn } from "./boardColumn.tsx";
import { moveCard } from "./moveCard.ts";
import { pointOf, useCarriedCard } from "./useCarriedCard.ts";

/** Records as cards, in a column for each value of one of their fields. */
export function KanbanView(props: ViewBodyProps) {
  const { board } = useTableSurface();
  // React compares snapshots by identity, so board.columns has to stay the same array until
  // something changes; a new array on each read would make it draw without end.
  const columns = useSyncExternalStore(board.subscribe, () => board.columns);
  const scene = useCardScene();
  return (
    <ViewFrame {...props} isRead={columns !== undefined && scene !== undefined}>
      {columns && scene && <Board columns={columns} scene={scene} />}
    </ViewFrame>
  );
}

function Board({ columns, scene }: { columns: readonly Column[]; scene: CardScene }) {
  const { t } = useTranslation("view");
  const surface = useTableSurface();
  const { session, board } = surface;
  // The element in which useCarriedCard measures columns and cards and looks for the drop line.
  const box = useRef<HTMLDivElement>(null);
  // May be undefined. Heads then fall back to the column's label, and moveCard changes no cell.
  const field = useTable(({ fields }) => fields.find(({ id }) => id === board.fieldId));
  const mayChange = useTable(({ rights }) => rights.records);
  const folded = useSurface((state) => state.folded);
  // One sort is enough for the view to decide the order within columns.
  const isSorted = (useShownView()?.sorts.length ?? 0) > 0;
  const container = useOverlayContainer();
  const sensors = usePointerSensors();
  // what the table fills in itself, nobody changes by moving a card
  const hasFixedColumns = field !== undefined && isSystemField(field.field_type);
  // If the table fills in the field and a sort sets the order, a move could change neither value
  // nor place. Without a sort, cards can still be put in another order.
  const mayCarry = mayChange && !(hasFixedColumns && isSorted);

  // The name is used for labels, for speech and for heads without a drawn value. A checkbox field
  // called Paid gives "Paid ✓" for true and "Paid ✗" for anything else; an empty text becomes the
  // name for ungrouped cards.
  const nameOf = ({ value, label }: Column) => {
    if (field?.field_type === "checkbox") return `${field.name} ${value === true ? "✓" : "✗"}`;
    const isFormatted = field && ["number", "date"].includes(classOfField(field.field_type));
    const text = isFormatted ? formatCellDisplayText(value, field, scene.words) : label;
    return text || t("labels.ungrouped", "未分组");
  };
  const { carried, spoken, dnd, readKey, letGo } = useCarriedCard({
    board: box,
    columns,
    folded,
    mayCarry,
    isSorted,
    nameOf,
    hold: board.hold,
    // The place's index leaves out the carried card, which is how moveCard counts as well.
    onDrop: (recordId, place) => moveCard(session, { recordId, place, columns, field, isSorted }),
  });
  // cards are drawn again only when they differ
  const latest = useRef({ readKey, letGo });
  // Has no dependency list, so it runs after every drawing and before the next event can arrive.
  // With older functions in the ref, readKey would still see no carried card after a lift, and
  // arrows would do nothing.
  useLayoutEffect(() => {
    latest.current = { readKey, letGo };
  });
  // Keeps one identity for good and looks up the current readKey when a key is pressed. Passing
  // readKey itself would give every card a new prop on each drawing.
  const onCardKey = useCallback<typeof readKey>((event, id) => latest.current.readKey(event, id), []);
  const onCardBlur = useCallback(() => void latest.current.letGo(), []);

  return (
    <DndProvider {...dnd} sensors={sensors} collisionDetection={pointerWithin}>
      <div ref={box} className="flex min-h-0 flex-1 gap-1 overflow-x-auto px-2 pt-1">
        {columns.map((column) => (
          <BoardColumn
            key={column.key}
            column={column}
            name={nameOf(column)}
            head={
              column.value === null || !field ? (
                <span className="font-semibold">{nameOf(column)}</span>
              ) : field.field_type === "checkbox" ? (
                <span className="flex items-center gap-1.5 font-semibold">
                  <CardValue field={field} value={column.value} scene={scene} />
                  {field.name}
                </span>
              ) : (
                <CardValue field={field} value={column.value} scene={scene} />
              )
            }
            scene={scene}
            isFolded={folded.includes(column.key)}
            landing={carried?.place?.key === column.key ? carried.place.index : undefined}
            isSorted={isSorted}
            carriedId={carried?.id}
            mayCarry={mayCarry}
            onFold={() => toggleGroupCollapse(surface, column.key)}
            onMore={() => board.more(column.key)}
            onAdd={
              mayChange
                ? () =>
                    openNewRecord(surface, {
                      fields:
                        field && column.value !== null && !hasFixedColumns
                          ? { [field.id]: column.value }
                          : {},
                    })
                : undefined
            }
            onCardKey={onCardKey}
            onCardBlur={onCardBlur}
          />
        ))}
      </div>
      <p aria-live="assertive" className="sr-only">
        {spoken}
      </p>
      {createPortal(
        <DragOverlay
          dropAnimation={null}
          modifiers={[besidePointer]}
          style={{ width: 200, height: "auto" }}
          className="pointer-events-none cursor-grabbing"
        >
          {carried && !carried.byKeys && <CarriedCard recordId={carried.id} scene={scene} />}
        </DragOverlay>,
        container ?? document.body,
      )}
    </DndProvider>
  );
}

/** Keeps the carried card beside the pointer, so that it never covers the line at which it would land. */
const besidePointer: Modifier = ({ activatorEvent, activeNodeRect, transform }) => {
  // Without a starting point or a measured card there is nothing to correct, and the transform
  // stays as it is.
  const point = activatorEvent && pointOf(activatorEvent);
  if (!point || !activeNodeRect) return transform;
  // How far inside the card it was gripped. For a card whose left edge is at 100, gripped at 160,
  // x is 60; adding 60 and 12 puts the overlay's edge at 172, which is 12 to the right of the
  // pointer, and it keeps that distance as the transform grows.
  const [x, y] = [point.x - activeNodeRect.left, point.y - activeNodeRect.top];
  return { ...transform, x: transform.x + x + 12, y: transform.y + y + 8 };
};

function CarriedCard({ recordId, scene }: { recordId: string; scene: CardScene }) {
  const record = useRecord(recordId);
  // If the record goes while it is carried, the overlay is empty.
  return record && <RecordCard record={record} scene={scene} className="shadow-floating" />;
}
