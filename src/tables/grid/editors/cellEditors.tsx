import { autoUpdate, flip, offset, shift, useFloating } from "@floating-ui/react-dom";
import { type ReactNode, useEffect, useLayoutEffect, useSyncExternalStore } from "react";
import { createPortal } from "react-dom";
import { cx } from "#src/ui/className.ts";
import { useOverlayContainer } from "#src/ui/overlayContainer.tsx";
import type { GridOverlaySource } from "../input/createGrid.ts";
import { CellLoadingOverlay } from "./cellLoadingOverlay.tsx";
import { CellErrors } from "./errorIndicator.tsx";
import { GridDatePanel } from "./gridDatePanel.tsx";
import { GridUserEditor } from "./gridUserEditor.tsx";
import { PrefillingRowFrame } from "./prefillingRowFrame.tsx";
import { SelectEditor } from "./selectEditor.tsx";

/** What lies over the grid as elements of the page: lists and panels of editors, errors, the draft row's frame. */
export function GridOverlays({ grid }: { grid: GridOverlaySource }) {
  const state = useSyncExternalStore(grid.subscribe, grid.read);
  const { session, props } = state;
  const kind = session?.editor.kind;
  return (
    <>
      {session && (kind === "date" || kind === "select" || kind === "user") && (
        <BesideCell grid={grid} isWide={kind === "date"}>
          {kind === "date" && <GridDatePanel grid={grid} session={session} />}
          {kind === "select" && <SelectEditor grid={grid} session={session} />}
          {kind === "user" && <GridUserEditor grid={grid} session={session} />}
        </BesideCell>
      )}
      {((props.cellLoadings?.length ?? 0) > 0 || (props.columnLoadings?.length ?? 0) > 0) && (
        <CellLoadingOverlay state={state} />
      )}
      {props.cellErrors.length > 0 && <CellErrors state={state} />}
      {props.prefilling && <PrefillingRowFrame grid={grid} state={state} {...props.prefilling} />}
    </>
  );
}

interface BesideCellProps {
  grid: GridOverlaySource;
  isWide: boolean;
  children: ReactNode;
}

function BesideCell({ grid, isWide, children }: BesideCellProps) {
  const container = useOverlayContainer();
  const { refs, floatingStyles, update } = useFloating({
    placement: "bottom-start",
    strategy: "fixed",
    middleware: [offset(4), flip({ padding: 8 }), shift({ padding: 8 })],
    whileElementsMounted: autoUpdate,
  });
  useLayoutEffect(() => refs.setReference(grid.textarea), [refs, grid]);
  // The cell moves with the grid, of which the browser tells nothing.
  useEffect(() => grid.subscribe(update), [grid, update]);
  return createPortal(
    <div
      ref={refs.setFloating}
      data-grid-overlay={isWide ? "date-editor" : "list-editor"}
      style={{ ...floatingStyles, ...(isWide && { width: "min(340px, calc(100vw - 16px))" }) }}
      className={cx(
        "z-(--layer-menu) max-w-[calc(100vw-16px)] rounded-card border border-line bg-raised text-base text-foreground shadow-floating",
        !isWide && "w-70",
      )}
      onPointerDown={(event) => event.stopPropagation()}
    >
      {children}
    </div>,
    container ?? document.body,
  );
}
