/** A tab's key, as "table:t1" or "file:C:/notes.md": ids hold colons too, types don't. */
export const buildTabKey = (type: string, id: string) => `${type}:${id}`;

/** What the key of a tab names; nothing for a text that names no tab. */
export function parseTabKey(tabKey: string): { type: string; id: string } | undefined {
  const [, type, id] = /^([^:\s]+):(.+)$/s.exec(tabKey) ?? [];
  return type && id ? { type, id } : undefined;
}

export const isTabKey = (value: unknown): value is string =>
  typeof value === "string" && parseTabKey(value) !== undefined;
