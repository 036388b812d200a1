/** "table:t1" or "file:C:/notes.md": ids hold colons too, types don't. */
export const buildTabKey = (type: string, id: string) => `${type}:${id}`;

/** Nothing for a text that names no tab. */
export function parseTabKey(tabKey: string): { type: string; id: string } | undefined {
  const [, type, id] = /^([^:\s]+):(.+)$/s.exec(tabKey) ?? [];
  return type && id ? { type, id } : undefined;
}

/** The key as it is stored, or nothing for what names no tab. */
export function readTabKey(value: unknown): string | undefined {
  if (typeof value !== "string") return undefined;
  const tab = parseTabKey(value.trim());
  return tab && buildTabKey(currentType(tab.type), tab.id);
}

/** Tabs with web pages once had another name. */
export const currentType = (type: string) => (type === "browser" ? "kivweb" : type);
