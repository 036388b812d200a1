import { autoUpdate, flip, hide, offset, shift, useFloating } from "@floating-ui/react-dom";
import type { LucideIcon } from "lucide-react";
import { createContext, type ReactNode, type RefObject, use, useEffect, useState } from "react";
import { createPortal } from "react-dom";
import { IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { useOverlayContainer } from "#src/ui/overlayContainer.tsx";
import { Toolbar, ToolbarItem } from "#src/ui/toolbar.tsx";

export interface ElementToolbarProps {
  /** The element to which the toolbar belongs. */
  anchorRef: RefObject<Element | null>;
  label: string;
  /** The tools, each in a `ToolbarItem`. */
  children: ReactNode;
}

/**
 * Whether an element's toolbar shows: it lies outside of its pane, and so wouldn't go with that when another tab is
 * opened.
 */
export const ToolbarsShown = createContext(true);

/** The tools for what is held or written on the page, above it. A press in it leaves the keyboard where it is. */
export function ElementToolbar({ anchorRef, label, children }: ElementToolbarProps) {
  const container = useOverlayContainer() ?? document.body;
  const isShown = use(ToolbarsShown);
  const isDragging = useIsDragging();
  const { refs, floatingStyles, middlewareData, isPositioned } = useFloating({
    placement: "top",
    middleware: [offset(8), flip({ padding: 8 }), shift({ padding: 8 }), hide()],
    whileElementsMounted: autoUpdate,
  });
  // by then the element around it is known as well
  useEffect(() => refs.setReference(anchorRef.current), [refs, anchorRef]);
  return createPortal(
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- its toolbar has the buttons
    <div
      ref={refs.setFloating}
      data-canvas-ui="true"
      style={floatingStyles}
      onMouseDown={(event) => {
        event.stopPropagation();
        if (!(event.target instanceof HTMLInputElement)) event.preventDefault();
      }}
      onPointerDown={(event) => event.stopPropagation()}
      onDoubleClick={(event) => event.stopPropagation()}
      className={cx(
        "z-(--layer-panel) w-max rounded-card border border-line bg-raised p-[3px] text-base shadow-floating",
        (!isShown || !isPositioned || isDragging || middlewareData.hide?.referenceHidden) && "invisible",
      )}
    >
      <Toolbar aria-label={label} entries={[]}>
        {children}
      </Toolbar>
    </div>,
    container,
  );
}

export interface ToolProps {
  label: string;
  icon: LucideIcon;
  shortcut?: string | undefined;
  pressed?: boolean;
  onClick: () => void;
}

export const Tool = ({ icon: Icon, ...rest }: ToolProps) => (
  <ToolbarItem>
    <IconButton {...rest}>
      <Icon size={16} />
    </IconButton>
  </ToolbarItem>
);

const STILL_PX = 3;

/** What is being moved has no tools. */
function useIsDragging(): boolean {
  const [isDragging, setDragging] = useState(false);
  useEffect(() => {
    const listening = new AbortController();
    const options = { signal: listening.signal, capture: true };
    let start: PointerEvent | undefined;
    window.addEventListener("pointerdown", (event) => void (start = event), options);
    window.addEventListener(
      "pointermove",
      (event) => {
        if (start && Math.hypot(event.clientX - start.clientX, event.clientY - start.clientY) > STILL_PX)
          setDragging(true);
      },
      options,
    );
    for (const end of ["pointerup", "pointercancel"] as const)
      window.addEventListener(
        end,
        () => {
          start = undefined;
          setDragging(false);
        },
        options,
      );
    return () => listening.abort();
  }, []);
  return isDragging;
}
