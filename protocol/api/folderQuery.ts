/** What a device tells of the folder in which a workspace works there. All of it only reads. */
export interface FolderQueries {
  "fs.list_dir": { params: { path: string }; answer: RemoteListing };
  "fs.read_preview": { params: { path: string }; answer: RemoteFilePreview };
  "git.status": { params: Record<never, never>; answer: GitStatusSnapshot };
  /** `file_path` as the status names it. */
  "git.diff": { params: { file_path: string; staged: boolean }; answer: { diff: string } };
}

export type FolderAction = keyof FolderQueries;

type Asked = { [Action in FolderAction]: { action: Action; params: FolderQueries[Action]["params"] } };

/** One of the queries about a folder. */
export type FolderQuestion = Asked[FolderAction];

export type FolderQueryRequest = FolderQuestion & {
  /** The workspace whose folder is asked about; the device that has the folder answers. */
  space_id: string;
  timeout_seconds?: number;
};

/** A query about a folder as it reaches the device. */
export type FolderOrder = FolderQuestion & { organization_id: string; working_dir: string };

export interface RemoteEntry {
  name: string;
  /** The entry's path as the device names it. */
  path: string;
  isDirectory: boolean;
  /** The entry's size in bytes. */
  size: number;
  /** When the file was changed, in milliseconds since 1970. */
  modifiedAt: number | null;
}

export interface RemoteListing {
  entries: RemoteEntry[];
  /** Whether there is more in the folder. */
  truncated: boolean;
}

export interface RemoteFilePreview {
  kind: "text" | "image" | "binary";
  /** A text, an image in Base64; empty for what isn't shown. */
  content: string;
  /** The type of an image. */
  mime?: string;
  /** The size of the whole file, in bytes. */
  size: number;
  truncated: boolean;
}

export interface GitStatusSnapshot {
  is_repo: boolean;
  is_dirty: boolean;
  /** The branch at work; null where none is checked out. */
  branch: string | null;
  ahead_count: number;
  behind_count: number;
  staged_lines_added: number;
  staged_lines_removed: number;
  unstaged_lines_added: number;
  unstaged_lines_removed: number;
  /** The first of them. A file that was staged and changed again is there twice. */
  files: GitStatusFile[];
  total_file_count: number;
}

export interface GitStatusFile {
  path: string;
  /** A letter of git's short status; "?" for a file that git doesn't know. */
  status: string;
  is_staged: boolean;
  lines_added?: number;
  lines_removed?: number;
}
