import { catalogs, namespaces } from "virtual:texts";
import { FIRST_NAMESPACES } from "./languages.ts";

/** Two files for each language, fetched when they are first needed. The build makes them. */

export const CATALOG_NAMESPACES: readonly string[] = namespaces;

/** Nothing when there is no such catalog. */
export async function loadCatalog(
  language: string,
  namespace: string,
): Promise<Record<string, unknown> | null> {
  const part = FIRST_NAMESPACES.includes(namespace) ? "first" : "rest";
  return (await catalogs[`${language}/${part}`]?.())?.default[namespace] ?? null;
}
