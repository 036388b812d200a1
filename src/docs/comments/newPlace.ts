import { useState } from "react";
import { keptDrafts } from "#src/services/keptDrafts.ts";
import type { CommentPlace } from "./buildAnchor.ts";

/** Stands for a thread that is being written: its words move along like those of the others. */
export const NEW_THREAD = "new";

/** The places of new threads with their words, which the composer keeps. */
const places = keptDrafts<CommentPlace>("comment-place");

/** What the comment is about that the person is writing, also after a reload; null for the whole document. */
export function useNewPlace(documentId: string) {
  const [place, setPlace] = useState(() => places.read(documentId));
  const change = (next: CommentPlace | null) => {
    setPlace(next);
    places.keep(documentId, next);
  };
  return [place, change] as const;
}
