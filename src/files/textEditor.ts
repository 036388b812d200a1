import { type ComponentType, type ReactNode } from "react";
import { createLogger } from "#src/services/log.ts";
import { late } from "#src/ui/late.ts";

export interface TextEditorProps {
  /** The path of a file on this computer, with slashes. */
  path: string;
  name: string;
  /** The line that comes into sight; counted from 1. */
  line?: number | undefined;
  /** What somebody asks of the text while it is open. */
  request?: TextRequest | undefined;
  /** The name under which the editor remembers where somebody was. */
  place: string;
  spaceId: string | null;
  tabScopeKey: string;
  /** Whether the keys that no other part of the window takes belong to this pane. */
  isActive: boolean;
  /** The row above the text; it gets a sign for whether all is saved. */
  renderHeader: (saveState: ReactNode) => ReactNode;
  /** Draws the text as it reads, in place of the editor, also what isn't saved yet. */
  renderReading?: ((text: string) => ReactNode) | undefined;
  /** Shows what can't be edited: it is too large, closed, gone, or no text after all. */
  children: ReactNode;
}

/** How somebody wants to see a text. The same key again, and its person stays where they are. */
export interface TextRequest {
  key: string;
  /** The line to go to, from 1. */
  line?: number | undefined;
  endLine?: number | undefined;
  find?: FindRequest | undefined;
  /** Whether to mark what is new since the last commit. */
  withChanges?: boolean | undefined;
  takesFocus?: boolean | undefined;
}

/** What a search has found in the files, to be shown in the editor. */
export interface FindRequest {
  query: string;
  /** The request's key: with the same one again, nothing is searched anew. */
  key: string;
  /** Whether capital letters count; wins over `caseMode`. */
  caseSensitive?: boolean;
  /** Whether capital letters count; "smart" means that only a query with one tells them apart. */
  caseMode?: "sensitive" | "insensitive" | "smart";
  wholeWord?: boolean;
  isRegex?: boolean;
  preferOccurrence?: Occurrence;
}

export interface Occurrence {
  /** The line, from 1, and so is the column. */
  line?: number;
  column?: number;
  /** The words that an expression has found there. */
  text?: string;
}

type Loaded = { default: ComponentType<TextEditorProps> };

const log = createLogger("Files");
let loadEditor: (() => Promise<Loaded>) | undefined;

/** An upper room says how texts of this computer are edited. Its code loads with the first of them. */
export function registerTextEditor(load: () => Promise<Loaded>): void {
  loadEditor = load;
}

export const hasTextEditor = (): boolean => loadEditor !== undefined;

export const TextEditor = late(() => loadEditor!());

/** Loads the editor for texts ahead of its use. */
export function prefetchTextEditor(): void {
  loadEditor?.().catch((error) => log.debug("the editor loads with its first text:", error));
}
