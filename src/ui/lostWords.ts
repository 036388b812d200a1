import { createElement } from "react";
import { shorten } from "#protocol/shorten.ts";
import { CopyButton } from "./copy.tsx";

const SHOWN_LETTERS = 300;

/**
 * How a notice shows that is all that is left of somebody's words: it stays until they close it, and gives them the
 * whole `text` to put elsewhere.
 */
export const lostWords = (words: string, text = words) => ({
  description: shorten(words, SHOWN_LETTERS),
  duration: 0,
  action: createElement(CopyButton, { text }),
});
