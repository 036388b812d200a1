import { get, post } from "./path.ts";
import type { ResourceType } from "./resource.ts";

/** Object storage: files go there by presigned addresses. */
export const STORAGE = {
  /** The rules for uploads; can be asked before signing in, too. */
  UPLOAD_CONFIG: get<UploadConfig>`/services/oss/upload-config`,
  PRESIGN: post<PresignAnswer, PresignRequest>`/services/oss/presign`,
  CONFIRM: post<StoredFileRecord, ConfirmUploadRequest>`/services/oss/confirm`,
  /** A file with fresh addresses: those of private files expire. */
  FILE: (fileId: string) => get<StoredFileRecord>`/services/oss/files/${fileId}`,
  /** A file of one's own with the same content, as for pasting a picture into another document. */
  COPY: (fileId: string) => post<StoredFileRecord, CopyFileRequest>`/files/${fileId}/copies`,
  /** The file that waited on some computer under this id, once it has arrived. */
  ARRIVED: (waitingId: string) => get<ArrivedFile>`/files/arrived/${waitingId}`,
  /** What fills an organisation's storage. */
  STATISTICS: (organizationId: string) =>
    get<StorageStatistics>`/services/oss/organizations/${organizationId}/statistics`,
} as const;

/** What may be uploaded, by the kinds "IMAGE", "MEDIA" and "FILE". */
export interface UploadConfig {
  presets: Record<string, UploadPresetRecord>;
}

export interface UploadPresetRecord {
  /** The largest file that may be sent, in bytes. */
  maxSize: number;
  /** MIME types. "FILE" has no list: it takes whatever the others leave. */
  accept?: string[];
}

const MEGABYTE = 1024 * 1024;

/** Which files this system takes for each purpose; a hosted one may say otherwise. */
export const UPLOAD_PRESETS = {
  IMAGE: {
    maxSize: 20 * MEGABYTE,
    accept: [
      "image/png",
      "image/jpeg",
      "image/gif",
      "image/webp",
      "image/svg+xml",
      "image/avif",
      "image/bmp",
    ],
  },
  MEDIA: {
    maxSize: 500 * MEGABYTE,
    accept: [
      "audio/aac",
      "audio/flac",
      "audio/mp4",
      "audio/mpeg",
      "audio/ogg",
      "audio/wav",
      "audio/webm",
      "video/mp4",
      "video/ogg",
      "video/quicktime",
      "video/webm",
    ],
  },
  FILE: { maxSize: 200 * MEGABYTE },
} satisfies UploadConfig["presets"];

export interface PresignRequest {
  file_name: string;
  file_size: number;
  content_type: string;
  folder?: string;
  module?: string;
  context_type?: string;
  context_id?: string;
  organization_id?: string;
  is_public?: boolean;
  /** Lower-case hexadecimal. Only a "sha256" of the whole content can be an instant hit. */
  file_hash?: string;
  hash_algorithm?: string;
  /** The id by which documents and decks name the file while it is on its way. */
  waiting_id?: string;
}

export interface ArrivedFile {
  /** Null while it is on its way, and for who may not read it. */
  file_id: string | null;
}

export interface CopyFileRequest {
  /** The organisation of what it is meant for; that of the file itself when missing. */
  organization_id?: string;
}

export interface StoredFileRecord {
  file_id: string;
  file_name: string;
  file_key: string;
  file_size: number;
  content_type: string;
  access_url: string;
  cdn_url: string;
}

export interface PresignAnswer {
  presigned_url: string;
  object_key: string;
  content_type: string;
  /** For how many seconds the address holds. */
  expires_in: number;
  /** The content is stored already: nothing needs to be sent. */
  instant?: StoredFileRecord;
  quota_warning?: { level: string; usage_percent: number };
}

export interface StorageShare {
  /** How many bytes are in use. */
  used: number;
  file_count: number;
}

/** What the files belong to. */
export type StorageModule = "chat" | "kivdata" | "kivdoc" | "kivslide" | "kivsite" | "files" | "other";
export type FileKind = "image" | "video" | "audio" | "document" | "archive" | "other";

/** What an organisation stores. All lists begin with the largest. */
export interface StorageStatistics extends StorageShare {
  /** How many bytes there is still room for, on the disk and by the organisation's plan. */
  disk_free: number;
  by_module: (StorageShare & { module: StorageModule })[];
  by_type: (StorageShare & { type: FileKind })[];
  /** How much each member's files take; for owner and admins. */
  by_member: (StorageShare & { user_id: string; display_name: string; avatar: string })[];
  large_files: LargeFile[];
}

export interface LargeFile {
  id: string;
  type: FileKind;
  bytes: number;
  /** The file's name; missing where whoever asks may not read it. */
  name?: string;
  /** The document, table or entry of the lists to which the file belongs. */
  resource?: { type: ResourceType; id: string; title: string };
}

export type ConfirmUploadRequest = PresignRequest & { object_key: string };

export type StorageErrorCode =
  | "STORAGE_QUOTA_EXCEEDED"
  | "BILLING_BLOCKED"
  | "FILE_TOO_LARGE"
  | "UPLOAD_NOT_FOUND"
  | "UPLOAD_INCOMPLETE";
