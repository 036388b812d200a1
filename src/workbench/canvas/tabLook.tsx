import { File } from "lucide-react";
import type { ReactNode } from "react";
import { type ContextTabItem, contextRegistry, type TabContext } from "#src/shell/contextRegistry.ts";

/** The tab as its resource is now, or else as it was stored. */
export function currentItem(item: ContextTabItem, context: TabContext): ContextTabItem {
  const { tabKey, type, id } = item;
  const handler = contextRegistry.getHandler(type);
  return handler?.resolveTabItem?.(id, { ...context, tabKey, persistedItem: item }) ?? item;
}

export function labelOf(item: ContextTabItem): string {
  const handler = contextRegistry.getHandler(item.type);
  return handler?.getTabLabel?.(item) || item.title || handler?.displayLabel || item.id;
}

export const iconOf = (item: ContextTabItem): ReactNode =>
  contextRegistry.getHandler(item.type)?.getTabIcon?.(item) ?? <File />;
