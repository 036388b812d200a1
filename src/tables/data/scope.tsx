import {
  createContext,
  type ReactNode,
  useContext,
  useEffect,
  useMemo,
  useState,
  useSyncExternalStore,
} from "react";
import { useStore } from "zustand";
import type { TableRecord, TableView } from "#protocol/tables/model.ts";
import { insideOf } from "./session/inside.ts";
import { shownView } from "./viewQuery.ts";
import type { SurfaceState, TableState, TableSurface } from "./types.ts";

/** Makes a table, and the surface that shows it, current for everything below. */
const ScopeContext = createContext<TableSurface | null>(null);

export function TableScope({ surface, children }: { surface: TableSurface; children: ReactNode }) {
  return <ScopeContext value={surface}>{children}</ScopeContext>;
}

export function useTableSurface(): TableSurface {
  const surface = useContext(ScopeContext);
  if (!surface) throw new Error("there is no TableScope above");
  return surface;
}

export const useTable = <Selected,>(selector: (state: TableState) => Selected): Selected =>
  useStore(useTableSurface().session.store, selector);

export const useSurface = <Selected,>(selector: (state: SurfaceState) => Selected): Selected =>
  useStore(useTableSurface().store, selector);

/** The current view with everything that the person has laid over it; undefined until the table is there. */
export function useShownView(): TableView | undefined {
  const viewId = useSurface((state) => state.viewId);
  const view = useTable(({ views }) => views.find(({ id }) => id === viewId));
  const draft = useSurface((state) => state.draft);
  const personal = useSurface((state) => state.personal);
  return useMemo(() => view && shownView(view, { draft, personal }), [view, draft, personal]);
}

/** A record; undefined while it is on its way, and when it has gone. */
export const useRecord = (id: string): TableRecord | undefined => useReadRecord(id).record;

/** Those of these records that are there. The same list until one of them changes. */
export function useRecords(ids: readonly string[]): readonly TableRecord[] {
  const { records } = useTableSurface().session;
  const look = useMemo(() => {
    let known: readonly TableRecord[] = [];
    return () => {
      const found = ids.flatMap((id) => records.get(id) ?? []);
      const isSame = found.length === known.length && found.every((record, place) => record === known[place]);
      return isSame ? known : (known = found);
    };
  }, [records, ids]);
  return useSyncExternalStore(records.subscribe, look);
}

/** A record, or why it couldn't be read. */
export function useReadRecord(id: string): { record: TableRecord | undefined; error: unknown } {
  const { session } = useTableSurface();
  const { records, server } = insideOf(session);
  const record = useSyncExternalStore(records.subscribe, () => records.get(id));
  const [failure, setFailure] = useState<{ id: string; error: unknown }>();
  useEffect(() => {
    const hold = records.hold();
    hold.add([id]);
    if (!records.get(id))
      void server.record(id).then(
        (found) => void records.take([found]),
        (error: unknown) => setFailure({ id, error }),
      );
    return () => hold.end();
  }, [id, records, server]);
  return { record, error: !record && failure?.id === id ? failure.error : undefined };
}
