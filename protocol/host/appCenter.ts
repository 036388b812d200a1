import type { PackageEntry } from "../api/app.ts";
import type { Unsubscribe } from "./envelope.ts";

/** Apps from catalogs that a person has on this computer: pages in a frame, no programs. */
export interface AppCenterOperations {
  getSnapshot(): Promise<AppCenterSnapshot>;
  /** Has the catalogs read anew. */
  refresh(): Promise<AppCenterSnapshot>;
  /** Installs an app, or a newer version of it. */
  install(appId: string): Promise<void>;
  /** Ends an installation under way; what was there before stays. */
  cancel(appId: string): Promise<void>;
  uninstall(appId: string): Promise<void>;
  /** Starts an app where it doesn't run, and answers what shows it. */
  ensureRunning(appId: string): Promise<RunningApp>;
  onChanged(listener: (snapshot: AppCenterSnapshot) => void): Unsubscribe;
}

type AppCenterStatus =
  | "not-installed"
  | "installed"
  | "update-available"
  | "downloading"
  | "installing"
  | "error"
  | "incompatible"
  | "coming-soon";

export interface AppCenterItem {
  app: Pick<PackageEntry, "id" | "name" | "description" | "version" | "size" | "source">;
  status: AppCenterStatus;
  installedVersion?: string;
  canOpen: boolean;
}

export interface AppCenterSnapshot {
  items: AppCenterItem[];
  refreshing: boolean;
  catalogError?: string;
}

export interface RunningApp {
  name: string;
  html: string;
  /** Where the app's other files are found. */
  site: { key: string; path: string };
}

/**
 * Plug-ins bring skills and connectors, which their person then gives to agents. Hooks and scripts in them are counted
 * and never run.
 */
export interface PersonalPluginOperations {
  listInstalled(request: { organizationId: string }): Promise<InstalledPersonalPlugin[]>;
  installOfficial(request: PluginRequest): Promise<{ isNew: boolean }>;
  uninstall(request: PluginRequest): Promise<void>;
  checkUpdate(request: PluginRequest): Promise<PluginUpdate>;
  confirmUpdate(request: PluginRequest): Promise<{ release: string }>;
}

export interface PluginRequest {
  organizationId: string;
  pluginId: string;
}

type PluginUpdate = { status: "available"; release: string } | { status: "current" | "not-official" };

export interface InstalledPersonalPlugin {
  pluginId: string;
  source: {
    kind: string;
    uri: string;
    repoUrl?: string;
    ref?: string;
    commit?: string;
    versionPin?: string;
  };
  versionPin?: string;
  commit?: string;
  officialRelease?: { id: string; version: string; channel: string };
  upstream?: { repository?: string; version?: string; commit?: string };
  adapter?: { id: string; version: string };
  capabilityManifest: {
    plugin: { name?: string; description?: string; version?: string };
    skills: { id: string }[];
    mcp?: { serverCount: number };
    declaredHooks: string[];
    scripts: string[];
  };
}
