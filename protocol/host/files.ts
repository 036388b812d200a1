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

export interface ReplaceInFilesRequest {
  rootPath: string;
  edits: FileEdit[];
}

export interface FileEdit {
  file: string;
  /** What must stand at the place; otherwise the file is skipped. */
  expectedText: string;
  replacement: string;
  /** The place in the file's bytes; without it `expectedText` must occur exactly once. */
  byteRange?: { start: number; end: number };
}

/** Each file is changed by all of its edits or not at all. */
export interface ReplaceInFilesResult {
  success: boolean;
  error?: string;
  status: "success" | "partial" | "failed";
  files: { file: string; status: "success" | "failed" | "skipped"; reason?: string }[];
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
  /** Only where the user let the pages write: a file chosen in a dialog, or below a folder that counts. */
  writeBinaryFile(path: string, base64: string): Promise<{ success: boolean; error?: string }>;
  /**
   * Single files that the person chose stay open over a restart as long as a tab shows them: the tabs of a window that
   * starts say which those are.
   */
  keepChosenFiles(paths: readonly string[]): Promise<void>;
  replaceInFiles(request: ReplaceInFilesRequest): Promise<ReplaceInFilesResult>;
  /** As all that reads: only where the pages may write, too. Elsewhere `success` is false, whatever lies there. */
  pathExists(path: string): Promise<PathFound>;
  /** The beginning of a text; `maxBytes: 0` only tells what lies there. */
  readFilePreview(path: string, options?: { maxBytes?: number }): Promise<FilePreview>;
  /** Fails for what can't be read. */
  readBinaryFile(path: string): Promise<{ data: Uint8Array }>;
}

export interface PathFound {
  success: boolean;
  exists: boolean;
  isDirectory: boolean;
  isFile: boolean;
  /** A folder in which a person sees nothing. */
  isEmpty?: boolean;
  /** Milliseconds; rises when somebody writes to a file. */
  modifiedAt?: number;
  error?: string;
}

export interface FilePreview {
  success: boolean;
  /** The system's word for what went wrong: "EISDIR" for a folder, "ENOENT" for nothing. */
  code?: string;
  error?: string;
  content?: string;
  truncated?: boolean;
}

export interface GitOperations {
  /** Whether the folder itself is the top of a repository. */
  isGitRepo(folder: string): Promise<{ success: boolean; isRepo: boolean }>;
}
