import { type ComponentProps, type RefObject, useImperativeHandle, useLayoutEffect } from "react";

/** What a primitive's own trigger does with events, by their types. */
export type TriggerEvents = Record<string, ((event: never) => void) | undefined>;

interface StandInProps extends ComponentProps<"button"> {
  /** The element that is there already. */
  trigger: Element;
  eventsRef: RefObject<TriggerEvents | null>;
  onReady?: () => void;
}

/** Stands for an element within a primitive's trigger, so that the element keeps its place when the primitive comes. */
export function StandIn({ trigger, eventsRef, onReady, ref, ...heard }: StandInProps) {
  useImperativeHandle(ref, () => trigger as HTMLButtonElement, [trigger]);
  useLayoutEffect(() => {
    eventsRef.current = {
      pointermove: heard.onPointerMove,
      pointerleave: heard.onPointerLeave,
      pointerdown: heard.onPointerDown,
      keydown: heard.onKeyDown,
      focus: heard.onFocus,
      blur: heard.onBlur,
      click: heard.onClick,
    };
    onReady?.();
    return () => {
      eventsRef.current = null;
    };
  });
  return null;
}
