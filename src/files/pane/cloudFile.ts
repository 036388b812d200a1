import { ORGANIZATION } from "#protocol/api/organization.ts";
import type { FileLink } from "#protocol/api/resource.ts";
import { STORAGE } from "#protocol/api/storage.ts";
import { WORKSPACE } from "#protocol/api/workspace.ts";
import { text } from "#src/bridge/values.ts";
import { apiService, ApiError } from "#src/services/api.ts";
import { createLogger } from "#src/services/log.ts";
import type { ContextTabItem } from "#src/shell/contextRegistry.ts";
import type { LocalFilePreviewFormat } from "../formats/registry.ts";
import { localFilePreviewRegistry } from "../previewFormats.ts";

/** An entry of a library, which says by itself who may see its file. */
interface CloudFileRef {
  contextItemId: string;
  hostSpaceId?: string | undefined;
  organizationId?: string | undefined;
  fallbackSpaceId?: string | undefined;
}

export interface OssFileDetail {
  fileId: string;
  fileName: string;
  url: string;
  mimeType: string;
  fileSize: number;
}

export interface CloudFile {
  detail: OssFileDetail;
  format: LocalFilePreviewFormat | undefined;
  /** Why the file doesn't show here. */
  previewBlockReason?: "unsafe_mime" | "size_limit" | undefined;
}

const log = createLogger("KivFilesPaneRenderer");

/** The uploaded file of a tab; nothing for one that names the stored file itself. */
function cloudFileRefOf({ id, meta }: ContextTabItem): CloudFileRef | undefined {
  if (!text(meta?.["resource_id"])) return undefined;
  return {
    contextItemId: id,
    hostSpaceId: text(meta?.["space_id"]),
    organizationId: text(meta?.["organization_id"]),
    fallbackSpaceId: text(meta?.["spaceId"]),
  };
}

/** What an uploaded file is, and whether it can be shown. */
export async function findCloudFile(tab: ContextTabItem): Promise<CloudFile> {
  const ref = cloudFileRefOf(tab);
  const resourceId = text(tab.meta?.["resource_id"]);
  if (!ref) return findStoredFile(tab.id, tab);
  const name = tab.title ?? "";
  const { maxBinaryPreviewBytes: previewMaxBytes } = resolvePaneFormat(tab.meta, name) ?? {};
  try {
    const link = await getCloudFileDownloadUrl(ref, { previewMaxBytes });
    const format = resolvePaneFormat(tab.meta, link.file_name || name);
    const detail = {
      fileId: resourceId ?? tab.id,
      fileName: link.file_name || name,
      url: link.url ?? "",
      mimeType: link.mime_type,
      fileSize: link.file_size,
    };
    return { detail, format, previewBlockReason: blockReasonOf(format, link) };
  } catch (error) {
    log.warn("Cloud file preview URL exchange failed", {
      failureKind: failureKindOf(error),
      hostKind: hostKindOf(ref),
      httpStatus: error instanceof ApiError ? error.status : undefined,
      contextItemIdPrefix: ref.contextItemId.slice(0, 8),
    });
    // the entry may be gone, and the file still belong to a message
    if (resourceId && resourceId !== tab.id)
      return findStoredFile(resourceId, tab).catch(() => Promise.reject(error));
    throw error;
  }
}

async function findStoredFile(fileId: string, { title = "", meta }: ContextTabItem): Promise<CloudFile> {
  const stored = await apiService.call(STORAGE.FILE(fileId));
  const detail = {
    fileId,
    fileName: stored.file_name || title,
    url: stored.access_url,
    mimeType: stored.content_type,
    fileSize: stored.file_size,
  };
  const format = resolvePaneFormat(meta, detail.fileName);
  const isTooLarge = !isWithinBinaryPreviewLimit(format, detail.fileSize) && format?.renderBinaryPreview;
  return { detail, format, previewBlockReason: isTooLarge ? "size_limit" : undefined };
}

/** An address for a while, from the first of its places that is known. */
async function getCloudFileDownloadUrl(
  { contextItemId, hostSpaceId, organizationId, fallbackSpaceId }: CloudFileRef,
  { previewMaxBytes }: { previewMaxBytes?: number | undefined } = {},
): Promise<FileLink> {
  const options = previewMaxBytes === undefined ? {} : { query: { preview_max_bytes: previewMaxBytes } };
  if (hostSpaceId) return apiService.call(WORKSPACE.FILE_DOWNLOAD_URL(hostSpaceId, contextItemId), options);
  if (organizationId)
    return apiService.call(ORGANIZATION.FILE_DOWNLOAD_URL(organizationId, contextItemId), options);
  if (fallbackSpaceId)
    return apiService.call(WORKSPACE.FILE_DOWNLOAD_URL(fallbackSpaceId, contextItemId), options);
  throw new Error("Missing cloud file download host");
}

const hostKindOf = ({ hostSpaceId, organizationId, fallbackSpaceId }: CloudFileRef) =>
  hostSpaceId ? "space" : organizationId ? "organization" : fallbackSpaceId ? "fallback_space" : "missing";

export type FailureKind = "missing" | "access_denied" | "load_failed";

export function failureKindOf(error: unknown): FailureKind {
  const status = error instanceof ApiError ? error.status : 0;
  if (status === 404) return "missing";
  return status === 401 || status === 403 ? "access_denied" : "load_failed";
}

/** Pages are known by their names; of all others the library's own type counts first. */
export function resolvePaneFormat(
  meta: ContextTabItem["meta"],
  fileName: string,
): LocalFilePreviewFormat | undefined {
  const named = localFilePreviewRegistry.getByPath(fileName);
  if (named?.fileType === "html") return named;
  return localFilePreviewRegistry.getByFileType(text(meta?.["file_type"]) ?? "") ?? named;
}

export const isTextPreviewFormat = (format: LocalFilePreviewFormat | undefined): boolean =>
  ["html", "text", "json", "markdown", "csv"].includes(format?.fileType ?? "");

/** Whether a file is small enough to be shown. One of unknown size counts as small enough. */
const isWithinBinaryPreviewLimit = (format: LocalFilePreviewFormat | undefined, size?: number): boolean =>
  format?.renderBinaryPreview !== undefined &&
  (size === undefined || size <= (format.maxBinaryPreviewBytes ?? Infinity));

/** The server refuses what it thinks unsafe or too large. Texts run nothing here, and pages run where they reach nothing. */
export function blockReasonOf(
  format: LocalFilePreviewFormat | undefined,
  link: Pick<FileLink, "preview_eligible" | "mime_preview_safe" | "file_size">,
): CloudFile["previewBlockReason"] {
  const isExempt = format?.fileType === "html" || (isTextPreviewFormat(format) && link.mime_preview_safe);
  if (!link.preview_eligible && !isExempt) return link.mime_preview_safe ? "size_limit" : "unsafe_mime";
  const isTooLarge = format?.renderBinaryPreview && !isWithinBinaryPreviewLimit(format, link.file_size);
  return isTooLarge ? "size_limit" : undefined;
}
