/*
 * Shows the search field, the count of hits and the step buttons while the search is open. It does
 * no searching of its own: typed words go out through the callbacks, and the query, the total and
 * the current hit come back as props. The keys in the field and the buttons beside it end in the
 * same three callbacks for next, previous and close. Opening mounts the bar anew, which is what
 * first brings the focus into the field.
 */
import type { TFunction } from "i18next";
import { type KeyboardEvent, useEffect, useRef } from "react";
import { FindSteps } from "#src/ui/findSteps.tsx";
import { typedKey } from "#src/ui/ime.ts";
import { Input } from "#src/ui/input.tsx";

export interface FindBarProps {
  open: boolean;
  /** Another one each time that somebody asks for the bar. */
  focusRequest: number;
  query: string;
  /** The number of the hit in sight, from 0. */
  currentIndex: number;
  total: number;
  onQueryChange: (query: string) => void;
  onClose: () => void;
  onNext: () => void;
  onPrevious: () => void;
  t: TFunction<"kivdoc">;
}

/** Floats over the upper right corner of the text. */
export function FindBar({ open, focusRequest, ...rest }: FindBarProps) {
  return open && <OpenFindBar focusRequest={focusRequest} {...rest} />;
}

function OpenFindBar({
  focusRequest,
  query,
  currentIndex,
  total,
  onQueryChange,
  onClose,
  onNext,
  onPrevious,
  t,
}: Omit<FindBarProps, "open">) {
  const field = useRef<HTMLInputElement>(null);
  // Runs on mounting and again for a new `focusRequest`, so asking for a bar that is already open
  // selects its words for overwriting.
  useEffect(() => {
    // whoever has opened it may still be taking the focus
    const timer = setTimeout(() => {
      field.current?.focus();
      field.current?.select();
    });
    return () => clearTimeout(timer);
  }, [focusRequest]);
  const readKeys = (event: KeyboardEvent) => {
    const key = typedKey(event);
    // Shift+Enter fails the test for going on and falls through to the branch for going back. Keys
    // not named here return before `preventDefault`, so they still type and move the caret.
    if (key === "Escape") onClose();
    else if (key === "ArrowDown" || (key === "Enter" && !event.shiftKey)) onNext();
    else if (key === "ArrowUp" || key === "Enter") onPrevious();
    else return;
    event.preventDefault();
  };
  // Counts from 1 for the reader: index 2 of 7 hits shows as "3 / 7". A blank query shows "0 / 0".
  const current = query.trim() && total > 0 ? currentIndex + 1 : 0;
  return (
    <div
      role="dialog"
      aria-modal={false}
      aria-label={t("find.title", "在文档中查找")}
      className="absolute top-2 right-4 z-(--layer-panel) flex w-[380px] max-w-[calc(100%-2rem)] items-center gap-0.5 rounded-card border border-line bg-raised p-[3px] shadow-floating"
    >
      <Input
        ref={field}
        type="search"
        aria-label={t("find.placeholder", "查找")}
        placeholder={t("find.placeholder", "查找")}
        value={query}
        onChange={({ target }) => onQueryChange(target.value)}
        onKeyDown={readKeys}
        trailing={
          <span role="status" className="tabular-nums">
            {`${current} / ${query.trim() ? total : 0}`}
          </span>
        }
        boxClassName="min-w-0 flex-1"
        className="[&::-webkit-search-cancel-button]:hidden"
      />
      <FindSteps
        size="medium"
        labels={{
          previous: t("find.previous", "上一处"),
          next: t("find.next", "下一处"),
          close: t("find.close", "关闭查找"),
        }}
        isEmpty={total === 0}
        onStep={(by) => (by < 0 ? onPrevious() : onNext())}
        onClose={onClose}
      />
    </div>
  );
}
