import { get, path, put } from "./path.ts";
import type { FrozenTranscript } from "./sessionShare.ts";

/** Files of a task that others may have: from the computer where its agent works, to the server, and on from there. */
export const TASK_FILE = {
  /** Sends a file from the device that was asked for it; the file is the body. */
  PUT: (fileId: string) => put`/chat/task-files/${fileId}`,
  /** A file for the device on which a colleague goes on. */
  CONTENT: (fileId: string) => path`/chat/task-files/${fileId}`,
  /** All that was handed over, for the device on which a colleague goes on. */
  MATERIALS: (continuationId: string) =>
    get<HandedOverMaterials>`/chat/session-continuations/${continuationId}/materials`,
} as const;

export interface HandedOverMaterials {
  title: string;
  files: { id: string; path: string; size_bytes: number }[];
  conversation: FrozenTranscript;
}

/** Asks a device for a task's files. The folder only names where its agent works. */
export interface TaskFilesOrder {
  organization_id: string;
  session_id: string;
  working_dir: string | null;
  /** The hand-over by which the task came here, with the paths of its files in the folder that was made for them. */
  came_with?: { continuation_id: string; paths: readonly string[] };
}

/** The files that came with the task or that its agent has written, as far as they still lie there and hold no secrets. */
export interface TaskFiles {
  files: { path: string; size_bytes: number }[];
}

export interface SendFileOrder extends TaskFilesOrder {
  /** The id under which the server expects the file. */
  file_id: string;
  /** The file's path from the working folder. */
  path: string;
  max_bytes: number;
  /** The version that the server has: the same is not sent again. */
  version: string | null;
}

/** A colleague's task goes on here, in a new folder of the workspace. */
export interface ContinueOrder {
  organization_id: string;
  continuation_id: string;
  workspace_id: string;
  working_dir: string | null;
  device_id: string;
}
