import { useSyncExternalStore } from "react";

/**
 * The same thing may be open in several panes. These registries know all of them; each app derives from it what its
 * monitor shows of the one that counts.
 */
export interface PaneFlags {
  isPaneActive?: boolean;
  isVisible?: boolean;
  isLoading?: boolean;
  hasError?: boolean;
}

export interface KeyedPaneHost<Meta> {
  instanceId: string;
  meta: Meta;
  /** Milliseconds since the epoch, as all times here. */
  registeredAt: number;
  metaUpdatedAt: number;
}

export interface PaneHost<Meta, Metrics> extends KeyedPaneHost<Meta> {
  metrics: Metrics | null;
  /** When the metrics were last read; 0 until there are any. */
  metricsUpdatedAt: number;
}

interface Timed {
  updatedAt?: number;
}

interface HostConfig<Meta> {
  /** What the host's panes show, for a diagnostics file. */
  kind: string;
  defaultMeta: Meta;
  mergeMeta(meta: Meta, update: Partial<Meta>): Meta;
}

interface PaneRuntimeConfig<Meta, Metrics, Snapshot> extends HostConfig<Meta> {
  deriveSnapshot(hosts: readonly PaneHost<Meta, Metrics>[]): Snapshot | null;
}

/** Keeps what is known of each pane; each has metrics of its own. */
export function createPaneRuntimeRegistry<Meta, Metrics extends Timed, Snapshot>({
  deriveSnapshot,
  ...config
}: PaneRuntimeConfig<Meta, Metrics, Snapshot>) {
  const { hosts, find, tell, operations } = createHosts<Meta, PaneHost<Meta, Metrics>, Snapshot>({
    ...config,
    create: (host) => ({ ...host, metrics: null, metricsUpdatedAt: 0 }),
    derive: deriveSnapshot,
  });
  return {
    ...operations,
    publishMetrics(instanceId: string, metrics: Metrics | null) {
      Object.assign(find(instanceId), { metrics, metricsUpdatedAt: metrics?.updatedAt ?? Date.now() });
      tell();
    },
    unregisterHost(instanceId: string) {
      if (hosts.delete(instanceId)) tell();
    },
  };
}

export interface KeyedMetrics<Metrics> {
  key: string;
  metrics: Metrics;
  updatedAt: number | undefined;
}

interface KeyedMetricsConfig<Meta, Metrics, Snapshot> extends HostConfig<Meta> {
  deriveSnapshot(
    hosts: readonly KeyedPaneHost<Meta>[],
    metricsByKey: ReadonlyMap<string, KeyedMetrics<Metrics>>,
  ): Snapshot | null;
  /** A metric's key in its plain form; nothing for a key that names nothing. */
  normalizeMetricKey(key: string): string | undefined;
  getMetricKeyFromMeta(meta: Meta): string | undefined;
}

/** Panes that show the same thing share its metrics, which go with the last of them. */
export function createKeyedMetricsRegistry<Meta, Metrics extends Timed, Snapshot>({
  deriveSnapshot,
  normalizeMetricKey,
  getMetricKeyFromMeta,
  ...config
}: KeyedMetricsConfig<Meta, Metrics, Snapshot>) {
  const metricsByKey = new Map<string, KeyedMetrics<Metrics>>();
  const { hosts, tell, operations } = createHosts<Meta, KeyedPaneHost<Meta>, Snapshot>({
    ...config,
    create: (host) => host,
    derive: (all) => deriveSnapshot(all, metricsByKey),
    onMetaChanged: forgetUnshown,
  });
  /** Forgets the figures of what a pane showed before it has gone on to something else, or away. */
  function forgetUnshown(before: Meta) {
    const key = getMetricKeyFromMeta(before);
    const isShown = [...hosts.values()].some(({ meta }) => getMetricKeyFromMeta(meta) === key);
    if (key !== undefined && !isShown) metricsByKey.delete(key);
  }
  return {
    ...operations,
    publishMetrics(rawKey: string, metrics: Metrics | null) {
      const key = normalizeMetricKey(rawKey);
      if (key === undefined) return;
      if (metrics) metricsByKey.set(key, { key, metrics, updatedAt: metrics.updatedAt });
      else metricsByKey.delete(key);
      tell();
    },
    unregisterHost(instanceId: string) {
      const host = hosts.get(instanceId);
      if (!host) return;
      hosts.delete(instanceId);
      forgetUnshown(host.meta);
      tell();
    },
  };
}

