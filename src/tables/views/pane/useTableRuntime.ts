/*
 * Reports a table's pane to the runtime monitor in two effects: one publishes metrics at once and
 * after each change in three stores, the other describes the pane itself.
 */
import { use, useEffect, useId } from "react";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { PanePlace } from "#src/shell/panePlace.ts";
import { useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import { buildTableRuntimeMetrics, tableRuntimeMonitor } from "#src/tables/data/tableRuntime.ts";

/** Tells the monitor of this pane, as long as it is there. */
export function useTableRuntime(flags: { isPaneActive: boolean; isVisible: boolean }): void {
  const instanceId = useId();
  const surface = useTableSurface();
  const spaceId = use(PanePlace)?.spaceId ?? null;
  const title = useTable(({ table }) => table?.name ?? null);
  const organizationId = useTable(({ table }) => table?.organization_id ?? null);
  const { isPaneActive, isVisible } = flags;
  useEffect(() => {
    const { session, store, rows } = surface;
    const publish = () =>
      tableRuntimeMonitor.publishMetrics(session.tableId, buildTableRuntimeMetrics(surface));
    publish();
    const endings = [session.store.subscribe(publish), store.subscribe(publish), rows.subscribe(publish)];
    // Ends the subscriptions and takes the pane off the monitor. The effect below has the same two
    // dependencies among its own, so after a change of surface the pane is told again.
    return () => {
      for (const end of endings) end();
      tableRuntimeMonitor.unregisterHost(instanceId);
    };
  }, [surface, instanceId]);
  // Kept apart from the metrics, so that a new title or a hidden tab updates the description
  // without subscribing anew.
  useEffect(() => {
    const { tableId } = surface.session;
    const tabKey = contextRegistry.buildTabKey("kivdata", tableId) ?? null;
    const meta = { tableId, tabKey, title, spaceId, organizationId, isPaneActive, isVisible };
    tableRuntimeMonitor.updateHost(instanceId, meta);
  }, [surface, instanceId, title, spaceId, organizationId, isPaneActive, isVisible]);
}
