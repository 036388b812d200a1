/*
 * Works out how a tab looks, its name and icon, by asking the handler registered for its type and
 * falling back to general values.
 */
import { File } from "lucide-react";
import type { ReactNode } from "react";
import { withoutHiddenLetters } from "#protocol/hiddenLetters.ts";
import { type ContextTabItem, contextRegistry } from "#src/shell/contextRegistry.ts";

export const { currentItem } = contextRegistry;

export function labelOf(item: ContextTabItem): string {
  const handler = contextRegistry.getHandler(item.type);
  // With `||`, an empty label or title also falls through, down to the id.
  const label = handler?.getTabLabel?.(item) || item.title || handler?.displayLabel || item.id;
  // a page could look like a PDF by its name
  return withoutHiddenLetters(label);
}

export const iconOf = (item: ContextTabItem): ReactNode =>
  contextRegistry.getHandler(item.type)?.getTabIcon?.(item) ?? <File />;
