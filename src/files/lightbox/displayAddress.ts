import { toLocalFileUrl } from "../localFileUrl.ts";
import { isElsewhere } from "../previewKinds.ts";
import type { LightboxResource } from "../useResourceLightboxStore.ts";

type Located = Pick<LightboxResource, "url" | "fileId">;

/** From where the window draws or plays it. Stored files are found by their ids, as their addresses expire. */
export function displayAddressOf({ url, fileId }: Located): string {
  if (fileId) return toLocalFileUrl(`norvane-file://asset/${fileId}`) || url;
  return url.startsWith("norvane-file:") ? toLocalFileUrl(url) : url;
}

/** Its server would learn that somebody looks at it. */
export const isForeign = ({ url, fileId }: Located): boolean => !fileId && isElsewhere(url);
