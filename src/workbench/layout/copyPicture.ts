import { fetchAttachmentBuffer } from "#src/files/attachmentBuffer.ts";
import { copyImageWithToasts } from "#src/files/copyImage.ts";
import { storedIdIn } from "#src/files/localFileUrl.ts";

/** A picture by the address from which the window draws it. */
export function copyPicture(displayUrl: string): Promise<void> {
  const readOther = () => fetchAttachmentBuffer({ url: displayUrl });
  // the page itself may read what lies with Norvane; the host fetches the rest
  const readOwn = async () => new Uint8Array(await (await fetch(displayUrl)).arrayBuffer());
  const isOther = displayUrl.startsWith("data:") || storedIdIn(displayUrl) !== undefined;
  const loadBytes = () => (isOther ? readOther() : readOwn().catch(readOther));
  return copyImageWithToasts({ displayUrl, loadBytes });
}
