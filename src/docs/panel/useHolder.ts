import { useId, useLayoutEffect } from "react";
import { createStore, type StoreApi, useStore } from "zustand";
import type { DocumentSession } from "../session/session.ts";

const holders = new WeakMap<DocumentSession, StoreApi<{ paneId: string | null }>>();

/**
 * A document has one text, which can stand in one place only. It stays with the pane that showed it last, also while
 * nobody sees that, and goes over to another one that comes into sight.
 */
export function useHolder(session: DocumentSession, isVisible: boolean): boolean {
  const own = useId();
  const holder = holders.get(session) ?? createStore(() => ({ paneId: null as string | null }));
  holders.set(session, holder);
  const paneId = useStore(holder, (state) => state.paneId);
  useLayoutEffect(() => {
    if (isVisible) holder.setState({ paneId: own });
  }, [holder, own, isVisible]);
  return paneId === own;
}
