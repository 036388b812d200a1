import type { Options } from "react-markdown";
import remarkGfm from "remark-gfm";

/** Tables, lists to tick and bare addresses. "9~10 or 11~12" are hours: only two signs strike something out. */
export const GFM: NonNullable<Options["remarkPlugins"]>[number] = [remarkGfm, { singleTilde: false }];
