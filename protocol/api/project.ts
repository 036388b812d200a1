import { get, path, post } from "./path.ts";
import type { ContextItemRecord, FileLink, FileLinkQuery, UploadFileRequest } from "./resource.ts";

/** Projects: spaces that several people and agents share. */
export const PROJECT = {
  LIST: "/context/projects",
  ARCHIVE: (projectId: string) => path`/context/projects/${projectId}/archive`,
  RESTORE: (projectId: string) => path`/context/projects/${projectId}/restore`,
  TRASH: (projectId: string) => path`/context/projects/${projectId}/trash`,
  RESTORE_FROM_TRASH: (projectId: string) => path`/context/projects/${projectId}/restore-from-trash`,
  PERMANENT_FROM_TRASH: (projectId: string) => path`/context/projects/${projectId}/permanent`,
  MEMBERSHIPS: (projectId: string) => path`/context/projects/${projectId}/memberships`,
  MEMBERSHIP_REMOVE: (projectId: string, membershipId: string) =>
    path`/context/projects/${projectId}/memberships/${membershipId}`,
  FILE_UPLOAD: (projectId: string) =>
    post<ContextItemRecord, UploadFileRequest>`/context/projects/${projectId}/files`,
  FILE_DOWNLOAD_URL: (projectId: string, itemId: string) =>
    get<FileLink, FileLinkQuery>`/context/projects/${projectId}/files/${itemId}/download-url`,
  ACTIVITIES: (projectId: string) => path`/context/projects/${projectId}/activities`,
} as const;
