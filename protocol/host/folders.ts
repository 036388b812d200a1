/** What the person answered about a folder on this device. */
export interface KnownFolder {
  folder: string;
  /** Where the answer holds; nothing for a folder that was chosen outside of any organisation. */
  organizationId: string | null;
  isAllowed: boolean;
}

/** The folders in which Norvane may work, as the settings show them. */
export interface FolderOperations {
  list(): Promise<KnownFolder[]>;
  /** Takes an answer back: the folder is unknown again. */
  forget(known: { folder: string; organizationId: string | null }): Promise<void>;
  history(): Promise<FileHistory>;
}

/** Earlier states of folders in which agents worked, by which their files come back. */
export interface FileHistory {
  /** Whether earlier states of files are kept; false where git is missing. */
  isKept: boolean;
  bytes: number;
}

export interface AllowedPathRequest {
  spaceId: string;
  /** The conversation for which alone the path is opened. */
  sessionId?: string;
  path: string;
}

/** A folder that somebody drops on a page, as the page sees it: browsers don't tell where it lies. */
export interface DroppedFolder {
  name: string;
  /** Names of some files and folders in the folder, enough to find it. */
  entries: string[];
}

export type DroppedFolderRequest = Omit<AllowedPathRequest, "path"> & DroppedFolder;

export type DroppedFolderAnswer =
  | { path: string }
  /** Why the folder isn't taken: too much hangs on it, or the person doesn't want it. */
  | { path: null; isTooWide: boolean };

/** What the host answers when a workspace names its folder. That alone opens nothing. */
export interface FolderNamed {
  success: boolean;
  /** Nobody has answered about this folder yet: the bridge's script asks the person, once. */
  unknownFolder?: string;
}
