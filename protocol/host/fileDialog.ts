import type { SaveDialogRequest } from "./files.ts";
import type { AllowedPathRequest, DroppedFolder } from "./folders.ts";

/** What the file dialog of the bridge's script asks the host. */
export interface FileDialogOperations {
  /** Where the dialog starts, and the places beside the list. */
  open(start: {
    directory?: SaveDialogRequest["defaultDirectory"];
    /** The file to begin with: its folder shows, with its name in the field. */
    path?: string;
    folder?: string | undefined;
  }): Promise<DialogStart>;
  list(folder: string): Promise<FolderListing>;
  /** What has this name in a folder now: only the file system knows whether "a" and "A" are the same. */
  lookUp(folder: string, name: string): Promise<{ path: string; found: "file" | "folder" | null }>;
  /** Finds a folder that was dropped on a window; nothing when it isn't clear where it lies. */
  findDropped(folder: DroppedFolder): Promise<string | null>;
  /** Creates a folder, and answers its path. */
  createFolder(parent: string, name: string): Promise<string>;
  /**
   * The user's choice. From now on the pages may write to these files, or anywhere below these folders; the home
   * folder, disks and folders of the system stay closed.
   */
  choose(choice: { kind: "save" | "open"; paths: string[] }): Promise<void>;
  /** The user doesn't want this folder opened, see `FolderNamed`. */
  refuse(folder: string): Promise<void>;
  /** The user opened it to agents, see `appendSessionAllowedPath`. */
  allowForAgents(request: AllowedPathRequest): Promise<void>;
}

export interface DialogStart {
  folder: string;
  fileName: string;
  places: DialogPlace[];
  separator: "/" | "\\";
}

export interface DialogPlace {
  kind: "home" | "desktop" | "documents" | "downloads" | "norvane" | "drive";
  name: string;
  path: string;
}

export interface FolderListing {
  path: string;
  /** The folder around it; nothing for a drive's root. */
  parent: string | null;
  entries: FolderEntry[];
}

export interface FolderEntry {
  name: string;
  isFolder: boolean;
  hidden: boolean;
  /** The file's size in bytes; 0 for folders. */
  size: number;
  /** When the file was changed, in milliseconds since 1970. */
  modified: number;
}
