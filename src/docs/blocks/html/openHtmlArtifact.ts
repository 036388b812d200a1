import { norvane } from "#src/bridge/host.ts";
import { buildDocHtmlShareUrl, getShareBaseUrl } from "#src/services/apiConfig.ts";
import { getHtmlBlockBrowserLink } from "../../session/documentApi.ts";

interface HtmlArtifact {
  documentId: string;
  blockId: string;
  fileId?: string;
  title: string;
}

export const canOpenHtmlArtifact = () =>
  getShareBaseUrl("doc") !== undefined && norvane()?.openExternal !== undefined;

/** Opens a page of a document in a tab of the person's own browser, to which the server shows it for an hour. */
export async function openHtmlArtifactInBrowser({
  documentId,
  blockId,
  fileId,
}: HtmlArtifact): Promise<void> {
  const link = await getHtmlBlockBrowserLink(documentId, blockId, fileId);
  const address = buildDocHtmlShareUrl(
    link.document_id,
    link.block_id,
    link.share_id ?? undefined,
    link.file_id_hint ?? undefined,
  );
  if (!address) throw new Error("Public web base URL is required to open pages");
  await norvane()?.openExternal?.(address);
}
