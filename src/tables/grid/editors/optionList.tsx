import { Check } from "lucide-react";
import { type ReactNode, useEffect, useId, useState } from "react";
import { describe } from "#src/ui/describe.ts";
import type { GridOverlaySource } from "../input/createGrid.ts";

export interface ListOption {
  id: string;
  content: ReactNode;
  isSelected: boolean;
}

interface OptionListProps {
  grid: GridOverlaySource;
  options: readonly ListOption[];
  /** What the options were searched for: with another one the highlight begins anew. */
  query: string;
  label: string;
  emptyText: string;
  isMultiple: boolean;
  onChoose: (id: string) => void;
  footer?: ReactNode;
}

/**
 * A list below a cell, searched by what is typed into the cell itself: the focus stays there, so that no letter and no
 * half-typed word gets lost on the way.
 */
export function OptionList(props: OptionListProps) {
  const { grid, options, query, label, emptyText, isMultiple, onChoose, footer } = props;
  const { editing, textarea } = grid;
  const listId = useId();
  const searched = `${query}\n${options.length}`;
  const [highlight, setHighlight] = useState({ searched: "", index: 0 });
  const chosen = isMultiple ? -1 : options.findIndex(({ isSelected }) => isSelected);
  const index =
    options.length === 0 ? -1 : highlight.searched === searched ? highlight.index : Math.max(0, chosen);
  const rowId = (at: number) => `${listId}-${at}`;
  const moveTo = (next: number) => setHighlight({ searched, index: next });

  useEffect(() =>
    editing.takeKeys((event) => {
      const { length } = options;
      if (event.key === "ArrowDown") {
        if (length > 0) moveTo((index + 1) % length);
      } else if (event.key === "ArrowUp") {
        if (length > 0) moveTo(index <= 0 ? length - 1 : index - 1);
      } else if (event.key === "Enter") {
        const option = options[index];
        // Enter twice looks at what is chosen, and changes nothing
        if (option && index === chosen) editing.finish("cancel");
        else if (option) onChoose(option.id);
        else if (isMultiple) editing.finish("save");
      } else {
        // who goes on to the next cell means what they have typed here
        const option = event.key === "Tab" && query ? options[index] : undefined;
        if (option && !option.isSelected) onChoose(option.id);
        return false;
      }
      return true;
    }),
  );

  useEffect(() => {
    document.getElementById(`${listId}-${index}`)?.scrollIntoView?.({ block: "nearest" });
  }, [listId, index]);

  useEffect(
    () =>
      describe(textarea, {
        role: "combobox",
        "aria-expanded": "true",
        "aria-controls": listId,
        placeholder: label,
      }),
    [textarea, listId, label],
  );
  useEffect(
    () => (index < 0 ? undefined : describe(textarea, { "aria-activedescendant": `${listId}-${index}` })),
    [textarea, listId, index],
  );

  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- presses leave the focus in the cell
    <div onMouseDown={(event) => event.preventDefault()}>
      <div
        id={listId}
        role="listbox"
        aria-label={label}
        aria-multiselectable={isMultiple}
        className="max-h-72 overflow-y-auto p-1"
      >
        {options.map(({ id, content, isSelected }, at) => (
          // oxlint-disable-next-line jsx-a11y/click-events-have-key-events -- the text area has the keys
          <div
            key={id}
            id={rowId(at)}
            role="option"
            tabIndex={-1}
            aria-selected={isSelected}
            data-highlighted={at === index ? "" : undefined}
            className="flex min-h-7 cursor-default items-center gap-2 rounded-control px-2 py-1 outline-none select-none data-highlighted:bg-hover"
            onPointerMove={() => at !== index && moveTo(at)}
            onClick={() => onChoose(id)}
          >
            <span className="flex min-w-0 flex-1 items-center gap-2">{content}</span>
            {isSelected && <Check size={14} aria-hidden />}
          </div>
        ))}
        {options.length === 0 && <div className="px-2 py-3 text-center text-muted">{emptyText}</div>}
      </div>
      {footer && <div className="flex justify-end border-t border-line p-1">{footer}</div>}
    </div>
  );
}
