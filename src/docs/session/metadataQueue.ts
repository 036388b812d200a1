import { isKivDocVersionConflictError } from "./documentApi.ts";

interface MetadataSaveOptions<Updates, Result> {
  /** How often a save is tried again over a newer base. */
  maxConflictRetries?: number;
  suspendContent?(): void;
  resumeContent?(): void;
  flushContent(): Promise<void> | undefined;
  saveMetadata(save: {
    updates: Updates;
    baseVersion: number | null;
    baseUpdatedAt: string | null;
  }): Promise<Result>;
  getBaseVersion(): number | null;
  getBaseUpdatedAt(): string | null;
  refreshAfterVersionConflict?(error: unknown): Promise<void>;
  applyResult(result: Result): void;
}

/** Saves title, cover and the like one after the other; one that fails doesn't hold up the next. */
export function createMetadataSaveQueue<Updates, Result>(options: MetadataSaveOptions<Updates, Result>) {
  const { saveMetadata, refreshAfterVersionConflict } = options;
  const maxRetries = Math.max(0, options.maxConflictRetries ?? 2);
  let last: Promise<unknown> = Promise.resolve();

  async function save(updates: Updates): Promise<Result> {
    options.suspendContent?.();
    try {
      await options.flushContent();
      for (let retries = 0; ; retries++) {
        const [baseVersion, baseUpdatedAt] = [options.getBaseVersion(), options.getBaseUpdatedAt()];
        try {
          const result = await saveMetadata({ updates, baseVersion, baseUpdatedAt });
          options.applyResult(result);
          return result;
        } catch (error) {
          const isWorthAnother = isKivDocVersionConflictError(error) && retries < maxRetries;
          if (!refreshAfterVersionConflict || !isWorthAnother) throw error;
          await refreshAfterVersionConflict(error);
        }
      }
    } finally {
      options.resumeContent?.();
    }
  }

  return {
    enqueue(updates: Updates): Promise<Result> {
      const result = last.then(() => save(updates));
      last = result.catch(() => undefined);
      return result;
    },
  };
}
