/*
 * Draws a searchable list in a dialog and reports the id of the one row chosen, by click or by
 * Enter in the search field. It keeps neither words nor choice itself: the caller passes search,
 * rows and isBusy, and changes them in answer to onSearch and onPick. Filtering is therefore the
 * caller's work, and the rows are taken as they come. From the field, ArrowDown moves into the
 * list, where moveFocusByArrows takes over.
 */
import { Check, Search } from "lucide-react";
import { type KeyboardEvent, type ReactNode, useRef } from "react";
import { Dialog, DialogContent, DialogHeader, DialogTitle } from "#src/ui/dialog.tsx";
import { Input } from "#src/ui/input.tsx";
import { typedKey } from "#src/ui/ime.ts";
import { Spinner } from "#src/ui/progress.tsx";
import { moveFocusByArrows } from "#src/ui/rovingFocus.ts";
import { useEnterWhenFound } from "#src/ui/useEnterWhenFound.ts";
import { VirtualList } from "#src/ui/virtualList.tsx";

/**
 * The id is the list key as well as what onPick receives, so it must be unique among the rows. An
 * empty about leaves out the second line.
 */
interface PickDialogRow {
  id: string;
  icon: ReactNode;
  name: string;
  about: string;
  /** Whether this has what was picked. */
  isDone?: boolean;
}

export interface PickDialogProps {
  open: boolean;
  onClose: () => void;
  title: string;
  search: string;
  onSearch: (words: string) => void;
  searchLabel: string;
  rows: readonly PickDialogRow[];
  /** Whether there are no rows yet. */
  isLoading?: boolean;
  emptyText: string;
  /** Whether one was picked, and nothing else can be. */
  isBusy: boolean;
  onPick: (id: string) => void;
}

/** One of many, found by its words, by which the dialog has done its work. */
export function PickDialog(props: PickDialogProps) {
  const { open, onClose, title, search, onSearch, searchLabel, rows, isLoading = false, emptyText } = props;
  const { isBusy, onPick } = props;
  // Set on the dialog's content, so that readKey looks for rows inside this dialog alone.
  const box = useRef<HTMLDivElement>(null);
  // Enter may come before the rows for the current words are there. isLate tells the callback that
  // it runs for such an earlier press, and then the choice is stricter.
  const takeFirst = useEnterWhenFound(search, isLoading, (isLate) => {
    const [first, second] = rows;
    // Trimmed and in lower case, to compare with the first name: " Carla " becomes "carla", which
    // matches Carla.
    const words = search.trim().toLowerCase();
    // what they haven't seen must be what they have named, and nobody else
    const isMeant = !isLate || !second || first?.name.toLowerCase() === words;
    // Blank words pick nothing, so Enter in an untouched field doesn't take whoever is on top. In
    // time, the first row is enough. Late, with Carla B and Carla C for "carla", isMeant is false
    // and nothing is picked; a lone row is taken even if its name differs from the words.
    if (first && words && isMeant && !isBusy) onPick(first.id);
  });
  const readKey = (event: KeyboardEvent) => {
    const key = typedKey(event);
    if (key === "Enter") takeFirst();
    // Rows carry data-pick for this lookup and for the arrow keys within the list. With no rows
    // there is nothing to focus, and the focus stays in the field.
    if (key === "ArrowDown") box.current?.querySelector<HTMLElement>("[data-pick]")?.focus();
    // Keeps the browser's own handling of these keys out, such as submitting a form around the
    // field or moving the caret.
    if (key === "Enter" || key === "ArrowDown") event.preventDefault();
  };
  return (
    <Dialog open={open} onOpenChange={(isOpen) => !isOpen && onClose()}>
      <DialogContent ref={box} className="flex max-h-120 w-90 flex-col gap-3" aria-describedby={undefined}>
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
        </DialogHeader>
        <Input
          type="search"
          icon={<Search />}
          aria-label={searchLabel}
          placeholder={searchLabel}
          value={search}
          onChange={({ target }) => onSearch(target.value)}
          onKeyDown={readKey}
        />
        {rows.length === 0 ? (
          <div className="flex h-20 items-center justify-center text-muted">
            {isLoading ? <Spinner /> : emptyText}
          </div>
        ) : (
          <VirtualList
            items={rows}
            keyOf={({ id }) => id}
            rowHeight={44}
            aria-label={title}
            role="group"
            onKeyDown={(event) => moveFocusByArrows(event, "[data-pick]")}
            className="-mx-2 min-h-0 flex-1"
          >
            {({ id, icon, name, about, isDone = false }) => (
              <button
                type="button"
                data-pick
                disabled={isBusy}
                onClick={() => onPick(id)}
                className="flex h-11 w-full items-center gap-2 rounded-control px-2 text-left -outline-offset-2 hover:bg-hover disabled:opacity-50"
              >
                {icon}
                <span className="min-w-0 flex-1">
                  <span className="block truncate" title={name}>
                    {name}
                  </span>
                  {about && <span className="block truncate text-xs text-muted">{about}</span>}
                </span>
                {isDone && <Check size={16} aria-hidden className="text-success" />}
              </button>
            )}
          </VirtualList>
        )}
      </DialogContent>
    </Dialog>
  );
}
