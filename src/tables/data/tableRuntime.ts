/*
 * Sums up how an open table is doing and picks the one that counts as the person's current table.
 * buildTableRuntimeMetrics reads a surface and its session at one moment; tableRuntimeMonitor
 * takes such metrics by table id, beside the hosts that show tables, and has
 * deriveTableRuntimeSnapshot make one snapshot of both. Hosts and metrics meet only through the
 * table id, so a host without a table, or whose table has no metrics yet, still takes part and may
 * yield a snapshot with null metrics.
 */
import {
  countActivePaneHosts,
  countVisibleHosts,
  createKeyedMetricsRegistry,
  describePanePriority,
  type KeyedMetrics,
  type KeyedPaneHost,
  type PaneFlags,
  type PanePriority,
  panePriorityScore,
} from "#src/services/paneRuntime.ts";
import { type EngineBucketSummary, readEngineMetrics } from "./diagnostics.ts";
import { resolveDisplayedFields } from "./fieldLayout.ts";
import type { TableSurface } from "./types.ts";
import { shownView, viewOf } from "./viewQuery.ts";

export interface TablePaneRuntimeMeta extends PaneFlags {
  tableId: string | null;
  title: string | null;
  spaceId: string | null;
  organizationId: string | null;
  tabKey: string | null;
}

/** How an open table is doing. */
export interface TableRuntimeMetrics {
  tableName: string | null;
  tableRowCount: number;
  viewRowCount: number;
  fieldCount: number;
  visibleFieldCount: number;
  currentViewId: string | null;
  currentViewName: string | null;
  filterCount: number;
  sortCount: number;
  groupCount: number;
  hasSubRecordTree: boolean;
  isPersonalViewEnabled: boolean;
  isOnline: boolean;
  peerCount: number;
  /** Changes that aren't with the server yet. */
  pendingCount: number;
  engine: EngineBucketSummary;
  updatedAt: number;
}

export interface TableRuntimeSnapshot {
  owner: { instanceId: string } & TablePaneRuntimeMeta;
  ownerStrategy: PanePriority;
  metrics: TableRuntimeMetrics | null;
  mountedHostCount: number;
  visibleHostCount: number;
  activePaneHostCount: number;
  updatedAt: number | null;
}

export function buildTableRuntimeMetrics(surface: TableSurface): TableRuntimeMetrics {
  const { session, rows } = surface;
  const { table, fields, isOnline, people } = session.store.getState();
  const saved = viewOf(surface);
  // The counts below come from what shownView makes of the saved view and the surface's state.
  // Without a saved view they are 0, and the view's id and name are null.
  const view = saved && shownView(saved, surface.store.getState());
  // A filter counts unless its `enabled` is exactly false: of three with true, false and no flag
  // at all, 2 count.
  return {
    tableName: table?.name || null,
    tableRowCount: table?.row_count ?? 0,
    viewRowCount: rows.count,
    fieldCount: fields.length,
    visibleFieldCount: view ? resolveDisplayedFields(fields, view).length : 0,
    currentViewId: view?.id ?? null,
    currentViewName: view?.name ?? null,
    filterCount: view?.filters.filter(({ enabled }) => enabled !== false).length ?? 0,
    sortCount: view?.sorts.length ?? 0,
    groupCount: view?.groups.length ?? 0,
    hasSubRecordTree: rows.tree !== null,
    isPersonalViewEnabled: surface.store.getState().personal !== null,
    isOnline,
    peerCount: people.length,
    pendingCount: session.pending.count,
    engine: readEngineMetrics().current,
    updatedAt: Date.now(),
  };
}

type Host = KeyedPaneHost<TablePaneRuntimeMeta>;
type MetricsByTable = ReadonlyMap<string, KeyedMetrics<TableRuntimeMetrics>>;

/** The table that the person is at, of all that are open. */
function deriveTableRuntimeSnapshot(
  hosts: readonly Host[],
  metricsByTable: MetricsByTable,
): TableRuntimeSnapshot | null {
  const metricsOf = ({ meta }: Host) => metricsByTable.get(meta.tableId ?? "");
  const scoreOf = (host: Host) => panePriorityScore(host.meta, metricsOf(host) !== undefined);
  const changedAt = (host: Host) => Math.max(host.metaUpdatedAt, metricsOf(host)?.updatedAt ?? 0);
  // Priority decides first, then the latest change of meta or metrics, then the latest
  // registration. With equal scores, a host with meta from 500 and metrics from 900 counts as 900
  // and beats one with meta from 700 alone.
  const owner = hosts.toSorted(
    (a, b) => scoreOf(b) - scoreOf(a) || changedAt(b) - changedAt(a) || b.registeredAt - a.registeredAt,
  )[0];
  if (!owner) return null;
  // The counts span all hosts, while owner, metrics and time are the winner's; a time of 0 becomes
  // null.
  return {
    owner: { instanceId: owner.instanceId, ...owner.meta },
    ownerStrategy: describePanePriority(owner.meta),
    metrics: metricsOf(owner)?.metrics ?? null,
    mountedHostCount: hosts.length,
    visibleHostCount: countVisibleHosts(hosts),
    activePaneHostCount: countActivePaneHosts(hosts),
    updatedAt: changedAt(owner) || null,
  };
}

/** What the diagnostics file tells of somebody's table that is in trouble. */
export const tableRuntimeMonitor = createKeyedMetricsRegistry<
  TablePaneRuntimeMeta,
  TableRuntimeMetrics,
  TableRuntimeSnapshot
>({
  kind: "table",
  defaultMeta: { tableId: null, title: null, spaceId: null, organizationId: null, tabKey: null },
  // What the update leaves out keeps its value.
  mergeMeta: (meta, update) => ({ ...meta, ...update }),
  deriveSnapshot: deriveTableRuntimeSnapshot,
  // A key of blanks alone becomes undefined, as a null table id does below.
  normalizeMetricKey: (key) => key.trim() || undefined,
  getMetricKeyFromMeta: ({ tableId }) => tableId ?? undefined,
});
