import { Slot } from "radix-ui";
import { type ComponentProps, type SyntheticEvent, useCallback, useId, useRef, useState } from "react";
import { flushSync } from "react-dom";
import type { TriggerEvents } from "./standIn.tsx";

/**
 * Most menus and popovers never open. Until somebody comes to its button, or its owner opens it, such an overlay is only
 * a button that hears them: the primitive comes then, and finds its trigger in a `StandIn`.
 */
export interface OpenerOptions {
  open?: boolean;
  defaultOpen?: boolean;
  onOpenChange?: (open: boolean) => void;
}

export type Opener = ReturnType<typeof useOpener>;

export function useOpener({ open, defaultOpen = false, onOpenChange }: OpenerOptions) {
  const [own, setOwn] = useState(defaultOpen);
  const [trigger, setTrigger] = useState<HTMLElement | null>(null);
  const isOpen = open ?? own;
  const [wasOpen, setWasOpen] = useState(isOpen);
  if (isOpen && !wasOpen) setWasOpen(true);
  return {
    isOpen,
    change(next: boolean) {
      if (open === undefined) setOwn(next);
      onOpenChange?.(next);
    },
    /** Whether the primitive is there. */
    isAwake: trigger !== null || wasOpen,
    trigger,
    setTrigger,
    triggerId: useId(),
    contentId: useId(),
    eventsRef: useRef<TriggerEvents>(null),
  };
}

interface OpenerButtonProps extends ComponentProps<"button"> {
  opener: Opener;
}

/** Makes its one child, a button, the trigger. */
export function OpenerButton({ opener, children, ref, ...rest }: OpenerButtonProps) {
  const { isOpen, change, contentId, triggerId, trigger, setTrigger, eventsRef } = opener;
  const attach = useCallback(
    (element: HTMLElement | null) => {
      // its owner opens it, whoever comes or not
      if (isOpen && element) setTrigger(element);
    },
    [isOpen, setTrigger],
  );
  const listen =
    <Heard extends SyntheticEvent<HTMLButtonElement>>(
      own: ((event: Heard) => void) | undefined,
      acts = true,
    ) =>
    (event: Heard) => {
      own?.(event);
      const { currentTarget } = event;
      if (!acts) return setTrigger(currentTarget);
      if (currentTarget !== trigger) flushSync(() => setTrigger(currentTarget));
      if (eventsRef.current) eventsRef.current[event.type]?.(event as never);
      // its owner draws what opens only while it is open
      else if (event.type === "click") change(!isOpen);
    };
  const button = (
    <Slot.Root
      id={triggerId}
      aria-expanded={isOpen}
      aria-controls={isOpen ? contentId : undefined}
      data-state={isOpen ? "open" : "closed"}
      {...rest}
      ref={attach}
      onPointerEnter={listen(rest.onPointerEnter, false)}
      onFocus={listen(rest.onFocus, false)}
      onPointerDown={listen(rest.onPointerDown)}
      onKeyDown={listen(rest.onKeyDown)}
      onClick={listen(rest.onClick)}
    >
      {children}
    </Slot.Root>
  );
  return ref ? <Slot.Root ref={ref}>{button}</Slot.Root> : button;
}
