import { Cloud, File, FileText, FolderOpen, type LucideIcon, Presentation, Table2 } from "lucide-react";
import type { ResourceType } from "#protocol/api/resource.ts";
import type { TextKey } from "#src/locales/textKey.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";

/** An app whose things can be looked through. */
export interface AppHome {
  appId: string;
  icon: LucideIcon;
  label: TextKey;
  /** The kind of the workspace's things that show; nothing for all of them. */
  type?: ResourceType;
}

const CLOUD: AppHome = { appId: "cloud-resources", icon: Cloud, label: "context:home.cloudDrive" };
export const FOLDERS = "kivfolder";

const HOMES: readonly AppHome[] = [
  CLOUD,
  { appId: "kivdoc", icon: FileText, label: "context:appName.kivdoc", type: "kivdoc" },
  { appId: "kivdata", icon: Table2, label: "context:appName.kivdata", type: "kivdata" },
  { appId: "kivslide", icon: Presentation, label: "context:appName.kivslide", type: "kivslide" },
  { appId: "kivfiles", icon: File, label: "context:appName.kivfiles", type: "file" },
  { appId: FOLDERS, icon: FolderOpen, label: "context:appName.kivfolder" },
];

/** The apps whose things can be opened here. */
export const appHomes = (): readonly AppHome[] =>
  HOMES.filter(({ appId }) => appId === CLOUD.appId || contextRegistry.getHandlerByAppId(appId));

/** A tab that an earlier version has kept shows everything. */
export const appHomeLook = (appId: string): AppHome => HOMES.find((home) => home.appId === appId) ?? CLOUD;
