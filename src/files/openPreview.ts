import { fileNameFromUrl, resolvePreviewRoute } from "./previewKinds.ts";
import { type LightboxResource, useResourceLightboxStore } from "./useResourceLightboxStore.ts";

export interface LinkedFile {
  url: string;
  filename?: string | undefined;
  mimeType?: string | undefined;
  fileId?: string | undefined;
  size?: number | undefined;
}

/** The file behind an address; nothing for one that leads to no file which shows here. */
function legacyFileLightboxResource({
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

/**
 * Shows the file to which an address leads. True when there was one: then whoever would open a page for it has nothing
 * to do.
 */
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
