import { DOCUMENT, type DocumentAsset, type DocumentDetail } from "#protocol/api/document.ts";
import { apiService } from "#src/services/api.ts";
import { isWaiting, readWaitingPicture } from "./waitingPictures.ts";

/** The pictures found for each open document: what somebody copies from one to another shows there at once. */
const open = new Set<Map<string, DocumentAsset>>();

export type Pictures = ReturnType<typeof createPictures>;

/** Where the pictures of a document can be loaded from, by the ids of their files. */
export function createPictures(documentId: string) {
  let first: Promise<Record<string, DocumentAsset>> = Promise.resolve({});
  const known = new Map<string, Promise<DocumentAsset>>();
  const found = new Map<string, DocumentAsset>();
  open.add(found);
  const made: string[] = [];

  async function find(fileId: string): Promise<DocumentAsset> {
    if (isWaiting(fileId)) {
      const file = await readWaitingPicture(fileId);
      if (!file) throw new Error("this picture is on another computer");
      return addressOf(file);
    }
    const own = (await first)[fileId];
    return own ?? [...open].find((others) => others.has(fileId))?.get(fileId) ?? ask(fileId);
  }

  const ask = (fileId: string) => apiService.call(DOCUMENT.IMAGE_ASSET(documentId, fileId));

  function addressOf(file: Blob): DocumentAsset {
    const url = URL.createObjectURL(file);
    made.push(url);
    return { url, width: null, height: null };
  }

  /** Keeps a picture that is being looked for. One that failed may be there the next time. */
  function remember(fileId: string, asset: Promise<DocumentAsset>) {
    known.set(fileId, asset);
    asset.then(
      (address) => found.set(fileId, address),
      () => known.delete(fileId),
    );
    return asset;
  }

  return {
    /** The answer that opens the document names all of its pictures, so that none of them needs a request. */
    expect(detail: Promise<Pick<DocumentDetail, "assets">>) {
      const before = first;
      first = detail.then(
        ({ assets }) => assets,
        () => before,
      );
    },
    find: (fileId: string) => known.get(fileId) ?? remember(fileId, find(fileId)),
    /** Looks for a picture anew whose address no longer holds. */
    findAnew: (fileId: string) => remember(fileId, isWaiting(fileId) ? find(fileId) : ask(fileId)),
    /** What was uploaded here is at hand already. */
    know: (fileId: string, file: Blob) => void remember(fileId, Promise.resolve(addressOf(file))),
    end() {
      open.delete(found);
      for (const url of made) URL.revokeObjectURL(url);
    },
  };
}
