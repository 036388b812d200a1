import { File } from "lucide-react";
import type { ReactNode } from "react";
import { type ContextTabItem, contextRegistry } from "#src/shell/contextRegistry.ts";

export const { currentItem } = contextRegistry;

export function labelOf(item: ContextTabItem): string {
  const handler = contextRegistry.getHandler(item.type);
  return handler?.getTabLabel?.(item) || item.title || handler?.displayLabel || item.id;
}

export const iconOf = (item: ContextTabItem): ReactNode =>
  contextRegistry.getHandler(item.type)?.getTabIcon?.(item) ?? <File />;
