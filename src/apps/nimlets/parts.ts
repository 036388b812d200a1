import type { InstalledNimlet } from "#protocol/api/nimlet.ts";
import type { NimletWord } from "#protocol/nimlets/calls.ts";
import { norvane } from "#src/bridge/host.ts";

/** A panel or a background of a Nimlet that is at work in this window. */
export interface NimletPart {
  instanceId: string;
  isBackground: boolean;
  tell(word: NimletWord): void;
}

const parts = new Set<NimletPart>();
/** A script in a web page may speak before the background of its Nimlet has begun. */
const early = new Map<string, unknown[]>();
const MOST_EARLY = 100;

export function addPart(part: NimletPart): () => void {
  parts.add(part);
  if (part.isBackground) {
    for (const message of early.get(part.instanceId) ?? []) part.tell({ message });
    early.delete(part.instanceId);
  }
  return () => void parts.delete(part);
}

/** Sends a message to the other parts of the same Nimlet; `from` is missing for the script in a web page. */
export function sendToOthers(
  { id: instanceId, nimlet }: Pick<InstalledNimlet, "id" | "nimlet">,
  message: unknown,
  from?: NimletPart,
): void {
  const own = [...parts].filter((part) => part.instanceId === instanceId);
  for (const part of own) if (part !== from) part.tell({ message });
  if (nimlet.background_script.trim() && !own.some(({ isBackground }) => isBackground))
    early.set(instanceId, [...(early.get(instanceId) ?? []), message].slice(-MOST_EARLY));
  if (from) void norvane()?.nimlets?.tell?.({ instanceId, word: { message } });
}
