import { type KeyboardEvent, type ReactNode, useId, useState } from "react";
import { cx } from "./className.ts";
import { typedKey } from "./ime.ts";
import { OPTION_ROW } from "./overlay/floatingBox.ts";
import { Popover, PopoverAnchor, PopoverContent } from "./popover.tsx";

export interface Suggestion {
  id: string;
  label: string;
  icon?: ReactNode;
  /** What the entry does, below its name. */
  description?: string | undefined;
  /** Where the entry comes from, at the end of its line. */
  aside?: string | undefined;
}

export interface SuggestionsProps {
  /** The entries. With none there is no list, unless `emptyText` says so. */
  entries: readonly Suggestion[];
  emptyText?: string;
  side?: "top" | "bottom";
  /** Names the list. */
  label: string;
  onPick: (id: string) => void;
  /** Called when the person wants none of the suggestions. */
  onDismiss: () => void;
  /**
   * The field, with what ties it to the list. `readKey` comes first in its `onKeyDown`, and says whether the key was
   * meant for the list.
   */
  children: (list: SuggestionField) => ReactNode;
}

export interface SuggestionField {
  wiring: { "aria-autocomplete": "list"; "aria-controls"?: string; "aria-activedescendant"?: string };
  readKey: (event: KeyboardEvent | globalThis.KeyboardEvent) => boolean;
}

/** What fits the words at the caret, in a list beside a text field in which the person goes on typing. */
export function Suggestions({
  entries,
  emptyText,
  side = "top",
  label,
  onPick,
  onDismiss,
  children,
}: SuggestionsProps) {
  const listId = useId();
  const [markedId, setMarkedId] = useState<string>();
  const marked = Math.max(
    entries.findIndex(({ id }) => id === markedId),
    0,
  );
  const isEmpty = entries.length === 0;
  const isOpen = !isEmpty || emptyText !== undefined;
  const mark = (place: number) => setMarkedId(entries.at(place % entries.length)?.id);

  const readKey: SuggestionField["readKey"] = (event) => {
    const key = typedKey(event) ?? "";
    const act = isOpen && !event.shiftKey && (!isEmpty || key === "Escape") && keys[key];
    if (!act) return false;
    event.preventDefault();
    act();
    return true;
  };
  const keys: Partial<Record<string, () => void>> = {
    ArrowDown: () => mark(marked + 1),
    ArrowUp: () => mark(marked - 1),
    Enter: () => onPick(entries[marked]!.id),
    Tab: () => onPick(entries[marked]!.id),
    Escape: onDismiss,
  };

  return (
    <Popover open={isOpen} onOpenChange={onDismiss}>
      <PopoverAnchor>
        <div>
          {children({
            wiring: {
              "aria-autocomplete": "list",
              ...(isOpen && { "aria-controls": listId, "aria-activedescendant": `${listId}-${marked}` }),
            },
            readKey,
          })}
        </div>
      </PopoverAnchor>
      <PopoverContent
        id={listId}
        role="listbox"
        aria-label={label}
        side={side}
        className={cx("max-h-64 p-1", entries.some(({ description }) => description) ? "w-96" : "w-72")}
        onOpenAutoFocus={stay}
        onCloseAutoFocus={stay}
        // the field keeps the keyboard, also under the mouse
        onMouseDown={(event) => event.preventDefault()}
      >
        {entries.map(({ id, label: name, icon, description, aside }, place) => (
          // oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/interactive-supports-focus -- the field has the focus and the keys
          <div
            key={id}
            id={`${listId}-${place}`}
            ref={place === marked ? bringIntoSight : undefined}
            role="option"
            aria-selected={place === marked}
            data-highlighted={place === marked || undefined}
            onClick={() => onPick(id)}
            onPointerMove={() => place !== marked && mark(place)}
            className={OPTION_ROW}
          >
            {icon}
            <span className="min-w-0 flex-1">
              <span className="block truncate">{name}</span>
              {description && <span className="block truncate text-sm text-muted">{description}</span>}
            </span>
            {aside && <span className="text-sm text-faint">{aside}</span>}
          </div>
        ))}
        {isEmpty && <div className="px-2 py-1 text-muted">{emptyText}</div>}
      </PopoverContent>
    </Popover>
  );
}

const bringIntoSight = (option: HTMLElement | null) => option?.scrollIntoView({ block: "nearest" });

const stay = (event: Event) => event.preventDefault();
