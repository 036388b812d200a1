/**
 * The host's second address, at which the content of others is shown: it knows no cookie, and whatever runs there has
 * no origin.
 */
export interface ContentOperations {
  /** An empty page that says `FRAME_READY`, takes `FrameContent` from the page around it, once, and shows it. */
  frameAddress(kind: FrameKind, shown?: readonly string[]): string;
  /** A file of this computer. It answers only where the person has opened the folder around it. */
  fileAddress(path: string, organizationId: string | null): string;
  /**
   * Lets the pages in a folder show with all that lies beside them. Answers its key, or null where it isn't open to
   * Norvane.
   */
  openSite(folder: string, organizationId: string | null): Promise<string | null>;
  /** An empty page like a frame's of the kind "web", in the place of one of the site's own. */
  siteAddress(key: string, path: string, shown?: readonly string[]): string;
  /** The address of a stored file, for whoever is signed in and may read it. */
  storedFileAddress(fileId: string): string;
}

/**
 * "closed" reaches nothing. "web" also loads scripts, styles and fonts from the places that the installation's settings
 * name, and from those in `shown` pictures, films and pages. In "docx" a script of ours, `FRAME_SCRIPT`, draws the bytes
 * that somebody's word processor has written.
 */
export type FrameKind = "closed" | "web" | "docx";

/** Built with the pages. It does what the empty pages do, and takes bytes. */
export const FRAME_SCRIPT = "docxFrame.js";

export const FRAME_READY = "norvane:frame-ready";

export type FrameContent = { html: string } | { bytes: Uint8Array };

/** What a frame asks for, in the words of whoever wrote its content: all but the keys only one of the kind "web". */
export type FrameWish =
  /** The window's own keys were pressed. */
  | { "norvane:keys": KeyboardEventInit }
  /** Something from this place, such as "https://example.com", was not shown. */
  | { "norvane:refused": string }
  /** A link was pressed. */
  | { "norvane:open": string };

export const CONTENT_PATHS = {
  /** Where framed content is served, with its kind behind this. */
  FRAME: "/frame/",
  /** Where files are served, with key and path behind this; `?in=` names the organisation. */
  FILE: "/file/",
  /** A site's own key and a path in it behind it; `?page` is the empty page. */
  SITE: "/site/",
  /** Where stored files are served, with key and id behind this. */
  STORED: "/stored/",
} as const;
