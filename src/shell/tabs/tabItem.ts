import { isPlainObject, isRecord } from "#src/bridge/values.ts";
import { type ContextTabItem, contextRegistry } from "../contextRegistry.ts";
import { isTabKey, parseTabKey } from "./tabKeys.ts";

/** A tab as the store keeps it: nothing in it that the storage would lose. Nothing for a key that names no tab. */
export function readTabItem(tabKey: string, value: unknown): ContextTabItem | undefined {
  const tab = parseTabKey(tabKey);
  if (!tab) return undefined;
  const { title, meta, originTabKey } = isRecord(value) ? value : {};
  const plainMeta = plain(meta);
  return {
    tabKey,
    ...tab,
    ...(typeof title === "string" && { title }),
    ...(plainMeta && { meta: plainMeta }),
    ...(isTabKey(originTabKey) && { originTabKey }),
  };
}

/** What JSON can say of an object; nothing of one that is empty or holds itself. */
function plain(meta: unknown): Record<string, unknown> | undefined {
  if (!isPlainObject(meta)) return undefined;
  try {
    const copy = JSON.parse(JSON.stringify(meta)) as Record<string, unknown>;
    return Object.keys(copy).length > 0 ? copy : undefined;
  } catch {
    return undefined;
  }
}

/** A tab as it is kept: without what serves one opening only, as the place in a file to which a link led. */
export function withoutTransientMeta(item: ContextTabItem): ContextTabItem {
  const transient = contextRegistry.getHandler(item.type)?.transientMeta;
  if (!item.meta || !transient?.some((name) => Object.hasOwn(item.meta!, name))) return item;
  const { meta, ...rest } = item;
  const kept = Object.entries(meta).filter(([name]) => !transient.includes(name));
  return kept.length > 0 ? { ...rest, meta: Object.fromEntries(kept) } : rest;
}
