/*
 * Answers each message with the line diff of its two texts, under the id that came with it.
 */
import { computeLineDiff, type LineDiffOptions } from "./lineDiff.ts";

export interface LineDiffQuestion extends LineDiffOptions {
  id: number;
  left: string;
  right: string;
}

self.addEventListener("message", ({ data }: MessageEvent<LineDiffQuestion>) => {
  const { id, left, right, ...options } = data;
  self.postMessage({ id, result: computeLineDiff(left, right, options) });
});
