import { type ReactNode, useEffect, useState } from "react";
import { cx } from "#src/ui/className.ts";

const EXIT_MS = 200;

interface HandoverProps<Value extends string> {
  /** What should show. */
  value: Value;
  children: (shown: Value) => ReactNode;
}

/** Shows one view at a time: the leaving one goes out to the right before the next one comes in from the left. */
export function Handover<Value extends string>({ value, children }: HandoverProps<Value>) {
  const [shown, setShown] = useState(value);
  const isLeaving = shown !== value;
  useEffect(() => {
    if (!isLeaving) return;
    const timer = setTimeout(() => setShown(value), EXIT_MS);
    return () => clearTimeout(timer);
  }, [isLeaving, value]);
  return (
    <div
      key={shown}
      inert={isLeaving}
      className={cx(
        "transition-[opacity,translate] duration-200 starting:-translate-x-5 starting:opacity-0",
        isLeaving && "translate-x-5 opacity-0",
      )}
    >
      {children(shown)}
    </div>
  );
}
