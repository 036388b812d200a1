import type { ResourceType, ShareLink, ShareLinkSettings, ShareType } from "#protocol/api/resource.ts";

/** Who gets in besides those who are named. */
export type LinkScope = "organization" | "public";

/** The things that have links, and whom these let in. Files and decks are shared by name alone. */
export const LINK_SCOPES: Readonly<Record<ResourceType, readonly LinkScope[]>> = {
  kivdoc: ["organization", "public"],
  kivdata: ["organization", "public"],
  kivslide: [],
  file: [],
};

const scopeToShareType = (type: ResourceType, scope: LinkScope): ShareType =>
  type === "kivdata" && scope === "public" ? "data" : scope;

export const shareTypeToScope = (type: ShareType): LinkScope =>
  type === "organization" ? "organization" : "public";

export interface LinkChoice {
  scope?: LinkScope;
  permission?: "view" | "edit";
  /** In how many hours the link ends; null for one that doesn't. */
  expireHours?: number | null;
  allowCopy?: boolean;
  /** The link's password; empty to do without. */
  password?: string;
  /** Whether the person knows that everybody with the link will read it. */
  acknowledgePublicExposure?: boolean;
}

const HOUR_MS = 3_600_000;

/** The whole of the link as the server wants it. What wasn't chosen stays as it is, also the moment at which it ends. */
export function linkSettings(
  type: ResourceType,
  current: ShareLink | null,
  choice: LinkChoice,
  now: number,
): ShareLinkSettings {
  const share_type = choice.scope
    ? scopeToShareType(type, choice.scope)
    : (current?.share_type ?? "organization");
  const isPublic = share_type !== "organization";
  const kept = current?.expires_at ? (Date.parse(current.expires_at) - now) / HOUR_MS : null;
  return {
    share_type,
    permission: isPublic ? "view" : (choice.permission ?? current?.permission ?? "view"),
    expire_hours: choice.expireHours === undefined ? kept : choice.expireHours,
    allow_download: current?.allow_download ?? true,
    allow_copy: choice.allowCopy ?? current?.allow_copy ?? true,
    ...(isPublic && choice.password !== undefined && { password: choice.password }),
    ...(isPublic && choice.acknowledgePublicExposure && { acknowledge_public_exposure: true }),
  };
}
