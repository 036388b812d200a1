import { sendWaitingEdits, type WaitingResource } from "#src/realtime/waitingCopies.ts";
import { accounts } from "#src/services/accountsPort.ts";

/** Words, titles and pictures that waited for a connection get to the server, also when nobody opens their document. */
export function sendWaitingDocuments(): void {
  sendWaitingEdits("doc", {
    listOthers,
    send: async (document) => (await import("./sendWaiting.ts")).sendWaitingDocument(document),
  });
}

async function listOthers(): Promise<WaitingResource[]> {
  const [{ listWaitingFields }, { listOfflineDrafts }, { listWaitingPictures }] = await Promise.all([
    import("./waitingFields.ts"),
    import("./offlineDrafts.ts"),
    import("../blocks/images/waitingPictures.ts"),
  ]);
  const selected = accounts().organizationId() ?? "";
  const left = [...(await listOfflineDrafts()), ...(await listWaitingPictures())];
  return [
    // the document itself says where it belongs
    ...left.map(({ documentId: id }) => ({ id, organizationId: selected })),
    ...(await listWaitingFields()).map(({ documentId: id, organizationId }) => ({ id, organizationId })),
  ];
}
