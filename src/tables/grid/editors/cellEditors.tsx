/*
 * Mounts the page elements that belong to the grid's current state: the panel of a running edit,
 * loading marks, error signs and the frame of the draft row. One snapshot from the grid's store
 * decides about all of them, so they change together. A session has one editor kind, hence at most
 * one panel shows, and kinds other than the three named here get none.
 */
import { type ReactNode, useSyncExternalStore } from "react";
import { cx } from "#src/ui/className.ts";
import type { GridOverlaySource } from "../input/createGrid.ts";
import { BesideElement } from "./besideElement.tsx";
import { CellLoadingOverlay } from "./cellLoadingOverlay.tsx";
import { CellErrors } from "./errorIndicator.tsx";
import { GridDatePanel } from "./gridDatePanel.tsx";
import { GridUserEditor } from "./gridUserEditor.tsx";
import { PrefillingRowFrame } from "./prefillingRowFrame.tsx";
import { SelectEditor } from "./selectEditor.tsx";

/** What lies over the grid as elements of the page: lists and panels of editors, errors, the draft row's frame. */
export function GridOverlays({ grid }: { grid: GridOverlaySource }) {
  // React compares snapshots by identity, so read has to return the same object until something
  // changed. Both functions are handed over detached and must work without their grid as this.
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

/**
 * Hangs on the grid's textarea and is placed anew whenever the grid notifies its subscribers.
 * React events pass through portals to the React parents, so without stopPropagation a press in
 * here would reach them too.
 */
const BesideCell = ({ grid, isWide, children }: BesideCellProps) => (
  <BesideElement
    element={grid.textarea}
    follow={grid.subscribe}
    data-grid-overlay={isWide ? "date-editor" : "list-editor"}
    className={cx("outline-none", isWide ? "w-85" : "w-70")}
    // a press between its controls is no leaving
    tabIndex={-1}
    onPointerDown={(event) => event.stopPropagation()}
  >
    {children}
  </BesideElement>
);
