/*
 * Draws rules as rows that can be dragged into another order, with a text in their place while
 * there are none, and a button to add one. The order itself stays with the parent: a drop becomes
 * two indexes for onMove, which moved can apply to an array.
 */
import { verticalListSortingStrategy } from "@dnd-kit/sortable";
import { Plus } from "lucide-react";
import { type ReactNode, useEffect, useRef } from "react";
import { Button } from "#src/ui/button.tsx";
import { DndOverlayContainer, DndProvider } from "#src/ui/sortable.tsx";

interface RuleListProps {
  /** The ids of the rules in their order; the same as the rows have. */
  ids: readonly string[];
  empty: string;
  add: string;
  canAdd: boolean;
  onAdd: () => void;
  onMove: (from: number, to: number) => void;
  children: ReactNode;
}

/** Rules of a view that can be put in order, and a button for one more. */
export function RuleList({ ids, empty, add, canAdd, onAdd, onMove, children }: RuleListProps) {
  const list = useRef<HTMLDivElement>(null);
  // Set by the add button and read once the number of rows has changed, so that deleting a row
  // doesn't pull the focus to the last one. A ref will do, as nothing drawn depends on it.
  const isAdding = useRef(false);
  useEffect(() => {
    // what it is about is chosen next
    if (isAdding.current)
      list.current?.lastElementChild?.querySelector<HTMLElement>("[role=combobox]")?.focus();
    isAdding.current = false;
  }, [ids.length]);
  return (
    <div className="flex flex-col gap-2">
      {ids.length === 0 ? (
        <p className="rounded-card border border-dashed border-line px-3 py-4 text-center text-muted">
          {empty}
        </p>
      ) : (
        <DndProvider
          onDragEnd={({ active, over }) => {
            // Without a row under the drop, over is null and no id matches, so the index is -1 and
            // nothing moves.
            const [from, to] = [ids.indexOf(String(active.id)), ids.indexOf(String(over?.id))];
            if (from >= 0 && to >= 0 && from !== to) onMove(from, to);
          }}
        >
          <div ref={list} className="-m-1 flex max-h-80 flex-col gap-2 overflow-y-auto p-1">
            <DndOverlayContainer
              items={[...ids]}
              strategy={verticalListSortingStrategy}
              overlayRender={drawCarried}
            >
              {children}
            </DndOverlayContainer>
          </div>
        </DndProvider>
      )}
      <Button
        icon={<Plus size={14} />}
        disabled={!canAdd}
        onClick={() => {
          isAdding.current = true;
          onAdd();
        }}
        className="self-start"
      >
        {add}
      </Button>
    </div>
  );
}

const drawCarried = () => <span className="block h-7 rounded-control border border-line bg-raised" />;

/**
 * Takes the item out first, so to is its index in the finished list: [a, b, c] from 0 to 2 becomes
 * [b, c], then [b, c, a].
 */
export function moved<Item>(items: readonly Item[], from: number, to: number): Item[] {
  const others = items.toSpliced(from, 1);
  return others.toSpliced(to, 0, items[from]!);
}
