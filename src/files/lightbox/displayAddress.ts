import { toLocalFileUrl } from "../localFileUrl.ts";
import { isElsewhere } from "../previewKinds.ts";
import type { LightboxResource } from "../useResourceLightboxStore.ts";

type Located = Pick<LightboxResource, "url" | "fileId">;

/**
 * The address from which the window draws or plays a thing. Stored files are found by their ids, as their addresses
 * expire.
 */
export function displayAddressOf({ url, fileId }: Located): string {
  if (fileId) return toLocalFileUrl(`norvane-file://asset/${fileId}`) || url;
  return url.startsWith("norvane-file:") ? toLocalFileUrl(url) : url;
}

/** Whether a thing lies on another server, which would learn that somebody looks at it. */
export const isForeign = ({ url, fileId }: Located): boolean => !fileId && isElsewhere(url);
