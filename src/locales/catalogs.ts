import { catalogs } from "virtual:texts";

/** One small file for each language and namespace, fetched when it is first needed. The build makes them. */

export const CATALOG_NAMESPACES: readonly string[] = [
  ...new Set(Object.keys(catalogs).map((name) => name.slice(name.indexOf("/") + 1))),
];

/** Nothing when there is no such catalog. */
export async function loadCatalog(
  language: string,
  namespace: string,
): Promise<Record<string, unknown> | null> {
  return (await catalogs[`${language}/${namespace}`]?.())?.default ?? null;
}
