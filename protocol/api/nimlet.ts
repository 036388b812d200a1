import { get, post, put, remove } from "./path.ts";

/**
 * Nimlets: small helpers that people's agents write, which work beside web pages. One belongs to its organisation and is
 * changed by its maker alone; everybody installs it for themselves, in one of their workspaces.
 */
export const NIMLET = {
  /** The person's own, and what others have published in the organisation. */
  LIST: get<{ nimlets: NimletRecord[] }, NimletQuery>`/nimlets/nimlets`,
  CREATE: post<NimletDetail, CreateNimletRequest>`/nimlets/nimlets`,
  DETAIL: (nimletId: string) => get<NimletDetail>`/nimlets/nimlets/${nimletId}`,
  UPDATE_FILE: (nimletId: string) => put<NimletDetail, NimletFileChange>`/nimlets/nimlets/${nimletId}/file`,
  /** Lets everybody in the organisation find a Nimlet from now on. */
  ACTIVATE: (nimletId: string) => post<NimletRecord>`/nimlets/nimlets/${nimletId}/activate`,
  /** Stops a Nimlet wherever it is installed. */
  DISABLE: (nimletId: string) => post<NimletRecord>`/nimlets/nimlets/${nimletId}/disable`,
  DELETE: (nimletId: string) => remove`/nimlets/nimlets/${nimletId}`,
  INSTANCES: get<{ instances: InstalledNimlet[] }, { space_id: string }>`/nimlets/instances`,
  INSTALL: post<InstalledNimlet, InstallNimletRequest>`/nimlets/instances`,
  UPDATE_INSTANCE: (instanceId: string) =>
    put<InstalledNimlet, NimletInstanceChange>`/nimlets/instances/${instanceId}`,
  UNINSTALL: (instanceId: string) => remove`/nimlets/instances/${instanceId}`,
} as const;

/** Lets a person read what helpers from elsewhere did. */
export const EXTENSION = {
  EVENT_LOGS: get<ExtensionEventPage, ExtensionEventQuery>`/extensions/event-logs/`,
  NOTE_EVENT: post<null, NewExtensionEvent>`/extensions/event-logs/`,
} as const;

/** Told to the windows of whoever may see the Nimlet. */
export const NIMLET_EVENT = { CHANGED: "nimlets_changed" } as const;

export interface NimletsChangedPayload {
  organization_id: string;
}

/** "sites" has one on each line. */
export const NIMLET_FILES = [
  "panel_html",
  "content_script",
  "background_script",
  "agent_instructions",
  "sites",
] as const;
export type NimletFile = (typeof NIMLET_FILES)[number];

export interface NimletFileChange {
  file_type: NimletFile;
  content: string;
  /** The texts that the Nimlet's maker had before them: another text there is refused with VERSION_CONFLICT. */
  before?: string;
}

/** How many characters each text of a Nimlet may have. */
export const LONGEST_NIMLET_FILE = 100_000;
export const MOST_NIMLET_SITES = 20;
/** How much a Nimlet may keep in all, written as JSON, in bytes. */
export const MAX_NIMLET_VARIABLES = 256 * 1024;

export type NimletQuery = {
  organization_id: string;
  status?: NimletStatus;
  offset?: number;
  limit?: number;
};

/** The state of a Nimlet. Only its maker finds a draft. */
export type NimletStatus = "draft" | "active" | "disabled";

export interface NimletRecord {
  id: string;
  organization_id: string;
  name: string;
  description: string;
  /** A picture as a data address. */
  icon_url: string | null;
  status: NimletStatus;
  /** The pages in which its script works: "shop.example.com", "*.example.com". */
  sites: string[];
  maker_name: string;
  is_own: boolean;
  /** The name of the catalogue from which the Nimlet can be taken. */
  catalog_name?: string;
  created_at: string;
  updated_at: string;
}

export interface NimletTexts {
  panel_html: string;
  content_script: string;
  background_script: string;
  agent_instructions: string;
}

export interface NimletDetail extends NimletRecord, NimletTexts {
  /** A mark of the Nimlet's texts and sites. Whoever installs it says which ones they have seen. */
  texts_hash: string;
}

export interface CreateNimletRequest extends Partial<NimletTexts> {
  organization_id: string;
  name: string;
  description?: string;
  icon_url?: string;
  sites?: string[];
}

export interface InstallNimletRequest {
  nimlet_id: string;
  space_id: string;
  texts_hash: string;
}

export interface InstalledNimlet {
  id: string;
  space_id: string;
  nimlet: NimletDetail;
  pinned: boolean;
  is_enabled: boolean;
  /** Whether the Nimlet's maker has changed it: it does nothing until the person has looked. */
  is_changed: boolean;
  /** Whatever the Nimlet keeps for itself. */
  variables: Readonly<Record<string, unknown>>;
  /** What the person lets the Nimlet touch. */
  allowed: NimletRights;
}

export interface NimletRights {
  /** The tables by their ids, with the names for people. */
  tables: Readonly<Record<string, string>>;
  automations: Readonly<Record<string, string>>;
}

export interface NimletInstanceChange {
  pinned?: boolean;
  is_enabled?: boolean;
  /** The variables that are other ones now. */
  variables?: Readonly<Record<string, unknown>>;
  allowed?: NimletRights;
  /** A mark of the Nimlet's texts, which says that the person has seen and wants them. */
  texts_hash?: string;
}

/** Whether an installed Nimlet may do anything at all. */
export const isAtWork = ({ is_enabled, is_changed, nimlet }: InstalledNimlet): boolean =>
  is_enabled && !is_changed && nimlet.status !== "disabled";

export function isOnSites(url: string, sites: readonly string[]): boolean {
  const { protocol, hostname = "" } = URL.parse(url) ?? {};
  if (protocol !== "https:" && protocol !== "http:") return false;
  return sites.some((site) =>
    site.startsWith("*.") ? `.${hostname}`.endsWith(site.slice(1)) : hostname === site,
  );
}

/**
 * Reads a site that somebody has typed, as it is kept, or null: a name alone, with "*." in front for all below it, but
 * never for a whole country.
 */
export function readSite(typed: string): string | null {
  const text = typed.trim().toLowerCase();
  const isWide = text.startsWith("*.");
  const hostname = URL.parse(
    text.includes("://") ? text : `https://${isWide ? text.slice(2) : text}`,
  )?.hostname;
  if (!hostname || hostname.includes("*")) return null;
  if (!isWide) return hostname;
  return /^[^.]{3,}\.[^.]{2,}$|^(?:[^.]+\.){2,}[^.]+$/.test(hostname) ? `*.${hostname}` : null;
}

export type ExtensionEventQuery = {
  organization_id: string;
  /** The installation whose events are asked for. */
  extension_id?: string;
  event_type?: ExtensionEventType;
  status?: ExtensionEventStatus;
  limit?: number;
  offset?: number;
};

export const EXTENSION_EVENT_TYPES = ["page", "agent", "notice", "automation", "records"] as const;
export type ExtensionEventType = (typeof EXTENSION_EVENT_TYPES)[number];
type ExtensionEventStatus = "done" | "refused" | "failed";

export interface NewExtensionEvent {
  extension_id: string;
  event_type: ExtensionEventType;
  status: ExtensionEventStatus;
  /** Where, or to what: a site, a table's name, the first words. */
  detail: string;
}

export interface ExtensionEvent extends NewExtensionEvent {
  id: string;
  extension_name: string;
  created_at: string;
}

export interface ExtensionEventPage {
  events: ExtensionEvent[];
  total: number;
}
