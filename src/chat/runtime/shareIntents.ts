import { newId } from "#protocol/ids.ts";
import { isFilled, isRecord, readJson } from "#protocol/values.ts";

/**
 * Under which id a share or a hand-over was sent that nobody has confirmed yet: the next try, also after a reload, sends
 * the same one, and the server makes one of them.
 */
export interface ShareIntent {
  key: string;
  clientRequestId: string;
}

interface ShareChoice {
  organizationId?: string | null | undefined;
  sessionId: string;
  granteeUserId: string;
  /** What the colleague may do: "view", "fork" or "control"; "continuation" for a hand-over. */
  tier: string;
}

const STORAGE_KEY = "norvane:session-share:pending-intents:v1";

type Intents = Record<string, { clientRequestId: string }>;
type Kept = Pick<Storage, "getItem" | "setItem" | "removeItem">;

export const buildShareIntentKey = ({ organizationId, sessionId, granteeUserId, tier }: ShareChoice) =>
  JSON.stringify([organizationId ?? null, sessionId, granteeUserId, tier]);

export function resolveShareClientRequestId({
  intentKey,
  memoryIntent,
  storage = sessionStorage,
  createId = newId,
}: {
  intentKey: string;
  memoryIntent?: ShareIntent | null | undefined;
  storage?: Kept;
  createId?: () => string;
}): string {
  if (memoryIntent?.key === intentKey) return memoryIntent.clientRequestId;
  return read(storage)[intentKey]?.clientRequestId ?? createId();
}

export const savePendingShareIntent = (
  intentKey: string,
  clientRequestId: string,
  storage: Kept = sessionStorage,
): void => write(storage, { ...read(storage), [intentKey]: { clientRequestId } });

export function clearPendingShareIntent(intentKey: string, storage: Kept = sessionStorage): void {
  const { [intentKey]: _, ...others } = read(storage);
  write(storage, others);
}

/** A storage that can't be read or written holds nothing. */
function read(storage: Kept): Intents {
  try {
    const stored = readJson(storage.getItem(STORAGE_KEY) ?? "");
    const entries = Object.entries(isRecord(stored) ? stored : {});
    return Object.fromEntries(
      entries.filter(([, intent]) => isRecord(intent) && isFilled(intent["clientRequestId"])),
    ) as Intents;
  } catch {
    return {};
  }
}

function write(storage: Kept, intents: Intents) {
  try {
    if (Object.keys(intents).length === 0) storage.removeItem(STORAGE_KEY);
    else storage.setItem(STORAGE_KEY, JSON.stringify(intents));
  } catch {
    // the next try from this view still has its id
  }
}
