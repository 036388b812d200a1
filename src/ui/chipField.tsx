import {
  type ClipboardEvent,
  type ComponentProps,
  type KeyboardEvent,
  type RefObject,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { cx } from "./className.ts";
import { caretToEnd, dropText, insertText, selectElementBeforeCaret, textBeforeCaret } from "./editing.ts";
import { typedKey } from "./ime.ts";
import { type Mention, mentionAt } from "./mention.ts";

type FieldProps = Pick<
  ComponentProps<"div">,
  | "id"
  | "aria-autocomplete"
  | "aria-controls"
  | "aria-activedescendant"
  | "onSelect"
  | "onBlur"
  | "onClick"
  | "onCopy"
  | "onCut"
>;

export interface ChipFieldProps<Value> extends FieldProps {
  ref: RefObject<HTMLDivElement | null>;
  value: Value;
  onChange: (value: Value, field: HTMLElement) => void;
  /** How the value stands in the page. Chips are elements that can't be edited. */
  write: (value: Value) => Node[];
  read: (field: HTMLElement) => Value;
  /** Finds the chips in the field. */
  chips: string;
  isEmpty: boolean;
  placeholder: string;
  /** Whether what stands in the field is on its way, and stays as it is. */
  isBusy?: boolean;
  /** Keys that mean something else there call `preventDefault`. */
  onKeyDown: (event: KeyboardEvent<HTMLElement>) => void;
  /** Takes what is pasted and more than plain text; true when it was taken. */
  onPaste?: (event: ClipboardEvent) => boolean;
  /** Takes what was dropped; true when it did. */
  onDropped?: (dropped: DataTransfer) => boolean;
  /** The class of the text and of its placeholder. */
  className?: string;
}

/**
 * A text with chips in it, such as people who are mentioned, which are deleted as one piece each. What stands in it
 * belongs to the browser, whose undo serves it; only what comes from elsewhere is written into it.
 */
export function ChipField<Value>({
  ref,
  value,
  onChange,
  write,
  read,
  chips,
  isEmpty,
  placeholder,
  isBusy = false,
  onKeyDown,
  onPaste,
  onDropped,
  className,
  ...rest
}: ChipFieldProps<Value>) {
  const shown = useRef<{ value: Value }>(undefined);
  const show = useEffectEvent(() => {
    const field = ref.current!;
    field.replaceChildren(...write(value));
    if (document.activeElement === field) caretToEnd(field);
  });
  useLayoutEffect(() => {
    if (shown.current?.value !== value) show();
    shown.current = { value };
  }, [value]);

  const refuse = useEffectEvent((event: InputEvent) => {
    if (isBusy || event.inputType.startsWith("format")) event.preventDefault();
  });
  useEffect(() => {
    const field = ref.current!;
    const listen = (event: InputEvent) => refuse(event);
    field.addEventListener("beforeinput", listen);
    return () => field.removeEventListener("beforeinput", listen);
  }, [ref]);

  return (
    <div className="relative">
      {isEmpty && (
        <span
          aria-hidden
          className={cx("pointer-events-none absolute inset-x-0 top-0 truncate text-faint", className)}
        >
          {placeholder}
        </span>
      )}
      <div
        ref={ref}
        {...rest}
        contentEditable
        suppressContentEditableWarning
        role="textbox"
        tabIndex={0}
        aria-multiline
        aria-label={placeholder}
        aria-busy={isBusy}
        onInput={({ currentTarget, nativeEvent }) => {
          // what a key has replaced comes back selected, and the next letter would replace it again
          if ((nativeEvent as InputEvent).inputType === "historyUndo") getSelection()?.collapseToEnd();
          const next = read(currentTarget);
          shown.current = { value: next };
          onChange(next, currentTarget);
        }}
        onKeyDown={(event) => {
          onKeyDown(event);
          if (event.defaultPrevented || typedKey(event) !== "Backspace" || isBusy) return;
          if (!selectElementBeforeCaret(event.currentTarget, chips)) return;
          event.preventDefault();
          document.execCommand("delete");
        }}
        onPaste={(event) => {
          event.preventDefault();
          if (!isBusy && !onPaste?.(event)) insertText(event.clipboardData.getData("text/plain"));
        }}
        onDrop={(event) => {
          if (isBusy) return;
          if (onDropped?.(event.dataTransfer)) event.preventDefault();
          else dropText(event);
        }}
        // moved within the field, words would be there twice
        onDragStart={(event) => event.preventDefault()}
        className={cx(
          "max-h-60 overflow-y-auto [overflow-wrap:anywhere] whitespace-pre-wrap outline-none [unicode-bidi:plaintext]",
          className,
        )}
      />
    </div>
  );
}

/** What somebody looks for behind an "@". Known as long as they type: a draft that ends with one opens no list. */
export function useMentionQuery(chips: string) {
  const [found, setFound] = useState<Mention | null>(null);
  const [dismissedAt, setDismissedAt] = useState<number | null>(null);
  const queryIn = (field: HTMLElement) => {
    const text = textBeforeCaret(field, chips);
    return mentionAt(text, text.length);
  };
  return {
    /** What is typed of a name; null while the person looks for nobody. */
    query: found && found.at !== dismissedAt ? found.query : null,
    dismiss: () => setDismissedAt(found?.at ?? null),
    /** Notes what was typed, and answers the words when they are others than before. */
    typed(field: HTMLElement): string | undefined {
      const next = queryIn(field);
      setFound(next);
      if (!next) setDismissedAt(null);
      return next && next.query !== found?.query ? next.query : undefined;
    },
    moved: (field: HTMLElement) => setFound((known) => known && queryIn(field)),
    left: () => setFound(null),
  };
}
