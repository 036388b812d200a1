import type { DrawingFault } from "../slides/drawing.ts";
import type {
  BackgroundSize,
  SlideAnimation,
  SlideElement,
  SlideGradient,
  SlidePageLayout,
  SlidePageNote,
  SlidePreset,
  SlideTheme,
  ThemeColorRef,
} from "../slides/model.ts";
import type { FailureReason } from "./envelope.ts";
import { get, patch, post, put } from "./path.ts";
import type { ResourceRole } from "./resource.ts";

/**
 * Presentations. Their pages are edited together over a connection of its own (`protocol/collab.ts`, kind "slide"); these
 * are for everything beside it, and for saving while that connection is closed. Trash, folders and sharing are those of
 * all resources. Each path counts with and without its last slash.
 */
export const SLIDE = {
  /** Creates a deck with one empty page, unless pages are given. */
  CREATE: post<SlideProject, CreateSlideProjectRequest>`/kivslide/projects/`,
  /** A deck; with `content: 0` without its pages, for whoever has them from the live connection. */
  DETAIL: (projectId: string) => get<SlideProject, { content?: 0 }>`/kivslide/projects/${projectId}/`,
  UPDATE: (projectId: string) =>
    patch<SlideProject, UpdateSlideProjectRequest>`/kivslide/projects/${projectId}/`,
  /** Changes a deck in the same way. */
  REPLACE: (projectId: string) =>
    put<SlideProject, UpdateSlideProjectRequest>`/kivslide/projects/${projectId}/`,
  /**
   * Saves changed pages, up to 20 MB. Refused with `VERSION_CONFLICT` (409) when somebody has written since
   * `base_version`.
   */
  SAVE_CHANGED_PAGES: (projectId: string) =>
    post<{ version: number }, SaveChangedPagesRequest>`/kivslide/projects/${projectId}/save-pages-v2/`,
  SAVE_ALL_PAGES: (projectId: string) =>
    post<{ version: number }, SaveAllPagesRequest>`/kivslide/projects/${projectId}/save-pages/`,
  /**
   * Keeps pages beside the versions of the deck, where their author finds them: somebody else has written first, or has
   * deleted them. Without the version from which they began they are a part of the deck.
   */
  KEEP_DRAFT: (projectId: string) =>
    post<{ id: string }, KeepSlideDraftRequest>`/kivslide/projects/${projectId}/recovery-drafts/`,
  EXPORT: (projectId: string) =>
    post<SlideExportAnswer, SlideExportRequest>`/kivslide/projects/${projectId}/export/`,
  /** A page as PNG, on which the elements of `marks` (ids, separated by commas) are framed and numbered. */
  PICTURE: (projectId: string) =>
    get<unknown, { page: string; width?: number; marks?: string }>`/kivslide/projects/${projectId}/picture`,
  /** Changes the deck as it is at that moment, all or nothing; for agents. */
  EDIT: (projectId: string) =>
    post<
      EditSlidesAnswer,
      /** A trial is refused where the edits would be, and changes nothing. */
      { edits: SlideEdit[]; is_trial?: boolean }
    >`/kivslide/projects/${projectId}/edits`,
  /** What looks wrong on these pages (ids, separated by commas), or on all. */
  FAULTS: (projectId: string) =>
    get<{ faults: DrawingFault[] }, { pages?: string }>`/kivslide/projects/${projectId}/faults`,

  /** A form with the field "file", or its bytes as text; the address has an `ImportPptxQuery`. */
  IMPORT_PPTX: post<
    { task_id: string },
    FormData | { file_base64: string; file_name: string }
  >`/kivslide/projects/import-pptx/`,
  IMPORT_STATUS: (taskId: string) => get<PptxImportStatus>`/kivslide/import-pptx-status/${taskId}/`,
  /** Tells what a file holds, without a deck being made of it. */
  PARSE_PPTX: post<ParsedPptx, { file_base64: string; file_name: string }>`/kivslide/parse-pptx/`,

  /** The hidden page that draws decks, before it has any. */
  DRAWING_PAGE: get`/kivslide/drawing/page`,
  /**
   * A picture of the deck for the drawing page: one that other sites have, or that no page can show, as one that it
   * can.
   */
  DRAWING_PICTURE: (ticket: string) => get<unknown, { src: string }>`/kivslide/drawing/${ticket}/picture`,
  /** A file that was made of a deck, until its ticket runs out. */
  EXPORTED: (ticket: string) => get`/kivslide/drawing/${ticket}/file`,
} as const;

// ---- The deck

export interface SlideProject {
  id: string;
  name: string;
  organization_id: string;
  /** The deck's space; null in somebody's Drive. */
  space_id: string | null;
  owner_id: string;
  preset: SlidePreset;
  canvas_width: number;
  canvas_height: number;
  page_count: number;
  /** The deck's pages; missing when they weren't asked for. */
  pages?: ProjectPage[];
  theme: SlideTheme;
  thumbnail: string;
  embedded_fonts: EmbeddedFont[];
  theme_fonts: ThemeFonts;
  /** Whoever was told a version finds by it whether anybody has written since. */
  version: number;
  /** The deck's pictures, films and fonts by file id, with their addresses. */
  assets: Record<string, SlideAsset>;
  created_at: string;
  updated_at: string;
  trashed_at: string | null;
  /** Whether the deck is archived, itself or with its project. */
  is_archived: boolean;
  /** The role of whoever asks. */
  role: ResourceRole;
  can_manage: boolean;
}

export interface SlideAsset {
  url: string;
  width: number | null;
  height: number | null;
  /** "image/png". */
  type: string;
}

