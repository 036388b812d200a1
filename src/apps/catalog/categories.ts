/*
 * Builds the options of the category filter with their counts, and applies the chosen category and
 * the search to the apps. Both functions leave their input untouched and share `EVERY_CATEGORY`,
 * the id that lets all apps through.
 */
import type { AppCatalogEntry } from "#protocol/api/app.ts";

export interface AppCategory {
  id: string;
  name: string;
  count: number;
}

export const EVERY_CATEGORY = "all";

/** The categories that have apps: the known ones in their order, then all others by their ids. */
export function buildAppCategories(
  apps: readonly Pick<AppCatalogEntry, "category">[],
  definitions: readonly Pick<AppCategory, "id" | "name">[],
): AppCategory[] {
  const counts = new Map<string, number>();
  for (const { category } of apps) counts.set(category, (counts.get(category) ?? 0) + 1);
  // Filtering the definitions, not the counts, keeps their order and drops those without apps.
  const known = definitions.map(({ id }) => id).filter((id) => id !== EVERY_CATEGORY && counts.has(id));
  const others = [...counts.keys()]
    .filter((id) => !known.includes(id))
    .toSorted((a, b) => a.localeCompare(b));
  const nameOf = (id: string) => definitions.find((each) => each.id === id)?.name;
  return [
    { id: EVERY_CATEGORY, name: nameOf(EVERY_CATEGORY) ?? "All", count: apps.length },
    ...[...known, ...others].map((id) => ({ id, name: nameOf(id) ?? id, count: counts.get(id)! })),
  ];
}

export function filterApps(
  apps: readonly AppCatalogEntry[],
  { category, search }: { category: string; search: string },
): AppCatalogEntry[] {
  // The search is matched as one phrase, in the name or the description. Blank input becomes an
  // empty string, which every text includes, so only the category decides.
  const words = search.trim().toLowerCase();
  return apps.filter(
    (app) =>
      (category === EVERY_CATEGORY || app.category === category) &&
      [app.name, app.description].some((text) => text.toLowerCase().includes(words)),
  );
}
