import { DOCUMENT_IMPORT } from "#protocol/api/document.ts";
import { ASSET_PREFIX, type DocumentNode } from "#protocol/docs/nodes.ts";
import { picturesNamed, withAddresses } from "#protocol/docs/picturesBeside.ts";
import { mediaTypeOf } from "#protocol/mediaTypes.ts";
import { readInside } from "../../files/inside.ts";
import type { OwnRequests } from "../../requests/ownRequests.ts";
import type { ToolJob } from "../contracts.ts";

export interface StoredPictures {
  /** The same text with the stored pictures in it. */
  placedIn: (markdown: string) => string;
  /** Pictures that are named in the texts, but not to be had. */
  missing: string[];
}

/** Stores the pictures that an agent's texts name in the opened folders, for the document that the texts go into. */
export async function storePictures(
  requests: Pick<OwnRequests, "call">,
  texts: readonly string[],
  { find, run, signal }: ToolJob,
): Promise<StoredPictures> {
  const { userId, organizationId: organization_id } = run.session;
  const store = async (named: string): Promise<string | undefined> => {
    const type = mediaTypeOf(named);
    if (!type.startsWith("image/")) return undefined;
    const { root, path } = await find(named, "read");
    const data = (await readInside(root, path)).toString("base64");
    const body = { organization_id, markdown: `![](data:${type};base64,${data})` };
    const { pm_json } = await requests.call(userId, DOCUMENT_IMPORT.MARKDOWN, {
      method: "POST",
      body,
      signal,
    });
    return fileIdIn(pm_json);
  };

  const addresses = new Map<string, string>();
  const missing: string[] = [];
  for (const named of picturesNamed(texts.join("\n\n"))) {
    const fileId = await store(named).catch(() => undefined);
    signal.throwIfAborted();
    if (fileId) addresses.set(named, ASSET_PREFIX + fileId);
    else missing.push(named);
  }
  return { placedIn: (markdown) => withAddresses(markdown, addresses), missing };
}

const fileIdIn = ({ attrs, content = [] }: DocumentNode): string | undefined =>
  typeof attrs?.["fileId"] === "string" && attrs["fileId"]
    ? attrs["fileId"]
    : content.map(fileIdIn).find(Boolean);