interface Hosts<Meta, Host, Snapshot> extends HostConfig<Meta> {
  create(host: KeyedPaneHost<Meta>): Host;
  derive(hosts: readonly Host[]): Snapshot | null;
  onMetaChanged?(before: Meta): void;
}

const monitors = new Map<string, () => unknown>();
/** What people have written themselves is nobody else's business. */
const OWN_WORDS = new Set(["title", "tableName"]);

/** How that is doing at which the person is, of each kind, for whoever looks for a fault. */
export const describeOpenPanes = (): string =>
  [...monitors].map(([kind, read]) => `${kind}: ${describe(read)}`).join("\n");

/** What is in trouble may fail to tell. */
function describe(read: () => unknown): string {
  try {
    return JSON.stringify(read(), (name, value: unknown) => (OWN_WORDS.has(name) ? undefined : value), 2);
  } catch (error) {
    return String(error);
  }
}

function createHosts<Meta, Host extends KeyedPaneHost<Meta>, Snapshot>({
  kind,
  defaultMeta,
  mergeMeta,
  create,
  derive,
  onMetaChanged,
}: Hosts<Meta, Host, Snapshot>) {
  const hosts = new Map<string, Host>();
  const listeners = new Set<() => void>();
  let snapshot: Snapshot | null = null;

  function find(instanceId: string): Host {
    const now = Date.now();
    const host =
      hosts.get(instanceId) ??
      create({ instanceId, meta: { ...defaultMeta }, registeredAt: now, metaUpdatedAt: now });
    hosts.set(instanceId, host);
    return host;
  }
  function tell() {
    snapshot = derive([...hosts.values()]);
    for (const listener of listeners) listener();
  }
  function updateHost(instanceId: string, update: Partial<Meta> = {}) {
    const host = find(instanceId);
    const before = host.meta;
    host.meta = mergeMeta(before, update);
    host.metaUpdatedAt = Date.now();
    onMetaChanged?.(before);
    tell();
  }
  const subscribe = (listener: () => void) => {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  };
  const getSnapshot = () => snapshot;
  monitors.set(kind, getSnapshot);
  const useSnapshot = () => useSyncExternalStore(subscribe, getSnapshot, () => null);
  return {
    hosts,
    find,
    tell,
    operations: { registerHost: updateHost, updateHost, subscribe, getSnapshot, useSnapshot },
  };
}

/** The pane with the highest one answers for all that show the same. */
export const panePriorityScore = (flags: PaneFlags, hasRecentMetrics: boolean): number =>
  (flags.isPaneActive ? 100 : 0) +
  (flags.isVisible ? 20 : 0) +
  (flags.isLoading ? 0 : 4) +
  (flags.hasError ? 0 : 2) +
  (hasRecentMetrics ? 1 : 0);

export type PanePriority = "active-pane" | "visible-pane" | "recent-update" | "none";

export function describePanePriority(flags: PaneFlags): PanePriority {
  if (flags.isPaneActive) return "active-pane";
  if (flags.isVisible) return "visible-pane";
  return flags.isLoading || flags.hasError ? "none" : "recent-update";
}

export const countVisibleHosts = (hosts: readonly { meta: PaneFlags }[]): number =>
  hosts.filter(({ meta }) => meta.isVisible).length;

export const countActivePaneHosts = (hosts: readonly { meta: PaneFlags }[]): number =>
  hosts.filter(({ meta }) => meta.isPaneActive).length;

export const latestMetricsHost = <Meta, Metrics>(
  hosts: readonly PaneHost<Meta, Metrics>[],
): PaneHost<Meta, Metrics> | null =>
  hosts
    .filter(({ metrics }) => metrics !== null)
    .toSorted((a, b) => b.metricsUpdatedAt - a.metricsUpdatedAt)[0] ?? null;
