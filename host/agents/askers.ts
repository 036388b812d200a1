import { goesOn, isQuestion } from "#protocol/agent/messages.ts";
import type { Asker } from "#protocol/agent/operations.ts";
import type { RunRef, Transcripts } from "./contracts.ts";
import { rootOf } from "./lineage.ts";

/**
 * Remembers for whom an agent works when that isn't its own person: they go on reading in the conversation, so what its
 * person writes there later is for them, too.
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
    // "go on" gives nobody's words the person's rights
    const asked = messages.findLast(isQuestion)?.metadata?.asker;
    if (asked && goesOn(options.triggeredBy)) return asked;
    const last = messages.findLast(({ metadata }) => metadata?.asker)?.metadata?.asker;
    return last?.userId ? { ...last, userId: session.userId, name: "" } : last;
  }
}
