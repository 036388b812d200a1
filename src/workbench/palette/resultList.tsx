/*
 * Draws the search results as a listbox of groups whose rows are numbered straight through, so one
 * number ties together a row's place, its DOM id and the selection. The list keeps no selection of
 * its own: the parent passes an index down, and moving the pointer or clicking is reported back up
 * through callbacks. Each row scrolls itself into sight when it becomes selected, but not during
 * the list's first drawing. A flag shared between list and rows tells the two cases apart, and it
 * depends on React running the layout effects of children before those of their parent.
 */
import { type ReactNode, type RefObject, useLayoutEffect, useRef } from "react";
import { useTranslation } from "react-i18next";
import { HighlightedText } from "#src/ui/highlightedText.tsx";
import type { PaletteEntry, PaletteGroup } from "./paletteEntry.ts";

/** The id of a row. Rows are counted from top to bottom, over all groups. */
export const optionId = (index: number) => `gs-option-${index}`;

interface ResultListProps {
  id: string;
  groups: readonly PaletteGroup[];
  /**
   * An index over all groups, compared with each row's place; a number outside the rows selects
   * none.
   */
  selected: number;
  /**
   * Gives the entry's id, not its index, so the parent has to turn it into the number that comes
   * back as the selection.
   */
  onSelect: (entryId: string) => void;
  onPick: (entry: PaletteEntry) => void;
}

/** The keyboard stays in the search field, which says what is selected. */
export function ResultList({ id, groups, selected, onSelect, onPick }: ResultListProps) {
  const { t } = useTranslation("globalSearch");
  // where it has just been drawn, the first row is in sight, and to ask for that would lay out the whole window
  const isDrawn = useRef(false);
  // On the first drawing the rows' own layout effects have already run when this one sets the
  // flag, so they still read false and don't scroll. Any later selection finds it true. Being a
  // ref, it changes without another render.
  useLayoutEffect(() => {
    isDrawn.current = true;
  }, []);
  // Keyed by the entry object itself, so an entry may stand in one group only: the same object in
  // two would give both rows the later index. With groups of two and three entries, the first
  // entry of the second group gets place 2 and the id "gs-option-2".
  const places = new Map(groups.flatMap(({ entries }) => entries).map((entry, index) => [entry, index]));
  return (
    <div
      id={id}
      role="listbox"
      aria-label={t("results", "搜索结果")}
      className="flex flex-col gap-2 p-2 empty:hidden"
    >
      {groups.map(({ id: groupId, label, entries, viewAll, action }) => (
        <div key={groupId} role="group" aria-label={label}>
          <div className="flex h-6 items-center justify-between px-2 text-xs text-muted">
            <span className="font-semibold">{label}</span>
            {viewAll && (
              <TextButton onClick={viewAll.run}>
                {t("group.viewAll", "查看全部 {{total}} 条", { total: viewAll.count })}
              </TextButton>
            )}
            {action && <TextButton onClick={action.run}>{action.label}</TextButton>}
          </div>
          {entries.map((entry) => {
            // Can't be missing, as the map was built from these same groups in this render.
            const place = places.get(entry)!;
            return (
              <ResultRow
                key={entry.id}
                entry={entry}
                place={place}
                isSelected={place === selected}
                isDrawn={isDrawn}
                onSelect={() => onSelect(entry.id)}
                onPick={() => onPick(entry)}
              />
            );
          })}
        </div>
      ))}
    </div>
  );
}

interface ResultRowProps {
  entry: PaletteEntry;
  place: number;
  isSelected: boolean;
  /** The list stood there before this row was selected. */
  isDrawn: RefObject<boolean>;
  onSelect: () => void;
  onPick: () => void;
}

function ResultRow({ entry, place, isSelected, isDrawn, onSelect, onPick }: ResultRowProps) {
  // The entry's own place is where the hit was found; it is renamed because the prop of that name
  // is the row's number.
  const { icon, title, detail, place: where, end } = entry;
  const { t } = useTranslation("globalSearch");
  const rowRef = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    // "nearest" leaves the list alone if the row is already in sight, so moving the pointer over
    // visible rows doesn't make them jump.
    if (isSelected && isDrawn.current) rowRef.current?.scrollIntoView({ block: "nearest" });
  }, [isSelected, isDrawn]);
  return (
    // oxlint-disable-next-line jsx-a11y/click-events-have-key-events -- the search field has the keyboard
    <div
      ref={rowRef}
      id={optionId(place)}
      role="option"
      tabIndex={-1}
      aria-selected={isSelected}
      data-highlighted={isSelected ? "" : undefined}
      // rows that come under a resting pointer aren't chosen by it
      onPointerMove={isSelected ? undefined : onSelect}
      onPointerDown={(event) => event.preventDefault()}
      onClick={onPick}
      className="flex min-h-7 scroll-my-8 items-start gap-2 rounded-control px-2 py-1 outline-none select-none data-highlighted:bg-hover"
    >
      <span className="flex h-5 w-4 shrink-0 items-center justify-center text-muted [&_svg]:size-4">
        {icon}
      </span>
      <span className="min-w-0 flex-1">
        <span className="flex items-baseline gap-3">
          <span className="min-w-0 flex-1 truncate">
            <HighlightedText html={title} />
          </span>
          {(where || end) && (
            <span className="flex max-w-1/2 shrink-0 gap-2 text-xs text-faint tabular-nums">
              {where && (
                // in the search field, "in:" does the same
                <button
                  type="button"
                  tabIndex={-1}
                  title={t("hit.lookThere", "只在「{{name}}」中搜索", { name: where.name })}
                  onClick={(event) => {
                    // The button sits inside the row, whose click picks the entry: without this,
                    // narrowing the search would also open the hit.
                    event.stopPropagation();
                    where.lookThere();
                  }}
                  className="min-w-0 truncate hover:text-foreground hover:underline"
                >
                  {where.name}
                </button>
              )}
              {end && <span className="truncate">{end}</span>}
            </span>
          )}
        </span>
        {detail && (
          <span className="block truncate text-sm text-muted">
            <HighlightedText html={detail} />
          </span>
        )}
      </span>
    </div>
  );
}

export function TextButton({ onClick, children }: { onClick: () => void; children: ReactNode }) {
  return (
    <button type="button" onClick={onClick} className="-mx-1 rounded-control px-1 hover:text-foreground">
      {children}
    </button>
  );
}
