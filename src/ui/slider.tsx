import { Slider as Primitive } from "radix-ui";
import type { CSSProperties } from "react";
import { cx } from "./className.ts";
import { useFieldControl, useFieldLabelId } from "./field.tsx";

export interface SliderProps {
  value: number;
  onChange: (value: number) => void;
  min?: number;
  max?: number;
  step?: number;
  /** The slider's name, also shown as its tooltip. Inside a `Field` its label serves. */
  title?: string;
  disabled?: boolean;
  /** A track of the caller's own, a run of colours for example; then no part of it is filled. */
  trackStyle?: CSSProperties;
  className?: string;
}

/** A number chosen by its place on a line. */
export function Slider({
  value,
  onChange,
  min = 0,
  max = 100,
  step = 1,
  title,
  disabled,
  trackStyle,
  className,
}: SliderProps) {
  const labelId = useFieldLabelId();
  const { id, "aria-describedby": describedBy } = useFieldControl({});
  return (
    <Primitive.Root
      value={[value]}
      onValueChange={([next]) => onChange(next!)}
      min={min}
      max={max}
      step={step}
      disabled={disabled}
      title={title}
      className={cx(
        "relative flex h-5 w-full touch-none items-center select-none data-disabled:opacity-50",
        className,
      )}
    >
      <Primitive.Track
        data-slider-track={trackStyle ? undefined : ""}
        style={trackStyle}
        className={cx(
          "relative w-full grow overflow-hidden rounded-full",
          trackStyle ? "h-2.5 forced-color-adjust-none" : "h-1 bg-selected",
        )}
      >
        {!trackStyle && <Primitive.Range className="absolute h-full bg-mark" />}
      </Primitive.Track>
      <Primitive.Thumb
        id={id}
        aria-label={title}
        aria-labelledby={title ? undefined : labelId}
        aria-describedby={describedBy}
        className="block size-3.5 rounded-full border border-line-strong bg-white shadow-raised transition-transform duration-(--motion-fast) hover:scale-110"
      />
    </Primitive.Root>
  );
}
