import { get, patch, post, remove } from "./path.ts";

/** Web pages of several files, which lie in a workspace's folder, and a copy of them that others may open. */
export const SITE = {
  LIST: get<{ sites: SiteRecord[] }, { space_id: string }>`/kivsite/sites/`,
  CREATE: post<SiteRecord, CreateSiteRequest>`/kivsite/sites/`,
  DETAIL: (siteId: string) => get<SiteRecord>`/kivsite/sites/${siteId}/`,
  UPDATE: (siteId: string) => patch<SiteRecord, UpdateSiteRequest>`/kivsite/sites/${siteId}/`,
  /** The published copy goes, and the files in the folder stay. */
  DELETE: (siteId: string) => remove`/kivsite/sites/${siteId}/`,
  /** Publishes a site: these files take the place of those that were published before. */
  PUBLISH: (siteId: string) => post<SiteRecord, { files: SiteFile[] }>`/kivsite/sites/${siteId}/publish`,
  UNPUBLISH: (siteId: string) => post<SiteRecord>`/kivsite/sites/${siteId}/unpublish`,
} as const;

export const SITE_PAGES = "/shared/sites/";
/** What an address without a file shows. */
export const SITE_INDEX = "index.html";
export const MAX_SITE_FILES = 2_000;

export interface CreateSiteRequest {
  organization_id: string;
  space_id: string;
  name: string;
  /** The site's folder below the workspace's own, with slashes. */
  folder: string;
}

export interface UpdateSiteRequest {
  name?: string;
  /** The site's password; "" for none. */
  password?: string;
  is_archived?: boolean;
}

export interface SiteFile {
  /** The file's path below the site's folder, with slashes. */
  path: string;
  /** The file's id; whoever publishes the site has uploaded it. */
  file_id: string;
}

export interface SiteRecord {
  id: string;
  organization_id: string;
  space_id: string;
  name: string;
  folder: string;
  password_protected: boolean;
  /** Whether the site is archived: nobody changes or opens it until it is brought back. */
  is_archived: boolean;
  /** Where the published copy shows; null without one. */
  url: string | null;
  published_at: string | null;
  created_at: string;
}
