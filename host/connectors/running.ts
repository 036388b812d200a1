import { type ConnectOptions, connect, type OpenConnector } from "./connect.ts";
import { connectorFailure } from "./failure.ts";

/** A connector's program or connection stays for a while, since most calls come one after the other. */
const LINGER_MS = 10 * 60_000;
const MOST_OPEN = 10;
const MOST_CRASHES = 3;
const CRASHES_WITHIN_MS = 5 * 60_000;

interface Running {
  opening: Promise<OpenConnector>;
  uses: number;
  lastUse: number;
  leaving?: NodeJS.Timeout;
  /** Ends the connector when nobody wants it any more, also while it is being opened. */
  stopping: AbortController;
}

/** The connectors that are open now. */
export function createRunningConnectors(onBroken: (key: string) => void) {
  const running = new Map<string, Running>();
  const crashes = new Map<string, number[]>();

  return {
    isOpen: (key: string) => running.has(key),

    /** Opened by the first use. What `act` does counts as one until it has ended. */
    async use<Answer>(
      key: string,
      optionsFor: (signal: AbortSignal) => Promise<ConnectOptions>,
      act: (connector: OpenConnector, isNew: boolean) => Promise<Answer>,
    ): Promise<Answer> {
      const known = running.get(key);
      const entry = known ?? open(key, optionsFor);
      entry.uses++;
      clearTimeout(entry.leaving);
      try {
        return await act(await entry.opening, !known);
      } finally {
        entry.uses--;
        entry.lastUse = Date.now();
        if (entry.uses === 0) entry.leaving = setTimeout(() => void stop(key, entry), LINGER_MS).unref();
      }
    },

    async stop(key: string) {
      const entry = running.get(key);
      if (entry) await stop(key, entry);
    },

    /** Forgives crashes, once somebody has looked after the connector. */
    forgive: (key: string) => void crashes.delete(key),

    stopAll: (wanted: (key: string) => boolean = () => true) =>
      Promise.all([...running].filter(([key]) => wanted(key)).map(([key, entry]) => stop(key, entry))),
  };

  function open(key: string, optionsFor: (signal: AbortSignal) => Promise<ConnectOptions>): Running {
    if (crashesOf(key).length >= MOST_CRASHES) throw connectorFailure("CRASHED");
    makeRoom();
    const stopping = new AbortController();
    const entry: Running = { opening: start(), uses: 0, lastUse: Date.now(), stopping };
    running.set(key, entry);
    entry.opening.catch(() => running.get(key) === entry && running.delete(key));
    return entry;

    async function start(): Promise<OpenConnector> {
      const connector = await connect(await optionsFor(stopping.signal));
      connector.client.onclose = () => {
        if (running.get(key) === entry) running.delete(key);
        clearTimeout(entry.leaving);
        if (stopping.signal.aborted) return;
        crashes.set(key, [...crashesOf(key), Date.now()]);
        if (crashesOf(key).length >= MOST_CRASHES) onBroken(key);
      };
      return connector;
    }
  }

  function crashesOf(key: string): number[] {
    return (crashes.get(key) ?? []).filter((at) => Date.now() - at < CRASHES_WITHIN_MS);
  }

  /** Ends the connector that was idle longest. */
  function makeRoom() {
    if (running.size < MOST_OPEN) return;
    const [idle] = [...running]
      .filter(([, { uses }]) => uses === 0)
      .sort(([, one], [, other]) => one.lastUse - other.lastUse);
    if (!idle) throw new Error(`${MOST_OPEN} connectors are at work. Try again in a moment.`);
    void stop(...idle);
  }

  async function stop(key: string, entry: Running) {
    if (running.get(key) === entry) running.delete(key);
    entry.stopping.abort();
    clearTimeout(entry.leaving);
    const connector = await entry.opening.catch(() => null);
    await connector?.close().catch(() => undefined);
  }
}
