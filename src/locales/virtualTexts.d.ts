declare module "virtual:texts" {
  /** By language and namespace: "fr-FR/common". */
  export const catalogs: Record<string, () => Promise<{ default: Record<string, unknown> }>>;
}
