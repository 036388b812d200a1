/*
 * Builds a long document in memory, with the same content on every call, from one sentence and one
 * small picture.
 */
import type { DocumentNode } from "#protocol/docs/nodes.ts";

const SENTENCE = "Whoever plants a garden believes in tomorrow, and waters it before the sun is up. ";
const PICTURE =
  "data:image/svg+xml,%3Csvg xmlns='http://www.w3.org/2000/svg' width='320' height='80'%3E%3Crect width='320' height='80' fill='%23aca'/%3E%3C/svg%3E";

/** A document as long as a book: 500,000 characters in 4,700 blocks, with 300 pictures. */
export function writeBook(): DocumentNode {
  // Remainders 0, 1 and 2 give one, one and two sentences. Pictures fall on odd numbers and
  // headings on even ones, so a heading never takes a picture's place.
  const content = Array.from({ length: 4_700 }, (_, number): DocumentNode => {
    const text = { type: "text", text: `Day ${number}: ${SENTENCE.repeat(number % 3 || 1)}` };
    if (number % 20 === 0) return { type: "heading", attrs: { level: 2 }, content: [text] };
    const picture = { type: "image", attrs: { src: PICTURE, width: 320, height: 80 } };
    return { type: "paragraph", content: number % 16 === 1 ? [text, picture] : [text] };
  });
  return { type: "doc", content };
}
