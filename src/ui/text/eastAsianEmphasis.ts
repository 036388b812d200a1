import { attention } from "micromark-core-commonmark";
import type { Processor } from "unified";

/**
 * "**“重要”**的事" is bold. Between a sign and a word Markdown wants a space to know where emphasis ends, and Chinese,
 * Japanese and Korean write none.
 */
export function remarkEastAsianEmphasis(this: Processor): void {
  const data = this.data() as { micromarkExtensions?: object[] };
  data.micromarkExtensions = [...(data.micromarkExtensions ?? []), { text: { [ASTERISK]: emphasis } }];
}

const ASTERISK = 42;

const emphasis: typeof attention = {
  ...attention,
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
    return attention.tokenize.call(this, effects, end, nok);
  },
};

/** Negative numbers are ends of lines and tabs, null is the text's end. */
type Code = number | null;

const isSpace = (code: Code) => code === null || code < 0 || /\s/.test(String.fromCharCode(code));

const isEastAsian = (code: Code) =>
  code !== null &&
  code > 0 &&
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\u3001-\u303f\uff01-\uffee]/u.test(
    String.fromCharCode(code),
  );
