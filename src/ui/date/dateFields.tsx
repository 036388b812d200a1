import { Calendar } from "lucide-react";
import { type KeyboardEvent, type RefObject, useId, useState } from "react";
import { cx } from "../className.ts";
import { useFieldControl, useFieldLabelId } from "../field.tsx";
import { tabStopsIn } from "../focus.ts";
import { Input } from "../input.tsx";
import { useKitTexts } from "../kitTexts.ts";
import { PopoverAnchor, PopoverTrigger } from "../popover.tsx";

interface DateFieldProps {
  /** The date in the field's own form. */
  text: string;
  placeholder: string;
  disabled: boolean;
  error: boolean;
  className: string | undefined;
  /** Whether the calendar shows. */
  isOpen: boolean;
  /** The element in which the field's calendar opens. */
  popover: RefObject<HTMLElement | null>;
}

interface TypedDateProps extends DateFieldProps {
  box: RefObject<HTMLDivElement | null>;
  onOpenChange: (open: boolean) => void;
  onType: (text: string) => void;
}

/** A text field with the calendar below it, which a press opens, or the arrow down. */
export function TypedDate(props: TypedDateProps) {
  const { box, text, placeholder, disabled, error, className, isOpen, popover, onOpenChange, onType } = props;
  const t = useKitTexts();
  /** The date as it is being typed: nothing is put into another form meanwhile. */
  const [typed, setTyped] = useState<string>();
  const [isTouched, setIsTouched] = useState(false);
  return (
    <PopoverAnchor>
      <div ref={box} className={cx("w-full", className)}>
        <Input
          value={typed ?? text}
          placeholder={placeholder}
          disabled={disabled}
          invalid={error || undefined}
          aria-haspopup="dialog"
          autoComplete="off"
          // a keyboard on the screen would cover the calendar
          inputMode={isTouched ? "none" : undefined}
          onPointerDown={({ pointerType }) => setIsTouched(pointerType === "touch")}
          onChange={({ target }) => {
            setTyped(target.value);
            onType(target.value);
          }}
          onBlur={() => setTyped(undefined)}
          onClick={() => isOpen || onOpenChange(true)}
          onKeyDown={(event) => {
            if (event.key === "ArrowDown" && isOpen) chosenDayIn(popover.current)?.focus();
            else if (event.key === "ArrowDown") onOpenChange(true);
            else if (event.key === "Tab" && isOpen) return onOpenChange(false);
            else return;
            event.preventDefault();
          }}
          onEnter={(event) => {
            if (!isOpen) return;
            event.preventDefault();
            onOpenChange(false);
          }}
          trailing={
            <PopoverTrigger>
              <button
                type="button"
                tabIndex={-1}
                disabled={disabled}
                aria-label={t("dateStringCellEditor.toggleCalendar")}
              >
                <Calendar size={14} aria-hidden />
              </button>
            </PopoverTrigger>
          }
          className="truncate"
        />
      </div>
    </PopoverAnchor>
  );
}

/** The text cannot be typed into: a button lies over it, which is what the keyboard and screen readers use. */
export function ChosenDate({
  text,
  placeholder,
  disabled,
  error,
  className,
  isOpen,
  popover,
}: DateFieldProps) {
  const t = useKitTexts();
  const ownId = useId();
  const labelId = useFieldLabelId();
  const { id = ownId, "aria-describedby": note } = useFieldControl({}, error);
  const textId = `${id}-text`;
  return (
    <div className={cx("relative w-full", className)}>
      <Input
        id={textId}
        aria-label={placeholder}
        aria-labelledby={labelId}
        value={text}
        placeholder={placeholder}
        readOnly
        tabIndex={-1}
        disabled={disabled}
        invalid={error || undefined}
        trailing={<Calendar size={14} aria-hidden />}
        className="truncate"
      />
      <PopoverTrigger>
        <button
          type="button"
          id={id}
          aria-label={t("dateStringCellEditor.toggleCalendar")}
          aria-labelledby={labelId && `${labelId} ${id}`}
          aria-describedby={note ? `${textId} ${note}` : textId}
          disabled={disabled}
          onKeyDown={(event) => isOpen && enterPopover(event, popover.current)}
          className="absolute inset-0 rounded-control"
        />
      </PopoverTrigger>
    </div>
  );
}

const chosenDayIn = (popover: HTMLElement | null) =>
  popover?.querySelector<HTMLElement>("[role=grid] [tabindex='0']");

/** The focus stays on the field when the calendar opens; these keys lead into it. */
function enterPopover(event: KeyboardEvent<HTMLElement>, popover: HTMLElement | null): void {
  if (!popover) return;
  const target = {
    ArrowDown: chosenDayIn(popover),
    Tab: event.shiftKey ? undefined : tabStopsIn(popover)[0],
  }[event.key];
  if (!target) return;
  event.preventDefault();
  target.focus();
}
