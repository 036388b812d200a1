/*
 * Checks that a picture's temporary address, once copied into a second deck, is replaced there too
 * although only the first deck uploads the file. Both decks have their own document and store, and
 * share the module's state about uploads. The test holds the upload open, so it decides whether
 * the paste comes before or after its end.
 */
import { expect, it, vi } from "vitest";
import { Doc } from "yjs";
import { createStore } from "zustand/vanilla";
import { readPages, writePages } from "#protocol/slides/document.ts";
import type { SlideImageElement } from "#protocol/slides/model.ts";
import { projectElementToSlideElement } from "#protocol/slides/records/elements.ts";
import * as uploads from "#src/services/directUpload.ts";
import { createDeck } from "../store/deck.ts";
import { bindDeck } from "./binding.ts";
import type { SlideSession } from "./createSession.ts";
import { addPicture, sendWaitingPictures } from "./pictures.ts";

// Spying keeps the real functions of the module; the test replaces just the result of
// directUpload.
vi.mock("#src/services/directUpload.ts", { spy: true });
vi.mock("#src/docs/session/offlineStore.ts", () => ({
  changeKept: async () => undefined,
  readKept: async () => undefined,
}));

type Stored = Awaited<ReturnType<typeof uploads.directUpload>>;

function open(projectId: string) {
  const document = new Doc();
  writePages(document, { changed: [{ id: "page", elements: [] }] });
  const deck = createDeck();
  bindDeck(deck, document, { projectId, mayEdit: () => true });
  const store = createStore(() => ({ document, canEdit: true }));
  // These are the members that the code in pictures.ts reads from a session; canEdit is true from
  // the start, so no round of sending is turned away.
  const session = { projectId, store, hasEnded: () => false } as unknown as SlideSession;
  sendWaitingPictures(deck, session);
  const put = (src: string) =>
    deck.store.getState().addElement(projectElementToSlideElement({ id: projectId, type: "image", src })!);
  const shown = () => (readPages(document)[0]!.elements[0] as SlideImageElement).src;
  return { session, put, shown };
}

it.each([["while it is sent"], ["after that"]])(
  "a picture that is copied from a deck before the server has it, and pasted %s, is there for both decks",
  async (when) => {
    const sending = Promise.withResolvers<Stored>();
    vi.mocked(uploads.directUpload).mockReturnValue(sending.promise);
    const [first, second] = [open("first"), open("second")];
    const src = addPicture(first.session, new File(["x"], "photo.png", { type: "image/png" }));
    first.put(src);
    if (when === "while it is sent") second.put(src);
    sending.resolve({ fileId: "photo" } as Stored);
    // The first deck gets its address straight from the finished upload, which notes the stored id
    // before it renames, so a paste after this line comes once that is noted.
    await vi.waitFor(() => expect(first.shown()).toBe("norvane-file://asset/photo"));
    if (when === "after that") second.put(src);
    // A paste starts a round only after 300 ms, so this address changes later than the first
    // deck's.
    await vi.waitFor(() => expect(second.shown()).toBe("norvane-file://asset/photo"));
  },
);
