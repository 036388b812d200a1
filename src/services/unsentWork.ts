import { createLogger } from "./log.ts";
import type { BucketItem, BucketSize, ClearOptions, ClearResult } from "./storageBuckets.ts";

/** What this person has made in one place and the server lacks, wherever it waits on this computer. */
export interface UnsentWork {
  /** The id of the document or deck. */
  id: string;
  label: string;
  bytes: number;
  metadata: Record<string, unknown>;
  clear(): Promise<void>;
}

const log = createLogger("UnsentWork");

/** Lets a storage bucket show it, and clear it after the person's word. */
export function unsentWork(list: () => Promise<readonly UnsentWork[]>) {
  return {
    sizeFn: async (): Promise<BucketSize> => {
      const all = await list();
      return { bytes: bytesOf(all), itemCount: all.length };
    },
    listFn: async (): Promise<BucketItem[]> =>
      (await list()).map(({ id, label, bytes, metadata }) => ({ id, label, bytes, metadata })),
    async clearFn({ dryRun, itemIds = [] }: ClearOptions = {}): Promise<ClearResult & { errors?: string[] }> {
      const all = await list();
      const chosen = itemIds.length > 0 ? all.filter(({ id }) => itemIds.includes(id)) : all;
      const cleared: UnsentWork[] = [];
      const errors: string[] = [];
      for (const work of chosen) {
        try {
          if (!dryRun) await work.clear();
          cleared.push(work);
        } catch (error) {
          errors.push(`${work.id}: ${error instanceof Error ? error.message : String(error)}`);
        }
      }
      const result = { clearedItemCount: cleared.length, freedBytes: bytesOf(cleared) };
      return errors.length > 0 ? { ...result, errors } : result;
    },
  };
}

const bytesOf = (all: readonly UnsentWork[]) => all.reduce((sum, { bytes }) => sum + bytes, 0);

/** A listing, or nothing where it can't be read now. */
export async function orNothing<Item>(listing: Promise<Item[]>): Promise<Item[]> {
  try {
    return await listing;
  } catch (error) {
    log.warn("unsent work can't be listed:", error);
    return [];
  }
}
