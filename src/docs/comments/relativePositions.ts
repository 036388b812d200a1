import type { EditorState } from "@tiptap/pm/state";
import {
  absolutePositionToRelativePosition,
  relativePositionToAbsolutePosition,
  ySyncPluginKey,
} from "@tiptap/y-tiptap";
import {
  createAbsolutePositionFromRelativePosition,
  createRelativePositionFromTypeIndex,
  decodeRelativePosition,
  encodeRelativePosition,
  type RelativePosition,
  XmlText,
} from "yjs";
import type { CommentAnchor } from "#protocol/api/document.ts";
import { fromBase64, toBase64 } from "#src/services/base64.ts";
import type { TextRange } from "./textRange.ts";

type Encoded = Pick<CommentAnchor, "yjs_from" | "yjs_to">;

/** The first and the last letter of a range, as the shared document knows them, whatever is written around them. */
export function encodeRange(state: EditorState, { from, to }: TextRange): Encoded {
  const sync = ySyncPluginKey.getState(state);
  if (!sync?.binding) return {};
  const { doc, type, binding } = sync;
  const encode = (place: number, side: typeof NEXT | typeof LAST) => {
    const relative = absolutePositionToRelativePosition(place, type, binding.mapping) as RelativePosition;
    const found = createAbsolutePositionFromRelativePosition(relative, doc);
    return toBase64(
      encodeRelativePosition(
        found?.type instanceof XmlText
          ? createRelativePositionFromTypeIndex(found.type, found.index, side)
          : relative,
      ),
    );
  };
  return { yjs_from: encode(from, NEXT), yjs_to: encode(to, LAST) };
}

/** Holds on to the letter behind a position, or to the one before it. */
const NEXT = 0;
const LAST = -1;

/** The place of a comment by its letters; nothing when these are gone, or when it comes from another document. */
export function decodeRange(state: EditorState, { yjs_from, yjs_to }: Encoded): TextRange | null {
  const sync = ySyncPluginKey.getState(state);
  if (!sync?.binding || !yjs_from || !yjs_to) return null;
  const { doc, type, binding } = sync;
  const decode = (text: string) =>
    relativePositionToAbsolutePosition(
      doc,
      type,
      decodeRelativePosition(fromBase64(text)),
      binding.mapping,
    ) as number | null;
  try {
    const [from, to] = [decode(yjs_from), decode(yjs_to)];
    return from !== null && to !== null && from < to && to <= state.doc.content.size ? { from, to } : null;
  } catch {
    // anybody may have written it
    return null;
  }
}
