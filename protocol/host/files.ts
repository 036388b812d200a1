import type { Outcome, Unsubscribe } from "./envelope.ts";

export interface FileFilter {
  name: string;
  extensions: string[];
}

export interface SaveDialogRequest {
  defaultPath: string;
  defaultDirectory?: "downloads" | "documents" | "home";
  filters?: FileFilter[];
}

export interface OpenDialogRequest {
  properties: ("openFile" | "openDirectory" | "multiSelections")[];
  /** Where the dialog starts, or in the nearest folder above it that is there; else in the home folder. */
  defaultFolder?: string | undefined;
  filters?: FileFilter[];
}

interface ReplaceInFilesRequest {
  rootPath: string;
  edits: ReplaceEdit[];
}

export interface ReplaceEdit {
  file: string;
  /** What must stand at the place; otherwise the file is skipped. */
  expectedText: string;
  replacement: string;
  /** The place in the file's bytes; without it `expectedText` must occur exactly once. */
  byteRange?: { start: number; end: number };
}

/** What came of replacing text in files. Each is changed by all of its edits or not at all. */
export interface ReplaceInFilesResult {
  success: boolean;
  error?: string;
  status: "success" | "partial" | "failed";
  files: {
    file: string;
    status: "success" | "failed" | "skipped";
    /** "IGNORED" by git, so that nothing could bring it back; "CHANGED" since the search; or the system's own. */
    code?: string;
    reason?: string;
  }[];
  totalReplacements: number;
}

export interface FileSystemOperations {
  /**
   * The folder of an organisation's space below the user's documents, made when it is missing. It belongs to the
   * signed-in account and this organisation alone; a new one has no id yet.
   */
  ensureDefaultAgentDir(request: {
    organizationName: string;
    spaceName: string;
    organizationId?: string;
  }): Promise<{ success: boolean; path?: string; error?: string; code?: string }>;
  /**
   * Writes a file, only where the user let the pages write: one chosen in a dialog, or below a folder that counts.
   * Texts are taken for base64, which holds the page up for seconds with large files.
   */
  writeBinaryFile(path: string, content: Uint8Array | string): Promise<{ success: boolean; error?: string }>;
  /**
   * Single files that the person chose stay open over a restart as long as a tab shows them: the tabs of a window that
   * starts say which those are.
   */
  keepChosenFiles(paths: readonly string[]): Promise<void>;
  replaceInFiles(request: ReplaceInFilesRequest): Promise<ReplaceInFilesResult>;
  /**
   * Whether something lies at a path, as all that reads: only where the pages may write, too. Elsewhere `success` is
   * false, whatever lies there.
   */
  pathExists(path: string): Promise<PathFound>;
  /** The beginning of a text; `maxBytes: 0` only tells what lies there. */
  readFilePreview(path: string, options?: { maxBytes?: number }): Promise<FilePreview>;
  /** Reads a file as bytes. Fails for what can't be read. */
  readBinaryFile(path: string): Promise<{ data: Uint8Array }>;
  /**
   * The pages of an office file as an office program draws them, in one PDF. Missing where this computer has no such
   * program.
   */
  renderOfficePreview(path: string): Promise<OfficePreviewAnswer>;
  renderOfficePreviewData(file: { fileName: string; data: Uint8Array }): Promise<OfficePreviewAnswer>;
  /** Lists a folder: folders first, each by name. `isCut` above 20,000 entries. */
  readDir(path: string): Promise<Outcome<{ entries: DirectoryEntry[]; isCut?: true }>>;
  /**
   * Codes: "TOO_LARGE", "BINARY", or the system's own. `asKept`: as git keeps it, so that a link's text is where it
   * leads.
   */
  readText(path: string, options?: { asKept?: boolean }): Promise<Outcome<TextFile>>;
  /**
   * Replaces the file whole or not at all. "CHANGED": somebody else has written to it since `version`, and nothing was
   * written; "ENCODING": the file's encoding has no place for one of the letters.
   */
  writeText(path: string, file: TextToWrite): Promise<Outcome<{ version: string }>>;
  /** "EEXIST" where something has that name. */
  createEntry(path: string, kind: "file" | "folder"): Promise<Outcome>;
  /** Moves a file or folder. Never takes the place of something else: "EEXIST". */
  moveEntry(from: string, to: string): Promise<Outcome>;
  /** Into the system's own trash. Those that failed lie where they were. */
  trashEntries(paths: string[]): Promise<Outcome<{ failed: FailedEntry[] }>>;
  /** Deletes files for good, after a question, where `trashEntries` says "NO_TRASH". */
  deleteEntries(paths: string[]): Promise<Outcome<{ failed: FailedEntry[] }>>;
  /**
   * Watches a path with all that lies below. What happened before the answer isn't told; the rest until `unwatch`, or
   * the page's end.
   */
  watch(path: string, options?: { recursive: true }): Promise<Outcome<{ watchId: string }>>;
  unwatch(watchId: string): Promise<void>;
  onWatchEvent(listener: (event: FileSystemWatchEvent) => void): Unsubscribe;
  /** All files below, also ignored ones, but no packages and nothing of git's. At most 200,000. */
  listFiles(rootPath: string): Promise<Outcome<FileList>>;
  /** Ends the page's last search, which then fails with "ABORTED". */
  searchText(request: SearchTextRequest): Promise<Outcome<{ hits: SearchHit[]; isCut: boolean }>>;
}

