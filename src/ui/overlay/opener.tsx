import { Slot } from "radix-ui";
import {
  type ComponentProps,
  type RefObject,
  type SyntheticEvent,
  useCallback,
  useId,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { flushSync } from "react-dom";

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

/** What the primitive's own trigger does with events, by their types. */
type TriggerEvents = Record<string, ((event: never) => void) | undefined>;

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

interface StandInProps extends ComponentProps<"button"> {
  trigger: HTMLElement;
  eventsRef: RefObject<TriggerEvents | null>;
}

/** Stands for the button within the primitive's trigger, so that the button itself keeps its place. */
export function StandIn({ trigger, eventsRef, ref, ...heard }: StandInProps) {
  useImperativeHandle(ref, () => trigger as HTMLButtonElement, [trigger]);
  useLayoutEffect(() => {
    eventsRef.current = {
      pointerdown: heard.onPointerDown,
      keydown: heard.onKeyDown,
      click: heard.onClick,
    };
    return () => {
      eventsRef.current = null;
    };
  });
  return null;
}
