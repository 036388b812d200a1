declare module "virtual:texts" {
  export const namespaces: string[];
  /** The texts by language and part, "fr-FR/first" or "fr-FR/later", each with its catalogs by namespace. */
  export const catalogs: Record<string, () => Promise<{ default: Record<string, Record<string, unknown>> }>>;
}