interface OfficePreviewAnswer {
  success: boolean;
  error?: string;
  data?: { pages: OfficePage[] };
}

export interface OfficePage {
  /** The path of a PDF that pages may read until the host ends. */
  path: string;
  /** The number of the page in its file, from 0. */
  index: number;
}

export interface FailedEntry {
  path: string;
  error: string;
  code?: string;
}

interface PathFound {
  success: boolean;
  exists: boolean;
  isDirectory: boolean;
  isFile: boolean;
  /** Whether it is a folder in which a person sees nothing. */
  isEmpty?: boolean;
  /** When the entry was changed, in milliseconds; rises when somebody writes to a file. */
  modifiedAt?: number;
  /** The same for whatever is changed of the entry, its rights too. */
  changedAt?: number;
  error?: string;
}

interface FilePreview {
  success: boolean;
  /** The system's word for what went wrong: "EISDIR" for a folder, "ENOENT" for nothing. */
  code?: string;
  error?: string;
  content?: string;
  truncated?: boolean;
}

export interface DirectoryEntry {
  name: string;
  path: string;
  /** A link counts as what it leads to, or as a file where that isn't open here. */
  isDirectory: boolean;
  isLink?: true;
}

export type LineEnd = "\n" | "\r\n" | "\r";

/** How a text lies on the disk. Who writes it hands back what was read. */
export interface TextForm {
  /** The text's encoding, as `TextDecoder` names it. */
  encoding: string;
  /** The more frequent one. */
  lineEnd: LineEnd;
  hasBom: boolean;
}

export interface TextFile extends TextForm {
  /** The text, all lines of which end with "\n". */
  text: string;
  /** The version of the file's text: another one after each change on the disk. */
  version: string;
  /** Whether the file's line ends differ; saving makes them all alike. */
  hasMixedLineEnds?: true;
  /** Whether the file can be written; false where the person has no right to, and where saving would damage it. */
  isWritable: boolean;
  /** Whether the path is a link; the text is that of the file to which it leads. */
  isLink?: true;
}

export interface TextToWrite extends TextForm {
  text: string;
  /** The one that was read; null writes only where no file is. */
  version: string | null;
}

export interface FileSystemWatchEvent {
  watchId: string;
  /** The path that has changed; missing where more has changed than could be told. */
  fullPath?: string;
  parentDir?: string;
  /** "rename": it has come, gone, or both. */
  eventType: "rename" | "change";
  /** Whether anything in the folder may have changed. */
  isGlobal: boolean;
}

export interface FileList {
  /** The files' paths below the root, with slashes, parted by "\0". */
  files: string;
  isCut: boolean;
}

export interface SearchTextRequest {
  rootPath: string;
  query: string;
  isRegex: boolean;
  isCaseSensitive: boolean;
  isWholeWord: boolean;
  /** Which files to search, as patterns such as "*.ts" or "src/**". */
  include?: string[];
  exclude?: string[];
  /** What the matches would become; with an expression, "$1" is its first group. */
  replacement?: string;
  /** The files to search; all without this. */
  files?: string[];
  /** Most matches of one file; missing for all. */
  perFile?: number;
  total: number;
}

/** One line with its matches, or a path that matches. */
export interface SearchHit {
  file: string;
  isDirectory: boolean;
  /** The line's number, from 1; 0 for a path. */
  line: number;
  /** Where the first match begins, in letters from 0. */
  column: number;
  /** The whole line; for a path, the file's name. */
  text: string;
  matchText: string;
  matchKind: "content" | "path";
  ranges: TextRange[];
  /** Where the first match stands in the file. */
  byteRange?: TextRange;
  replacement?: string;
  /** Why no replacement could be made. */
  replacementError?: string;
  /** One replacement for each match, where there are several on the line. */
  replacements?: SearchReplacement[];
  isBinary?: true;
}

export interface TextRange {
  start: number;
  end: number;
}

export interface SearchReplacement {
  range: TextRange;
  matchText: string;
  byteRange?: TextRange;
  replacement?: string;
  replacementError?: string;
}
