import { type Doc, applyUpdate, encodeStateAsUpdate, encodeStateVector } from "yjs";

/** The browser ends a word a little after it says so. */
const AFTER_COMPOSITION_MS = 60;

/**
 * Keeps the editor's own document and the shared one equal. What others write waits while somebody puts a word together
 * with an input method in `element`: a change around it would break the word. Answers the function that parts the two.
 */
export function linkDocuments(shared: Doc, own: Doc, element: HTMLElement): () => void {
  const origin = {};
  const held: Uint8Array[] = [];
  let isHolding = false;
  let ending: ReturnType<typeof setTimeout> | undefined;

  const send = (update: Uint8Array, from: unknown) => {
    if (from !== origin) applyUpdate(shared, update, origin);
  };
  const receive = (update: Uint8Array, from: unknown) => {
    if (from === origin) return;
    if (isHolding) held.push(update);
    else applyUpdate(own, update, origin);
  };
  const hold = () => {
    clearTimeout(ending);
    isHolding = true;
  };
  const release = () => {
    isHolding = false;
    for (const update of held.splice(0)) applyUpdate(own, update, origin);
  };
  const releaseSoon = () => {
    clearTimeout(ending);
    ending = setTimeout(release, AFTER_COMPOSITION_MS);
  };

  applyUpdate(own, encodeStateAsUpdate(shared, encodeStateVector(own)), origin);
  applyUpdate(shared, encodeStateAsUpdate(own, encodeStateVector(shared)), origin);
  own.on("update", send);
  shared.on("update", receive);
  element.addEventListener("compositionstart", hold);
  element.addEventListener("compositionend", releaseSoon);
  return () => {
    clearTimeout(ending);
    release();
    own.off("update", send);
    shared.off("update", receive);
    element.removeEventListener("compositionstart", hold);
    element.removeEventListener("compositionend", releaseSoon);
  };
}
