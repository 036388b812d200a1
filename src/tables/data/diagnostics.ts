/**
 * How tables do in this window: how smoothly they scroll, how long their changes take, and what fails. Whoever looks
 * for a fault reads it in the console by `__NORVANE_TABLE_ENGINE_METRICS_PRINT__()`.
 */
export interface EngineMetricsSnapshot {
  baseline: Readonly<Record<string, EngineBucketSummary>>;
  current: EngineBucketSummary;
  currentEngineId: string;
  currentScopeId: string;
}

export interface EngineBucketSummary {
  engineId: string;
  scopeId: string;
  /** Frames a second, one sample for each time that somebody has scrolled. */
  scrollFps: Statistics;
  /** The times from a change to the server's answer. */
  inputLatencyMs: Statistics;
  errorRate: { totalOperations: number; operationErrors: number; runtimeErrors: number; ratePct: number };
  /** Milliseconds since the epoch; 0: never. */
  updatedAt: number;
}

interface Statistics {
  count: number;
  average: number;
  p95: number;
}

declare global {
  interface Window {
    __NORVANE_TABLE_ENGINE_METRICS__?: EngineMetricsSnapshot;
    __NORVANE_TABLE_ENGINE_METRICS_PRINT__?: () => EngineMetricsSnapshot;
  }
}

const ENGINE = { engineId: "canvas", scopeId: "window" };
const KEPT_SAMPLES = 200;
/** How long without a movement it takes for the person to have stopped. */
const IDLE_MS = 200;
/** How long a frame can take. Others come from a window that was hidden, or two events in one frame. */
const FRAME_MS = { min: 4, max: 500 };

const scrollFps: number[] = [];
const latencies: number[] = [];
const counts = { operations: 0, operationErrors: 0, runtimeErrors: 0 };

/** Called at every scroll event; frames are counted until it rests. */
export function markScrollActivity(): void {
  const isRunning = lastScroll > 0;
  lastScroll = performance.now();
  if (!isRunning) requestAnimationFrame((now) => countFrames(now, []));
}
let lastScroll = 0;

function countFrames(before: number, intervals: number[]): void {
  requestAnimationFrame((now) => {
    intervals.push(now - before);
    if (now - lastScroll < IDLE_MS) return countFrames(now, intervals);
    lastScroll = 0;
    const rates = intervals
      .filter((interval) => interval >= FRAME_MS.min && interval <= FRAME_MS.max)
      .map((interval) => 1_000 / interval);
    if (rates.length > 0) add(scrollFps, averageOf(rates));
  });
}

/** Notes how long a change took, and whether it went wrong. */
export async function trackMutationLatency<Answer>(operation: () => Promise<Answer>): Promise<Answer> {
  const begun = performance.now();
  counts.operations++;
  try {
    return await operation();
  } catch (error) {
    counts.operationErrors++;
    throw error;
  } finally {
    add(latencies, performance.now() - begun);
  }
}

/** Notes that something could not be painted. */
export function reportRendererError(): void {
  counts.runtimeErrors++;
  publish();
}

function add(samples: number[], sample: number): void {
  samples.push(sample);
  if (samples.length > KEPT_SAMPLES) samples.shift();
  publish();
}

export function readEngineMetrics(updatedAt = 0): EngineMetricsSnapshot {
  const { operations, operationErrors, runtimeErrors } = counts;
  const tries = operations + runtimeErrors;
  const ratePct = tries === 0 ? 0 : Math.round(((operationErrors + runtimeErrors) / tries) * 10_000) / 100;
  const current = {
    ...ENGINE,
    scrollFps: statisticsOf(scrollFps),
    inputLatencyMs: statisticsOf(latencies),
    errorRate: { totalOperations: operations, operationErrors, runtimeErrors, ratePct },
    updatedAt,
  };
  const { engineId: currentEngineId, scopeId: currentScopeId } = ENGINE;
  return {
    baseline: { [`${currentEngineId}:${currentScopeId}`]: current },
    current,
    currentEngineId,
    currentScopeId,
  };
}

function publish(): void {
  const snapshot = readEngineMetrics(Date.now());
  window.__NORVANE_TABLE_ENGINE_METRICS__ = snapshot;
  window.__NORVANE_TABLE_ENGINE_METRICS_PRINT__ = () => {
    // oxlint-disable-next-line no-console -- what the call is for
    console.table(Object.entries(snapshot.baseline).map(([bucket, summary]) => rowOf(bucket, summary)));
    return snapshot;
  };
  window.dispatchEvent(new CustomEvent("norvane:table-engine-metrics", { detail: snapshot }));
}

const rowOf = (
  bucket: string,
  { engineId, scopeId, errorRate, updatedAt, ...summary }: EngineBucketSummary,
) => ({
  bucket,
  engine: engineId,
  scope: scopeId,
  scrollFpsP95: summary.scrollFps.p95,
  inputLatencyP95Ms: summary.inputLatencyMs.p95,
  errorRatePct: errorRate.ratePct,
  operations: errorRate.totalOperations,
  operationErrors: errorRate.operationErrors,
  runtimeErrors: errorRate.runtimeErrors,
  updatedAt: updatedAt ? new Date(updatedAt).toISOString() : "-",
});

function statisticsOf(samples: readonly number[]): Statistics {
  const sorted = samples.toSorted((one, other) => one - other);
  const p95 = sorted[Math.min(sorted.length - 1, Math.floor(sorted.length * 0.95))] ?? 0;
  return { count: samples.length, average: averageOf(samples), p95 };
}

const averageOf = (samples: readonly number[]) =>
  samples.length === 0 ? 0 : samples.reduce((sum, sample) => sum + sample, 0) / samples.length;
