/*
 * Turns Markdown into a short list of plain lines for a preview. The loop drops what carries no
 * text, readLine classifies the rest by its leading marks, and plain strips the inline markup.
 */
import { plaintextFromMarkdown } from "#protocol/docs/plaintext.ts";

export interface OutlineLine {
  text: string;
  kind: "h1" | "h2" | "h3" | "quote" | "list" | "body";
}

/**
 * Counts kept lines, not lines read.
 */
const MOST_LINES = 10;
const HEADINGS = ["h1", "h2", "h3"] as const;

/** The first lines of a document's Markdown, each with what it is. A heading that only repeats the title is left out. */
export function extractOutlineLines(markdown: string, title: string): OutlineLine[] {
  const lines: OutlineLine[] = [];
  const name = title.trim().toLowerCase();
  let isCode = false;
  let hasTitle = false;
  for (const raw of markdown.split(/\r?\n/)) {
    if (lines.length === MOST_LINES) break;
    const line = raw.trim();
    // A closing fence switches the flag off, so the next line must test for the fence again to
    // skip it.
    if (line.startsWith("```")) isCode = !isCode;
    if (isCode || !line || line.startsWith("```") || /^([-*_])\1{2,}$/.test(line)) continue;
    const { text, kind } = readLine(line);
    if (!text) continue;
    // A body line can be the title too, not just a heading.
    const isTitle = kind !== "quote" && kind !== "list" && text.toLowerCase() === name;
    if (isTitle && !hasTitle) hasTitle = true;
    else lines.push({ text, kind });
  }
  return lines;
}

function readLine(line: string): OutlineLine {
  const [, marks, heading] = /^(#{1,6})\s+(.*)$/.exec(line) ?? [];
  // Deeper headings share the last kind: "####" gives min(4, 3) - 1 = 2, hence "h3".
  if (marks) return { text: plain(heading!), kind: HEADINGS[Math.min(marks.length, 3) - 1]! };
  const quote = /^>\s?(.*)$/.exec(line);
  if (quote) return { text: plain(quote[1]!), kind: "quote" };
  const item = /^(?:[-*+]|\d+[.)])\s+(.*)$/.exec(line);
  if (item) return { text: plain(item[1]!), kind: "list" };
  return { text: plain(line), kind: "body" };
}

const plain = (text: string) => plaintextFromMarkdown(text).trim();
