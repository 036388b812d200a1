import type { McpCatalogEntry } from "#protocol/connectors/catalog.ts";
import type { McpSource } from "#protocol/connectors/records.ts";
import i18n, { getCurrentLanguage } from "#src/services/i18n.ts";

/** The name of a service as the person reads it. */
export const serviceName = ({ name, latinName }: Pick<McpCatalogEntry, "name" | "latinName">): string =>
  getCurrentLanguage().startsWith("zh") ? name : (latinName ?? name);

/** Where a connector comes from. */
export const sourceText = ({ kind, label }: McpSource): string =>
  kind === "organization"
    ? i18n.t("space:mcpConnections.marketplace.source.organization", "组织精选")
    : label;
