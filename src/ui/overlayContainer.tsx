import { createContext, type ReactNode, type RefObject, use, useSyncExternalStore } from "react";

const OverlayContainerContext = createContext<HTMLElement | null>(null);

export interface OverlayContainerProviderProps {
  /** The positioned element that holds the dialogs, menus and popovers opened below. */
  containerRef: RefObject<HTMLElement | null>;
  children: ReactNode;
}

/** Keeps the overlays of a pane inside the pane. */
export function OverlayContainerProvider({ containerRef, children }: OverlayContainerProviderProps) {
  // The reference is filled only after the first drawing. Read as a store, it is looked at again right then.
  const container = useSyncExternalStore(neverTells, () => containerRef.current);
  return <OverlayContainerContext value={container}>{children}</OverlayContainerContext>;
}

/** The element to open in, or nothing for document level: the caller's own where it gives one, else the nearest. */
export function useOverlayContainer(own?: HTMLElement | null): HTMLElement | null {
  const nearest = use(OverlayContainerContext);
  return own === undefined ? nearest : own;
}

const neverTells = () => () => {};
