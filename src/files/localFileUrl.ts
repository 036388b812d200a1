import { decodeName } from "#protocol/diskNames.ts";
import { norvane } from "#src/bridge/host.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";

const SCHEME = "norvane-file://";
const STORED = `${SCHEME}asset/`;

/**
 * Where the window can draw or play a file: one of this computer, by its path or as "norvane-file:///path", or a stored
 * one, as "norvane-file://asset/id". The address holds for this start of Norvane, so that nobody keeps it; `version`
 * tells apart what a file was and is.
 */
export function toLocalFileUrl(file: string, version?: number | string): string {
  const content = norvane()?.content;
  if (file.startsWith(STORED)) return content?.storedFileAddress?.(file.slice(STORED.length)) ?? "";
  const path = file.startsWith(SCHEME) ? pathIn(file.slice(SCHEME.length)) : file;
  const organizationId = useOrganizationStore.getState().getEffectiveOrganizationId();
  const address = content?.fileAddress?.(path, organizationId) ?? "";
  return version === undefined ? address : `${address}#${version}`;
}

/** Which stored file an address means, also one from which the window draws it: pages may not read that. */
export function storedIdIn(address: string): string | undefined {
  if (address.startsWith(STORED)) return address.slice(STORED.length);
  const id = address.slice(address.lastIndexOf("/") + 1);
  return id && toLocalFileUrl(STORED + id) === address ? id : undefined;
}

/** A drive stands behind the first slash. */
function pathIn(encoded: string): string {
  const path = encoded.split("/").map(decodeName).join("/");
  return /^\/[a-z]:/i.test(path) ? path.slice(1) : path;
}
