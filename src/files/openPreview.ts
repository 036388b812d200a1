import { STORAGE } from "#protocol/api/storage.ts";
import { apiService } from "#src/services/api.ts";
import { createLogger } from "#src/services/log.ts";
import { toast } from "#src/ui/toast.tsx";
import { fileNameFromUrl, resolvePreviewRoute } from "./previewKinds.ts";
import { type LightboxResource, useResourceLightboxStore } from "./useResourceLightboxStore.ts";

export interface LinkedFile {
  url: string;
  filename?: string | undefined;
  mimeType?: string | undefined;
  fileId?: string | undefined;
  size?: number | undefined;
}

const log = createLogger("Lightbox");

/** Nothing for an address that leads to no file which shows here. */
export function legacyFileLightboxResource({
  url: written,
  filename,
  mimeType,
  fileId,
  size,
}: LinkedFile): LightboxResource | undefined {
  const url = written.trim();
  const route = resolvePreviewRoute({ url, filename, mimeType, assetId: fileId });
  if (route.kind !== "preview") return undefined;
  const name = filename?.trim() || fileNameFromUrl(url) || route.previewKind;
  return { id: `legacy-file:${fileId || url}`, kind: route.previewKind, url, name, mimeType, size, fileId };
}

/** True when the address led to a file, which shows now. Whoever would open a page for it has nothing to do. */
export function tryOpenPreviewableDirectUrl(url: string, facts: Omit<LinkedFile, "url"> = {}): boolean {
  const resource = legacyFileLightboxResource({ url, ...facts });
  if (!resource) return false;
  return useResourceLightboxStore.getState().open([resource], 0, { showNavMeta: false });
}

/** A picture that stands in a text. */
export function viewPicture(url: string, name: string): void {
  const resource: LightboxResource = { id: `md:${url}`, kind: "image", url, name: name || "image" };
  useResourceLightboxStore.getState().open([resource]);
}

/** A stored file of which only the id is known. The texts say why it doesn't show. */
export async function previewStoredFile(
  fileId: string,
  texts: { unsupported: string; unavailable: string },
): Promise<void> {
  try {
    const { access_url, file_name, content_type, file_size } = await apiService.call(STORAGE.FILE(fileId));
    const facts = { filename: file_name, mimeType: content_type, size: file_size, fileId };
    if (!tryOpenPreviewableDirectUrl(access_url, facts)) toast.warning(texts.unsupported);
  } catch (error) {
    log.warn("a stored file can't be had:", error);
    toast.error(texts.unavailable);
  }
}
