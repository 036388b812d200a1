import {
  type ComponentProps,
  type KeyboardEvent,
  type ReactNode,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
} from "react";
import { cx } from "./className.ts";
import { useFieldControl } from "./field.tsx";
import { typedKey } from "./ime.ts";

export { Field, InlineField } from "./field.tsx";

interface TypingProps {
  /** Enter, but never the one that picks a word of an input method. */
  onEnter?: (event: KeyboardEvent<HTMLElement>) => void;
  /** Escape, but never the one that drops a word of an input method. */
  onEscape?: (event: KeyboardEvent<HTMLElement>) => void;
}

export interface InputProps extends Omit<ComponentProps<"input">, "size">, TypingProps {
  size?: "small" | "medium" | "large";
  /** What stands before the text. */
  icon?: ReactNode;
  /** What stands after the text: a unit, a clear button, a counter. */
  trailing?: ReactNode;
  invalid?: boolean;
  /** Extra classes of the box around icon, text and trailing slot. */
  boxClassName?: string;
}

export function Input({
  size = "medium",
  icon,
  trailing,
  invalid,
  className,
  boxClassName,
  onEnter,
  onEscape,
  onKeyDown,
  type = "text",
  ...rest
}: InputProps) {
  return (
    <span
      className={cx(
        type === "search" ? SEARCH_BOX : CONTROL_BOX,
        "inline-flex w-full items-center gap-1.5 px-2 has-[input:disabled]:border-line-strong has-[input:disabled]:opacity-50",
        INPUT_SIZES[size],
        boxClassName,
      )}
    >
      {icon && <span className="flex shrink-0 text-faint [&_svg]:size-3.5">{icon}</span>}
      <input
        type={type}
        {...rest}
        {...useFieldControl(rest, invalid)}
        onKeyDown={readKeys({ onKeyDown, onEnter, onEscape })}
        className={cx(
          "h-full min-w-0 flex-1 bg-transparent text-inherit text-ellipsis outline-none placeholder:text-faint",
          className,
        )}
      />
      {trailing && <span className="flex shrink-0 items-center text-sm text-muted">{trailing}</span>}
    </span>
  );
}

export interface TextareaProps extends ComponentProps<"textarea">, TypingProps {
  invalid?: boolean;
  /** Whether the field grows with its text, up to its `max-height`. */
  autoGrow?: boolean;
}

export function Textarea({
  invalid,
  autoGrow = false,
  className,
  onEnter,
  onEscape,
  onKeyDown,
  rows = 3,
  ...rest
}: TextareaProps) {
  return (
    <BareTextarea
      rows={rows}
      {...rest}
      {...useFieldControl(rest, invalid)}
      onKeyDown={readKeys({ onKeyDown, onEnter, onEscape })}
      className={cx(
        CONTROL_BOX,
        "block w-full resize-y px-2 py-1 text-base placeholder:text-faint disabled:cursor-not-allowed disabled:opacity-50",
        autoGrow ? "max-h-60 resize-none [field-sizing:content]" : "min-h-20",
        className,
      )}
    />
  );
}

/** A text field whose look is its caller's. */
export function BareTextarea({ ref, className, ...rest }: ComponentProps<"textarea">) {
  const field = useRef<HTMLTextAreaElement>(null);
  useLayoutEffect(() => keepUndo(field.current!), []);
  useImperativeHandle(ref, () => field.current!, []);
  // each line begins at the side where its language does
  return <textarea ref={field} {...rest} className={cx("[unicode-bidi:plaintext]", className)} />;
}

/**
 * React writes the text with each letter into `defaultValue`, too. That ends the browser's step of undo, and Ctrl+Z
 * would take back one letter at a time. React writes only what differs.
 */
function keepUndo(field: HTMLTextAreaElement): void {
  // the text that it began with would stand there for good
  field.replaceChildren();
  Object.defineProperty(field, "defaultValue", {
    configurable: true,
    get: () => field.value,
    set() {},
  });
}

/** The box of everything that takes a value: the look of rest, hover, focus and error. */
export const CONTROL_BOX =
  "rounded-control border border-line-strong bg-control text-foreground transition-[border-color] duration-(--motion-fast) " +
  "-outline-offset-1 focus-within:outline-2 hover:border-muted disabled:border-line-strong " +
  "focus-within:border-ring focus-within:outline-ring has-aria-invalid:border-danger aria-invalid:border-danger " +
  "has-aria-invalid:focus-within:outline-danger aria-invalid:focus-within:outline-danger";

/** The style of a field to search in, which asks for nothing. */
const SEARCH_BOX =
  "rounded-control border border-transparent bg-hover text-foreground -outline-offset-1 focus-within:outline-2 focus-within:outline-ring";

const INPUT_SIZES = { small: "h-6 text-sm", medium: "h-7 text-base", large: "h-9 px-3 text-base" };

function readKeys<Target extends HTMLElement>(
  handlers: TypingProps & { onKeyDown?: (event: KeyboardEvent<Target>) => void },
) {
  return (event: KeyboardEvent<Target>) => {
    handlers.onKeyDown?.(event);
    if (event.defaultPrevented) return;
    const key = typedKey(event);
    if (key === "Enter") handlers.onEnter?.(event);
    if (key === "Escape") handlers.onEscape?.(event);
  };
}
