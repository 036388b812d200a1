import {
  type ChangeEvent,
  type KeyboardEvent,
  type MouseEvent,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { createLogger } from "#src/services/log.ts";
import { isFocusLost, rememberFocus } from "./focus.ts";
import { typedKey } from "./ime.ts";

const log = createLogger("useInlineEdit");

/** The menu that started the edit gives the focus back first. */
const FOCUS_DELAY_MS = 50;

export interface InlineEditState<Meta> {
  value: string;
  id: string | undefined;
  meta: Meta | undefined;
}

/** Receives the trimmed text, never an empty one. */
export type SaveInlineEdit<Meta> = (value: string, id: string | undefined, meta: Meta | undefined) => unknown;

/**
 * Renaming in place: Enter or leaving the field saves, Escape does not. Its owner reports a failed save and passes the
 * failure on: whoever begins anew finds what they had typed.
 */
export function useInlineEdit<Meta = unknown>() {
  const [state, setState] = useState<InlineEditState<Meta> | null>(null);
  const inputRef = useRef<HTMLInputElement>(null);
  // beside the state, since a blur can follow a key before the page is drawn again
  const edit = useRef<InlineEditState<Meta> | null>(null);
  const isCommitting = useRef(false);
  const before = useRef("");
  const unsaved = useRef<{ id: string | undefined; before: string; value: string }>(null);
  const focusTimer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(focusTimer.current), []);

  const goBack = useRef<() => boolean>(null);
  const isEndedByKey = useRef(false);
  useLayoutEffect(() => {
    // the field went away under the keyboard's hands; after a press elsewhere the focus stays there
    if (state === null && isEndedByKey.current && isFocusLost()) goBack.current?.();
  }, [state]);

  const change = (next: InlineEditState<Meta> | null) => {
    edit.current = next;
    setState(next);
  };

  /** The first `chosen` letters give way to what is typed: of a file all but its ending. */
  const start = (name = "", id?: string, meta?: Meta, chosen?: number) => {
    clearTimeout(focusTimer.current);
    const kept = unsaved.current;
    unsaved.current = null;
    before.current = name;
    const isKept = kept?.id === id && kept?.before === name;
    const value = isKept ? kept.value : name;
    isCommitting.current = false;
    isEndedByKey.current = false;
    goBack.current = rememberFocus();
    change({ value, id, meta });
    focusTimer.current = setTimeout(() => {
      // a closed menu has led back to what is being renamed
      if (!isFocusLost() && document.activeElement !== inputRef.current) goBack.current = rememberFocus();
      inputRef.current?.focus();
      if (id) inputRef.current?.setSelectionRange(0, isKept ? value.length : (chosen ?? value.length));
    }, FOCUS_DELAY_MS);
  };

  const setValue = (value: string) => {
    if (edit.current) change({ ...edit.current, value });
  };

  const cancel = () => change(null);

  /** Saves the text, and answers true when that was done; a second commit of the same edit does nothing. */
  const commit = async (save: SaveInlineEdit<Meta>): Promise<boolean> => {
    const current = edit.current;
    change(null);
    if (!current || isCommitting.current) return false;
    isCommitting.current = true;
    const value = current.value.trim();
    if (!value) return false;
    const typed = { id: current.id, before: before.current, value };
    try {
      await save(value, current.id, current.meta);
      return true;
    } catch (error) {
      unsaved.current = typed;
      log.error("commit failed:", error);
      return false;
    }
  };

  const getInputProps = (
    save: SaveInlineEdit<Meta>,
    { retainEmptyOnBlur = false }: { retainEmptyOnBlur?: boolean } = {},
  ) => ({
    ref: inputRef as RefObject<HTMLInputElement | null>,
    value: state?.value ?? "",
    onChange: (event: ChangeEvent<HTMLInputElement>) => setValue(event.target.value),
    onBlur: () => {
      if (retainEmptyOnBlur && !edit.current?.value.trim()) return;
      void commit(save);
    },
    onKeyDown: (event: KeyboardEvent<HTMLInputElement>) => {
      const key = typedKey(event);
      isEndedByKey.current = key === "Enter" || key === "Escape";
      if (key === "Enter") {
        // the focus goes back to what began the edit, which the key would press
        event.preventDefault();
        event.currentTarget.blur();
      }
      if (key === "Escape") cancel();
    },
    onClick: (event: MouseEvent) => event.stopPropagation(),
  });

  return { state, inputRef, isActive: state !== null, start, setValue, commit, cancel, getInputProps };
}
