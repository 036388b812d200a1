import type { Asker } from "#protocol/agent/operations.ts";
import type { RunRef, Transcripts } from "./contracts.ts";
import { rootOf } from "./lineage.ts";

/**
 * Who has an agent work, where that isn't its person. What they wrote stays in the conversation, and they may ask again:
 * so it goes on for them, also in what the person writes there.
 */
export function createAskers({ readLocal }: Pick<Transcripts, "readLocal">) {
  const known = new WeakMap<RunRef, Promise<Asker | undefined>>();

  return function askerOf(run: RunRef): Promise<Asker | undefined> {
    const root = rootOf(run);
    const standing = known.get(root) ?? find(root);
    known.set(root, standing);
    return standing;
  };

  async function find({ session, options }: RunRef): Promise<Asker | undefined> {
    if (options.asker) return options.asker;
    const messages = (await readLocal(session)) ?? [];
    return messages.findLast(({ metadata }) => metadata?.asker)?.metadata?.asker;
  }
}
