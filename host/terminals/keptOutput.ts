/** What is kept of a terminal's output: a long build fills it, and its end is what people look for. */
const KEPT_LENGTH = 1024 * 1024;
/** Pieces as small as a letter are joined. */
const JOINED_LENGTH = 16 * 1024;

/**
 * The end of what a terminal has printed. Its places are counted from `start` on; whoever reads in pieces gets them as
 * they were added, so that none ends within a colour.
 */
export function createKeptOutput(start: number) {
  const pieces: string[] = [];
  let begin = start;
  let end = start;

  return {
    begin: () => begin,
    end: () => end,

    add(text: string) {
      const last = pieces.length - 1;
      if (last >= 0 && pieces[last]!.length + text.length <= JOINED_LENGTH) pieces[last] += text;
      else pieces.push(text);
      end += text.length;
      while (end - begin > KEPT_LENGTH && pieces.length > 1) begin += pieces.shift()!.length;
    },

    /** The next piece behind the place; nothing when that is no longer kept, or never was. */
    next(place: number): string | undefined {
      if (place < begin || place > end) return undefined;
      let at = end;
      for (let index = pieces.length - 1; index >= 0; index--) {
        at -= pieces[index]!.length;
        if (at <= place) return pieces[index]!.slice(place - at);
      }
      return "";
    },

    /** All behind the place; nothing when that is no longer kept, or never was. */
    since(place: number): string | undefined {
      if (place < begin || place > end) return undefined;
      return pieces.join("").slice(place - begin);
    },

    /** What can be shown by itself: it begins with a line. */
    rest(): string {
      const text = pieces.join("");
      return begin === start ? text : text.slice(text.indexOf("\n") + 1);
    },
  };
}
