import { IM_LIMITS } from "#protocol/api/im.ts";
import { IM_CHANNEL } from "#protocol/im.ts";
import type { BackendEvents } from "../core/events.ts";
import { SECOND } from "../core/time.ts";
import type { ConversationRow } from "./schema.ts";

/** Somebody who has read, after which message, and up to which. */
type Read = [userId: string, from: number, to: number];

/** What was read lately, by backend and conversation. */
const receipts = new WeakMap<BackendEvents, Map<string, Read[]>>();

/** Notes that somebody has read. Those of a second are told together, and in large groups none. */
export function noteReceipt(
  { events }: { events: BackendEvents },
  { id, people }: Pick<ConversationRow, "id" | "people">,
  read: Read,
) {
  if (people > IM_LIMITS.quietGroup || read[2] === read[1]) return;
  const waiting = receipts.get(events) ?? new Map<string, Read[]>();
  receipts.set(events, waiting);
  const known = waiting.get(id);
  if (known) return void known.push(read);
  waiting.set(id, [read]);
  setTimeout(() => {
    const payload = { conversation_id: id, reads: waiting.get(id)! };
    waiting.delete(id);
    events.publish({ type: "im.read.receipt", payload, audience: { topic: IM_CHANNEL.chat(id) } });
  }, SECOND).unref();
}
