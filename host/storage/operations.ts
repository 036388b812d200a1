import { rm } from "node:fs/promises";
import { CLEARABLE_BUCKETS, type StorageManagerOperations } from "#protocol/host/storage.ts";
import { sizeOf } from "../checkpoints/checkpoints.ts";
import { letGoOldStates } from "../checkpoints/tidy.ts";
import { HostFailure } from "../core/failure.ts";
import { filesBelow, kindOf, measure, type Person } from "./measure.ts";

interface StorageOptions {
  dataDir: string;
  /** The folders' earlier states. */
  states: string;
  person: () => Promise<Person>;
}

/** What is kept on this computer, for the person who wants to know and to have room. */
export function createStorageOperations({
  dataDir,
  states,
  person,
}: StorageOptions): StorageManagerOperations {
  return {
    measure: async () => measure(dataDir, await person()),
    async clear(bucket) {
      if (!CLEARABLE_BUCKETS.includes(bucket)) throw new HostFailure("NOT_FOUND", "This can't be cleared.");
      if (bucket === "checkpoints") return { freedBytes: await letGo() };
      const owner = await person();
      let freedBytes = 0;
      for await (const { path, steps, bytes } of filesBelow(dataDir)) {
        if (kindOf(steps, owner).bucket !== bucket) continue;
        const isGone = await rm(path).then(
          () => true,
          () => false,
        );
        if (isGone) freedBytes += bytes;
      }
      return { freedBytes };
    },
  };

  /** Clears what every week clears: what is younger comes back whenever somebody wants it. */
  async function letGo(): Promise<number> {
    const size = () => sizeOf(states).catch(() => 0);
    const before = await size();
    await letGoOldStates(states);
    return Math.max(0, before - (await size()));
  }
}
