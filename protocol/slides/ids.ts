const SIGNS = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789";
const LENGTH = 16;
/** Bytes beyond this would make the first signs more frequent than others. */
const FAIR_BYTES = 256 - (256 % SIGNS.length);

/** Letters and digits alone, since ids stand in addresses, styles and the names of drawings. */
function randomId(): string {
  let id = "";
  while (id.length < LENGTH)
    for (const byte of crypto.getRandomValues(new Uint8Array(LENGTH)))
      if (byte < FAIR_BYTES && id.length < LENGTH) id += SIGNS[byte % SIGNS.length];
  return id;
}

/** An id for a deck that isn't on the server: there it gets one of the server's. */
export const createPresentationId = randomId;
export const createPageId = randomId;
/** An id for an element, a group or a cell. */
export const createElementId = randomId;
