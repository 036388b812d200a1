/*
 * Builds addresses as plain strings on the page's content origin, so that drawing needs no
 * waiting. File addresses carry the files key in their path, site addresses the key they are
 * given, and showing() turns places into repeated "show" parameters.
 */
import { encodeName } from "#protocol/diskNames.ts";
import { CONTENT_PATHS, type ContentOperations } from "#protocol/host/content.ts";
import type { PageStart } from "#protocol/host/environment.ts";

/** Addresses at the host's second name, made without a question to the host: something is being drawn. */
export function createContentAddresses(
  { contentOrigin: origin, platform }: PageStart,
  filesKey: () => string,
): Omit<ContentOperations, "openSite"> {
  // Asks for the key at each call, so an address carries the key of the moment it was made.
  const withKey = (path: string, rest: string) => `${origin}${path}${filesKey()}/${rest}`;
  // Encodes name by name, which keeps the slashes between them; off Windows a backslash stays part
  // of its name.
  const stepsOf = (path: string) =>
    (platform === "win32" ? path.replaceAll("\\", "/") : path).split("/").map(encodeName).join("/");
  return {
    frameAddress: (kind, shown = []) =>
      `${origin}${CONTENT_PATHS.FRAME}${kind}${shown.length > 0 ? `?${showing(shown)}` : ""}`,
    siteAddress: (key, path, shown = []) =>
      `${origin}${CONTENT_PATHS.SITE}${key}/${stepsOf(path)}?page&${showing(shown)}`,
    fileAddress(path, organizationId) {
      const query = organizationId ? `?in=${encodeURIComponent(organizationId)}` : "";
      return withKey(CONTENT_PATHS.FILE, stepsOf(path) + query);
    },
    storedFileAddress: (fileId) => withKey(CONTENT_PATHS.STORED, encodeURIComponent(fileId)),
  };
}

const showing = (places: readonly string[]) => new URLSearchParams(places.map((place) => ["show", place]));
