type Catalog = Record<string, unknown>;

/** One small file for each language and namespace, fetched when it is first needed. */
const catalogs = import.meta.glob<Catalog>("./generated/*/*.json", { import: "default" });

export const CATALOG_NAMESPACES: readonly string[] = [
  ...new Set(Object.keys(catalogs).map((path) => path.slice(path.lastIndexOf("/") + 1, -".json".length))),
];

/** Nothing when there is no such catalog. */
export async function loadCatalog(language: string, namespace: string): Promise<Catalog | null> {
  return (await catalogs[`./generated/${language}/${namespace}.json`]?.()) ?? null;
}