/** A page on its way. Its elements are those of the model; only its own fields have other names. */
export interface ProjectPage {
  id: string;
  elements: SlideElement[];
  masterElements?: SlideElement[];
  background: ProjectBackground | null;
  layout?: SlidePageLayout;
  /** What the speaker reads. */
  notes: string;
  animations: SlideAnimation[];
  /** How a show turns to the page; "" for no movement. */
  turningMode: string;
  slide_notes?: SlidePageNote[];
  section_tag?: { id: string; title: string };
  slide_type?: string;
}

export interface ProjectBackground {
  type: "color" | "theme" | "gradient" | "image";
  value?: string;
  theme?: Partial<ThemeColorRef<string>>;
  gradient?: SlideGradient;
  image?: { src: string; size: BackgroundSize };
  inherited?: boolean;
}

export interface EmbeddedFont {
  name: string;
  style: "regular" | "bold" | "italic" | "bolditalic";
  /** The font's format as CSS calls it: "truetype". */
  format: string;
  /** The font itself; only on its way to the server, which makes a file of it. */
  data_base64: string;
  oss_url?: string;
}

/** The fonts of headings ("major") and of all other text, for western and for eastern letters. */
export type ThemeFonts = Partial<Record<"major_latin" | "major_ea" | "minor_latin" | "minor_ea", string>>;

export interface CreateSlideProjectRequest {
  organization_id: string;
  space_id?: string | null;
  collection_id?: string | null;
  name: string;
  preset?: SlidePreset;
  canvas_width?: number;
  canvas_height?: number;
  theme?: SlideTheme;
  pages?: ProjectPage[];
  embedded_fonts?: EmbeddedFont[];
  theme_fonts?: ThemeFonts;
}

/** Changes of a deck. What is missing stays as it is. */
export type UpdateSlideProjectRequest = Partial<
  Pick<SlideProject, "name" | "theme" | "embedded_fonts" | "theme_fonts">
>;

interface SaveRequest {
  /** The version that was changed. Without it, what others have done since is overwritten. */
  base_version?: number;
}

export interface SaveChangedPagesRequest extends SaveRequest {
  changed_pages: Record<string, ProjectPage>;
  deleted_page_ids?: string[];
  page_order?: string[];
}

export interface SaveAllPagesRequest extends SaveRequest {
  pages: ProjectPage[];
}

export interface KeepSlideDraftRequest {
  base_version: number | null;
  pages: ProjectPage[];
}

// ---- In and out

export type SlideExportFormat = "pptx" | "pdf" | "png" | "jpeg" | "json";

export interface SlideExportRequest {
  format: SlideExportFormat;
  /** Ids of the pages to export; all unless given. */
  pages?: string[];
}

export interface SlideExportAnswer {
  download_url: string;
  filename: string;
  /** What looks otherwise in the file. */
  warnings: string[];
}

export type ImportPptxQuery = { organization_id: string; space_id?: string; collection_id?: string };

export type PptxImportStatus =
  | { status: "pending" | "processing" }
  | { status: "completed"; result: { id: string; name: string; warnings: PptxWarning[] } }
  | ({ status: "failed"; error: string } & FailureReason);

export type ParsedPptx = Pick<
  SlideProject,
  "name" | "preset" | "canvas_width" | "canvas_height" | "page_count" | "theme" | "assets"
> & {
  pages: ProjectPage[];
  embedded_fonts: EmbeddedFont[];
  theme_fonts: ThemeFonts;
  warnings: PptxWarning[];
};

/** Something in a PowerPoint file that isn't in the deck, or looks otherwise there. */
export interface PptxWarning {
  kind: PptxWarningKind;
  /** The pages that the warning is about, counted from 1; none where it concerns the whole file. */
  pages: number[];
}

export const PPTX_WARNINGS = [
  /** Pages that were left out. */
  "pages",
  "damage",
  "comments",
  "macros",
  "pictures",
  "media",
  "linkedFiles",
  /** Things that are in the deck, but look otherwise there. */
  "charts",
  "objects",
  "shapes",
  "tables",
  "animations",
  "fonts",
] as const;
export type PptxWarningKind = (typeof PPTX_WARNINGS)[number];

// ---- What agents do

/**
 * Elements and fields are taken as loosely as agents write them, with pictures as data. Pages are named by their id or by
 * "page-2", their place before these edits. Without `after` a page comes last, and first with "".
 */
export type SlideEdit =
  | { op: "add_page"; page: Record<string, unknown>; after?: string }
  | { op: "change_page"; page: string; fields: Record<string, unknown> }
  | { op: "move_page"; page: string; after?: string }
  | { op: "delete_page"; page: string }
  | { op: "add_element"; page: string; element: Record<string, unknown> }
  | { op: "change_element"; page: string; element: string; fields: Record<string, unknown> }
  | { op: "delete_element"; page: string; element: string };

export interface EditSlidesAnswer {
  version: number;
  page_ids: string[];
  /** Elements in which somebody is writing: they stay as they are. */
  busy: string[];
}

/** Why a deck is refused, beside what all requests and all resources may be refused with. */
export type SlideErrorCode =
  | "SLIDES_TOO_LARGE"
  | "NAME_REJECTED"
  | "VERSION_CONFLICT"
  /** From here on: an agent's edit was refused. */
  | "PAGE_MISSING"
  | "ELEMENT_MISSING"
  | "ELEMENT_KIND_UNKNOWN"
  | "PAGE_FIELD_UNKNOWN"
  /** From here on: a file of another program can't be read. */
  | "FILE_KIND_UNSUPPORTED"
  | "FILE_DAMAGED"
  | "FILE_LOCKED";

/** Beyond these a deck is refused with `SLIDES_TOO_LARGE` (413). */
export const SLIDE_LIMITS = { pages: 1000, elementsOfPage: 1000, elements: 15_000, cellsOfTable: 400 };
