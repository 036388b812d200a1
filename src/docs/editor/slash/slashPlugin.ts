import { isChangeOrigin } from "@tiptap/extension-collaboration";
import { Extension } from "@tiptap/core";
import { type EditorState, Plugin, PluginKey, type Transaction } from "@tiptap/pm/state";

export interface SlashState {
  /** Where the sign stands. */
  from: number;
  /** What was typed after the sign. */
  query: string;
}

export const slashKey = new PluginKey<SlashState | null>("kivdocSlash");

/**
 * Knows whether somebody has just written "/" to choose something, and what they look for. A Chinese input method writes
 * "、" with the same key, which counts only where a sentence can't begin with it: in an empty block.
 */
export const SlashCommands = Extension.create({
  name: "kivdocSlash",
  addProseMirrorPlugins: () => [
    new Plugin<SlashState | null>({
      key: slashKey,
      state: {
        init: () => null,
        apply(tr, open, _before, state) {
          if (tr.getMeta(slashKey) === "close") return null;
          const written = readSlash(state);
          if (!written) return null;
          if (open && tr.mapping.map(open.from) === written.from)
            return isSame(open, written) ? open : written;
          return isJustWritten(tr, written) ? written : null;
        },
      },
    }),
  ],
});

/** What stands between the last such sign and the caret. */
function readSlash({ selection }: EditorState): SlashState | null {
  const { $from, empty } = selection;
  const { parent, parentOffset } = $from;
  if (!empty || !parent.isTextblock || parent.type.spec.code) return null;
  const before = parent.textBetween(0, parentOffset, undefined, "\uFFFC");
  const [, sign, query] =
    /(?:^|\s)(\/)([^\s/][^/\n]{0,30})?$/.exec(before) ?? /^(、)(.{0,30})$/.exec(before) ?? [];
  if (!sign) return null;
  return { from: $from.pos - sign.length - (query?.length ?? 0), query: query ?? "" };
}

const isJustWritten = (tr: Transaction, { query }: SlashState) =>
  tr.docChanged && !isChangeOrigin(tr) && query === "" && !tr.getMeta("paste");

const isSame = (a: SlashState, b: SlashState) => a.from === b.from && a.query === b.query;
