import type { McpCatalogEntry } from "#protocol/connectors/catalog.ts";
import { getCurrentLanguage } from "#src/services/i18n.ts";

/** As the person reads it. */
export const serviceName = ({ name, latinName }: Pick<McpCatalogEntry, "name" | "latinName">): string =>
  getCurrentLanguage().startsWith("zh") ? name : (latinName ?? name);
