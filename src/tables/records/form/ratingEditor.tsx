/*
 * Shows a rating as one slider made of stars. It holds no state: clicks and keys work out a new
 * number of stars from `value` and hand it to `onChange`, and the stars change once the caller
 * passes the new value back.
 */
import { Star } from "lucide-react";
import type { KeyboardEvent } from "react";
import { cx } from "#src/ui/className.ts";
import { useFieldControl, useFieldLabelId } from "#src/ui/field.tsx";

interface RatingEditorProps {
  value: number;
  max: number;
  onChange: (stars: number) => void;
  className?: string | undefined;
}

/** Stars to press, or to set by arrow keys and digits. The last one pressed again takes all away. */
export function RatingEditor({ value, max, onChange, className }: RatingEditorProps) {
  const labelId = useFieldLabelId();
  // Taken out because a slider has no required state to announce.
  const { required: _required, ...wiring } = useFieldControl({});
  const readKey = (event: KeyboardEvent) => {
    const digit = /^\d$/.test(event.key) ? Number(event.key) : undefined;
    const step = { ArrowRight: 1, ArrowUp: 1, ArrowLeft: -1, ArrowDown: -1 }[event.key];
    // `??` and not `||`, because 0 is a real answer here, from the digit as well as from Home.
    const next =
      digit ??
      { Home: 0, End: max, Backspace: 0, Delete: 0 }[event.key] ??
      (step === undefined ? undefined : value + step);
    // Leaves before `preventDefault`, so Tab and shortcuts such as Ctrl+1 keep working.
    if (next === undefined || event.ctrlKey || event.metaKey || event.altKey) return;
    event.preventDefault();
    // With a `max` of 5, the digit 9 gives 5, and ArrowLeft at 0 stays at 0.
    onChange(Math.max(0, Math.min(max, next)));
  };
  return (
    <span className={cx("flex h-7 items-center", className)}>
      <span
        {...wiring}
        role="slider"
        tabIndex={0}
        aria-labelledby={labelId}
        aria-valuemin={0}
        aria-valuemax={max}
        aria-valuenow={value}
        onKeyDown={readKey}
        className="flex rounded-control"
      >
        {Array.from({ length: max }, (_, index) => (
          // oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/no-static-element-interactions -- the slider around it has the keys
          <span key={index} className="p-0.5" onClick={() => onChange(index + 1 === value ? 0 : index + 1)}>
            <Star
              size={16}
              aria-hidden
              className={index < value ? "fill-current text-warning-mark" : "text-faint"}
            />
          </span>
        ))}
      </span>
    </span>
  );
}
