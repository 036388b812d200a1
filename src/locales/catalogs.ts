import { catalogs, namespaces } from "virtual:texts";
import { partOf } from "./languages.ts";

/** Three files for each language, fetched when they are first needed. The build makes them. */

export const CATALOG_NAMESPACES: readonly string[] = namespaces;

/** Loads the texts of a language; nothing when there is no such catalog. */
export async function loadCatalog(
  language: string,
  namespace: string,
): Promise<Record<string, unknown> | null> {
  return (await catalogs[`${language}/${partOf(namespace)}`]?.())?.default[namespace] ?? null;
}
