import { MAX_NIMLET_VARIABLES, NIMLET } from "#protocol/api/nimlet.ts";
import { isRecord } from "#src/bridge/values.ts";
import { apiService } from "#src/services/api.ts";
import { createLogger } from "#src/services/log.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { watchAccount } from "#src/services/watchAccount.ts";
import { findInstance } from "./instances.ts";

const log = createLogger("NimletVariables");
const SETTLE_MS = 500;

interface Kept {
  /** The variables as the server has them, and what this window has set since. */
  variables: Readonly<Record<string, unknown>>;
  /** The variables that the server doesn't know yet. */
  unsaved: Readonly<Record<string, unknown>>;
  saving?: ReturnType<typeof setTimeout>;
}

/** What Nimlets keep for themselves, ahead of the server. */
const kept = new Map<string, Kept>();

registerResetAction("nimlet-variables", "reset", () => {
  for (const { saving } of kept.values()) clearTimeout(saving);
  kept.clear();
});

// a Nimlet often notes how far it came when its window closes
window.addEventListener("pagehide", () => {
  for (const [instanceId, { unsaved }] of kept) if (Object.keys(unsaved).length > 0) void save(instanceId);
});

export const variablesOf = (instanceId: string): Readonly<Record<string, unknown>> =>
  kept.get(instanceId)?.variables ?? findInstance(instanceId)?.variables ?? {};

/** Under this name a page sends the items of its storage that have changed, with null for those it has removed. */
export const ITEMS_VARIABLE = "localStorage";
/** Each item is a variable of its own, so that windows only overwrite what both have changed. */
const itemName = (key: string) => `${ITEMS_VARIABLE}:${key}`;

export function storedItemsOf(instanceId: string): Record<string, string> {
  const { [ITEMS_VARIABLE]: together, ...variables } = variablesOf(instanceId);
  const own = Object.entries(variables).flatMap(([name, value]) =>
    name.startsWith(itemName("")) ? [[name.slice(itemName("").length), value] as const] : [],
  );
  const items = { ...(isRecord(together) && together), ...Object.fromEntries(own) };
  return Object.fromEntries(
    Object.entries(items).filter((item): item is [string, string] => item[1] !== null),
  );
}

/** Nothing removes the variable. Fails when that is more than a Nimlet may keep. */
export function setVariable(instanceId: string, name: string, given: unknown): void {
  // as it will be read after the next start
  const value: unknown = JSON.parse(JSON.stringify(given ?? null));
  if (name !== ITEMS_VARIABLE || !isRecord(value)) return change(instanceId, { [name]: value });
  // what older pages have kept together is taken apart
  const isTogether = isRecord(variablesOf(instanceId)[ITEMS_VARIABLE]);
  const items = Object.entries({ ...(isTogether && storedItemsOf(instanceId)), ...value });
  change(instanceId, {
    ...Object.fromEntries(items.map(([key, item]) => [itemName(key), item])),
    ...(isTogether && { [ITEMS_VARIABLE]: null }),
  });
}

function change(instanceId: string, changes: Readonly<Record<string, unknown>>): void {
  const variables = { ...variablesOf(instanceId), ...changes };
  if (new TextEncoder().encode(JSON.stringify(variables)).length > MAX_NIMLET_VARIABLES)
    throw new Error("This Nimlet keeps too much.");
  const before = kept.get(instanceId);
  // a closing window has no time to renew its session first
  void apiService.ensureAccessToken().catch(() => undefined);
  clearTimeout(before?.saving);
  kept.set(instanceId, {
    variables,
    unsaved: { ...before?.unsaved, ...changes },
    saving: setTimeout(() => void save(instanceId), SETTLE_MS),
  });
}

/** The Nimlet may be at work in another window, too: what that one has set comes with the answer. */
async function save(instanceId: string): Promise<void> {
  const { unsaved } = kept.get(instanceId)!;
  const isSameAccount = watchAccount();
  try {
    const answer = await apiService.call(NIMLET.UPDATE_INSTANCE(instanceId), {
      method: "PUT",
      body: { variables: unsaved },
    });
    const now = isSameAccount() && kept.get(instanceId);
    if (!now) return;
    const later = Object.entries(now.unsaved).filter(([name, value]) => unsaved[name] !== value);
    const next = Object.fromEntries(later);
    kept.set(instanceId, { ...now, variables: { ...answer.variables, ...next }, unsaved: next });
  } catch (error) {
    log.warn("variables go with the next ones that are set:", error);
  }
}
