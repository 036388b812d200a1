import { Dialog as Primitive } from "radix-ui";
import {
  type ComponentProps,
  createContext,
  type KeyboardEvent as ReactKeyboardEvent,
  type ReactNode,
  use,
  useEffect,
  useEffectEvent,
  useRef,
  useState,
} from "react";
import { useInPause } from "./unasked.ts";

/**
 * A dialog in a pane belongs to the pane alone: the others stay usable, and a press or a key there leaves it open with
 * all that was typed. Whether it stands in a pane is known only to its content, so the content has the primitive's
 * root to itself.
 */

interface OpenState {
  isOpen: boolean;
  setOpen: (open: boolean) => void;
  modal: boolean | undefined;
}

const OpenContext = createContext<OpenState>({ isOpen: false, setOpen: () => {}, modal: undefined });

/** What holds the trigger and the content, and knows whether it is open. */
export function DialogRoot({
  open,
  defaultOpen = false,
  onOpenChange,
  modal,
  children,
}: ComponentProps<typeof Primitive.Root>) {
  const [own, setOwn] = useState(defaultOpen);
  const isOpen = useInPause(open ?? own);
  const setOpen = (next: boolean) => {
    if (open === undefined) setOwn(next);
    onOpenChange?.(next);
  };
  return (
    <OpenContext value={{ isOpen, setOpen, modal }}>
      <Primitive.Root open={isOpen} onOpenChange={setOpen} modal={modal}>
        {children}
      </Primitive.Root>
    </OpenContext>
  );
}

/** Whether the dialog has been open: until then there is nothing of it to draw. */
export function useWasOpen(): boolean {
  const { isOpen } = use(OpenContext);
  const [wasOpen, setWasOpen] = useState(isOpen);
  if (isOpen && !wasOpen) setWasOpen(true);
  return wasOpen || isOpen;
}

/**
 * Around backdrop and box. Without a pane the dialog covers the window. Opened again while it still fades away it
 * begins afresh: the old box would keep its old entries, and leave the keyboard with what has it meanwhile.
 */
export function DialogLayer({ pane, children }: { pane: HTMLElement | null; children: ReactNode }) {
  const { isOpen, setOpen, modal = pane === null } = use(OpenContext);
  const [opening, setOpening] = useState({ isOpen, count: 0 });
  if (opening.isOpen !== isOpen) setOpening({ isOpen, count: opening.count + Number(isOpen) });
  return (
    <Primitive.Root key={opening.count} open={isOpen} onOpenChange={setOpen} modal={modal}>
      <Primitive.Portal container={pane}>{children}</Primitive.Portal>
    </Primitive.Root>
  );
}

type Outside = CustomEvent<{ originalEvent: Event }>;

/** Presses and the focus elsewhere in the window are nothing that closes a dialog of this pane. */
export function exceptBeyond<Event extends Outside>(
  pane: HTMLElement | null,
  onInteractOutside?: (event: Event) => void,
) {
  return (event: Event) => {
    const { target } = event.detail.originalEvent;
    if (pane && target instanceof Node && !pane.contains(target)) event.preventDefault();
    else onInteractOutside?.(event);
  };
}

interface OpenDialog {
  pane: HTMLElement;
  close: () => void;
}

const openDialogs: OpenDialog[] = [];

/** Escape closes the dialog of the pane that has the focus, not the one that opened last. */
export function closeWhereTheFocusIs(pane: HTMLElement | null, onEscape?: (event: KeyboardEvent) => void) {
  return (event: KeyboardEvent) => {
    const isElsewhere = (place: HTMLElement) => !place.contains(document.activeElement);
    if (!pane || !isElsewhere(pane)) return onEscape?.(event);
    event.preventDefault();
    openDialogs.findLast((dialog) => !isElsewhere(dialog.pane))?.close();
  };
}

/** Around all that is in the box: while it is open, nothing else in its pane can be reached. */
export function PaneGuard({ pane, children }: { pane: HTMLElement | null; children: ReactNode }) {
  const box = useRef<HTMLDivElement>(null);
  const { setOpen } = use(OpenContext);
  const close = useEffectEvent(() => setOpen(false));
  useEffect(() => {
    if (!pane) return;
    const dialog = { pane, close: () => close() };
    openDialogs.push(dialog);
    const covered = [...pane.children].filter(
      (element) => !element.contains(box.current) && !element.matches(`[inert], [${BACKDROP_MARK}]`),
    );
    for (const element of covered) element.setAttribute("inert", "");
    return () => {
      openDialogs.splice(openDialogs.indexOf(dialog), 1);
      for (const element of covered) element.removeAttribute("inert");
    };
  }, [pane]);
  if (!pane) return children;
  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- it only lets a key pass
    <div ref={box} onKeyDown={leaveByTab} className="contents">
      {children}
    </div>
  );
}

/** The primitive would lead the tab key back to the box's beginning, away from the other panes. */
function leaveByTab(event: ReactKeyboardEvent): void {
  if (event.key === "Tab") event.stopPropagation();
}

export const BACKDROP_MARK = "data-backdrop";
