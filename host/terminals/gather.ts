/** How long output is gathered: half a frame, so that nobody sees that it waited. */
const GATHER_MS = 8;
const GATHER_LENGTH = 64 * 1024;
/** A colour, a title or a question to the terminal of which the end is still to come. */
// oxlint-disable-next-line no-control-regex -- this is how terminals are told
const UNFINISHED = /\x1b(?:\[[0-9;:?<>=!]*|\][^\x07\x1b]{0,200}|[()#%])?$/;

/** Programs print in pieces of some bytes. The first one passes at once, as a typed letter, and more come together. */
export function gatherPieces(pass: (text: string) => void) {
  let waiting = "";
  let timer: NodeJS.Timeout | undefined;

  function passOn(isLast = false) {
    const unfinished = isLast ? undefined : UNFINISHED.exec(waiting)?.[0];
    const text = unfinished ? waiting.slice(0, -unfinished.length) : waiting;
    waiting = unfinished ?? "";
    if (text) pass(text);
  }

  return {
    add(text: string) {
      waiting += text;
      if (!timer || waiting.length >= GATHER_LENGTH) passOn();
      timer ??= setTimeout(() => {
        timer = undefined;
        passOn();
      }, GATHER_MS);
    },
    /** Ends the gathering: whatever is still there is all that will come. */
    end() {
      clearTimeout(timer);
      timer = undefined;
      passOn(true);
    },
  };
}
