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

/** The nearest container element, or nothing: then overlays open at document level. */
export function useOverlayContainer(): HTMLElement | null {
  return use(OverlayContainerContext);
}

const neverTells = () => () => {};
