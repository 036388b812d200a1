import { attention } from "micromark-core-commonmark";
import type { Processor } from "unified";

type Construct = typeof attention;
interface Extension {
  text?: Record<number, Construct | Construct[] | undefined>;
}

const [ASTERISK, TILDE] = [42, 126];

/**
 * "**“重要”**的事" is bold. Between a sign and a word Markdown wants a space to know where emphasis ends, and Chinese,
 * Japanese and Korean write none. Stands behind the plug-in that strikes out.
 */
export function remarkEastAsianEmphasis(this: Processor): void {
  const data = this.data() as { micromarkExtensions?: Extension[] };
  const known = data.micromarkExtensions ?? [];
  const [strikethrough] = known.flatMap(({ text }) => text?.[TILDE] ?? []);
  const text = {
    [ASTERISK]: withoutSpaces(attention),
    ...(strikethrough && { [TILDE]: withoutSpaces(strikethrough) }),
  };
  data.micromarkExtensions = [...known, { text }];
}

const withoutSpaces = (construct: Construct): Construct => ({
  ...construct,
  tokenize(effects, ok, nok) {
    const before = this.previous;
    const end: typeof ok = (after) => {
      const marks = this.events.at(-1)![1];
      if (isEastAsian(before) || isEastAsian(after)) {
        marks._open = !isSpace(after);
        marks._close = !isSpace(before);
      }
      return ok(after);
    };
    return construct.tokenize.call(this, effects, end, nok);
  },
});

/** Negative numbers are ends of lines and tabs, null is the text's end. */
type Code = number | null;

const isSpace = (code: Code) => code === null || code < 0 || /\s/.test(String.fromCharCode(code));

const isEastAsian = (code: Code) =>
  code !== null &&
  code > 0 &&
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\u3001-\u303f\uff01-\uffee]/u.test(
    String.fromCharCode(code),
  );
