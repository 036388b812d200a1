import type { NimletWord } from "#protocol/nimlets/calls.ts";
import { norvane } from "#src/bridge/host.ts";

/** A panel or a background of a Nimlet that is at work in this window. */
export interface NimletPart {
  instanceId: string;
  tell(word: NimletWord): void;
}

const parts = new Set<NimletPart>();

export function addPart(part: NimletPart): () => void {
  parts.add(part);
  return () => void parts.delete(part);
}

/** To the other parts of the same Nimlet; `from` is missing for the script in a web page. */
export function sendToOthers(instanceId: string, message: unknown, from?: NimletPart): void {
  for (const part of parts) if (part.instanceId === instanceId && part !== from) part.tell({ message });
  if (from) void norvane()?.nimlets?.tell?.({ instanceId, word: { message } });
}
