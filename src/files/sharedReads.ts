interface Read {
  bytes: Promise<Bytes>;
  controller: AbortController;
  /** How many wait for the file. */
  waiting: number;
}

type Bytes = Uint8Array<ArrayBuffer>;

export interface ReadRequest {
  /** The same for everybody who wants this file. */
  key: string;
  /** Whether the file never changes, so that it may be kept. */
  isKept: boolean;
  signal?: AbortSignal | undefined;
}

/** A file that was refused, and will be again if it is asked for at once. */
export class RefusedFile extends Error {}

/** How long a refusal counts: whoever presses again after this wants to know anew. */
const REFUSED_MS = 10_000;

/** Reads files once for all who want the same one at a time; the last ones are kept, up to so many bytes. */
export function createSharedReads(maxBytes: number, now = () => performance.now()) {
  const running = new Map<string, Read>();
  /** The one that was used last comes last. */
  const kept = new Map<string, Bytes>();
  const refused = new Map<string, { error: RefusedFile; until: number }>();
  let generation = 0;

  async function start(
    { key, isKept }: ReadRequest,
    signal: AbortSignal,
    read: (signal: AbortSignal) => Promise<Bytes>,
  ): Promise<Bytes> {
    const begun = generation;
    try {
      const bytes = await read(signal);
      if (isKept && begun === generation) keep(key, bytes);
      return bytes;
    } catch (error) {
      if (error instanceof RefusedFile && !signal.aborted && begun === generation)
        refused.set(key, { error, until: now() + REFUSED_MS });
      throw error;
    }
  }

  function keep(key: string, bytes: Bytes): void {
    kept.delete(key);
    kept.set(key, bytes);
    let size = [...kept.values()].reduce((sum, { length }) => sum + length, 0);
    for (const [oldest, { length }] of kept) {
      if (size <= maxBytes) break;
      kept.delete(oldest);
      size -= length;
    }
  }

  return {
    /** Each gets bytes of their own. The read ends when nobody waits for it any more. */
    async read(request: ReadRequest, read: (signal: AbortSignal) => Promise<Bytes>): Promise<Bytes> {
      const { key, signal } = request;
      signal?.throwIfAborted();
      const known = kept.get(key);
      if (known) {
        keep(key, known);
        return known.slice();
      }
      const failure = refused.get(key);
      if (failure && failure.until > now()) throw failure.error;
      refused.delete(key);

      let shared = running.get(key);
      if (!shared) {
        const controller = new AbortController();
        shared = { controller, waiting: 0, bytes: start(request, controller.signal, read) };
        running.set(key, shared);
      }
      const own = shared;
      own.waiting++;
      const end = () => {
        if (running.get(key) === own) running.delete(key);
      };
      own.bytes.then(end, end);
      const gone = Promise.withResolvers<never>();
      const leave = () => gone.reject(signal?.reason);
      signal?.addEventListener("abort", leave);
      try {
        return (await Promise.race([own.bytes, gone.promise])).slice();
      } finally {
        signal?.removeEventListener("abort", leave);
        if (--own.waiting === 0 && running.get(key) === own) {
          end();
          own.controller.abort();
        }
      }
    },

    /** Forgets all kept files. What somebody has read stays with them. */
    forget(): void {
      generation++;
      kept.clear();
      refused.clear();
    },
  };
}
