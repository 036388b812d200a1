import { z } from "zod";
import { composed } from "#protocol/composed.ts";

/** Makes one line of whatever was typed or pasted; half an emoji at its end is left out. */
export const oneLine = (text: string) =>
  composed(text)
    .replace(/[\p{Cc}\u2028\u2029]+/gu, " ")
    .trim()
    .toWellFormed();

export const title = z.string().transform(oneLine).pipe(z.string().min(1).max(255));
