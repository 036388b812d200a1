/*
 * Collects slices under the id of their call until the reply arrives, then joins them and puts
 * them back where the reply says they belong. The slices of a call must be added before its reply
 * is completed, and in their order, because they are joined as they came.
 */
import { putBack } from "#protocol/host/frames.ts";
import type { HostMessage, Slice } from "#protocol/host/messages.ts";

type Reply = Extract<HostMessage, { type: "reply" }>;

/** Puts large replies together, whose lists, texts and bytes come ahead in slices. */
export function createSliceReader() {
  const byCall = new Map<number, Slice[][]>();
  return {
    add({ id, of, slice }: Extract<HostMessage, { type: "slice" }>) {
      const slices = byCall.get(id) ?? [];
      (slices[of] ??= []).push(slice);
      byCall.set(id, slices);
    },
    complete(reply: Reply): unknown {
      const slices = byCall.get(reply.id);
      byCall.delete(reply.id);
      // The position in slicedAt is the same number as a slice's "of", which pairs each place with
      // its list.
      const taken = reply.slicedAt?.map((at, of) => ({ at, value: join(slices?.[of] ?? []) })) ?? [];
      return (putBack(reply, taken) as Reply).reply;
    },
    clear: () => byCall.clear(),
  };
}

function join(slices: Slice[]): Slice {
  if (typeof slices[0] === "string") return slices.join("");
  if (Array.isArray(slices[0])) return (slices as unknown[][]).flat();
  const parts = slices as Uint8Array[];
  // Parts of 3 and 2 bytes give a whole of 5, with the second written at offset 3.
  const whole = new Uint8Array(parts.reduce((length, part) => length + part.length, 0));
  let end = 0;
  for (const part of parts) {
    whole.set(part, end);
    end += part.length;
  }
  return whole;
}
