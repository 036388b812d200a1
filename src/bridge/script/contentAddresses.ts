import { CONTENT_PATHS, type ContentOperations } from "#protocol/host/content.ts";
import type { PageStart } from "#protocol/host/environment.ts";

/** Addresses at the host's second name, made without a question to the host: something is being drawn. */
export function createContentAddresses(
  { contentOrigin: origin, platform }: PageStart,
  filesKey: () => string,
): ContentOperations {
  const withKey = (path: string, rest: string) => `${origin}${path}${filesKey()}/${rest}`;
  return {
    frameAddress(kind, shown = []) {
      const query = new URLSearchParams(shown.map((place) => ["show", place]));
      return `${origin}${CONTENT_PATHS.FRAME}${kind}${shown.length > 0 ? `?${query}` : ""}`;
    },
    fileAddress(path, organizationId) {
      const steps = (platform === "win32" ? path.replaceAll("\\", "/") : path)
        .split("/")
        .map(encodeURIComponent);
      const query = organizationId ? `?in=${encodeURIComponent(organizationId)}` : "";
      return withKey(CONTENT_PATHS.FILE, steps.join("/") + query);
    },
    storedFileAddress: (fileId) => withKey(CONTENT_PATHS.STORED, encodeURIComponent(fileId)),
  };
}
