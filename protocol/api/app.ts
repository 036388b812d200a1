import type { AgentTemplate } from "./agent.ts";
import { get, post, remove } from "./path.ts";

/** Apps that an organisation works with, and what catalogs offer besides. */
export const APP = {
  OF_ORGANIZATION: (organizationId: string) => get<AppCatalog>`/organizations/${organizationId}/apps`,
  INSTALL: (organizationId: string, appId: string) => post`/organizations/${organizationId}/apps/${appId}`,
  /** New things of its kind are made nowhere; what is there stays and opens. */
  UNINSTALL: (organizationId: string, appId: string) =>
    remove<{ affected_spaces: number }>`/organizations/${organizationId}/apps/${appId}`,
  /** What the installation's catalogs hold. `refresh` reads them anew. */
  CATALOG: get<SourceCatalog, { refresh?: boolean }>`/apps/catalog`,
  /** What people can begin a new agent as, besides those that come with Norvane. */
  AGENT_TEMPLATES: get<{ templates: AgentTemplate[] }>`/apps/agent-templates`,
  /** The file behind an entry of a catalog, as it was announced. */
  PACKAGE: (kind: PackageKind, id: string) => get`/apps/packages/${kind}/${id}`,
} as const;

export interface AppCatalog {
  apps: AppCatalogEntry[];
  can_manage: boolean;
}

export interface AppCatalogEntry {
  id: string;
  name: string;
  description: string;
  icon: string;
  version?: string;
  category: string;
  order: number;
  source: string;
  installable: boolean;
  installed: boolean;
}

/** The kinds of packages, below the name that they have in a catalog's file. */
export const PACKAGE_KINDS = ["skills", "nimlets", "apps", "plugins", "templates"] as const;
export type PackageKind = (typeof PACKAGE_KINDS)[number];

export type SourceCatalog = Record<PackageKind, PackageEntry[]> & {
  /** Whether whoever runs the installation has named some sources. */
  has_sources: boolean;
  /** Catalogs that could not be read just now; of these the last list holds. */
  failed: { source: string; reason: string }[];
};

export interface PackageEntry {
  id: string;
  name: string;
  description: string;
  version: string;
  /** The size of the file, in bytes. */
  size: number;
  sha256: string;
  /** The catalog that holds the package, as its file names it. */
  source: string;
}
