/*
 * Turns the answers of web searches and page fetches into fixed fields. Both decoders unwrap the
 * answer and look for structured fields first, and only then pick links, titles and addresses out
 * of its text. Null means that neither way led to anything.
 */
import { isRecord, text } from "#src/bridge/values.ts";
import { firstSet, textOfAnswer, unwrapToolResult } from "./answers.ts";

export interface WebSearchResultItem {
  title: string;
  url: string;
  snippet: string;
}

export interface WebPage {
  url: string;
  title?: string;
  content_preview: string;
}

const SNIPPET_LENGTH = 300;
const PREVIEW_LENGTH = 1_000;

/** Pages that a search has found: as a list, or as links in a text. */
export function decodeWebSearchResult(answer: unknown): WebSearchResultItem[] | null {
  const result = isRecord(answer) ? unwrapToolResult(answer) : {};
  // An empty list still counts as found and gives an empty result, not null.
  const list = [result["_search_results"], result["results"]].find(Array.isArray);
  if (list)
    return list.filter(isRecord).map((item) => ({
      title: text(item["title"]) ?? "",
      url: text(item["url"]) ?? text(item["link"]) ?? "",
      snippet: text(item["snippet"]) ?? text(item["description"]) ?? "",
    }));
  const lines = textOfAnswer(answer)?.split("\n");
  // Each line is read together with the three below it, where its snippet may stand.
  const items = lines?.flatMap((line, place) => readLink(line, lines.slice(place + 1, place + 4)) ?? []);
  return items?.length ? items : null;
}

/**
 * `**[Docs](x_(y))** - Guide` gives the title "Docs", the address `x_(y)` and the snippet "Guide":
 * the closing stars go only if the link began with stars, and then the dash is cut off.
 */
function readLink(line: string, next: readonly string[]): WebSearchResultItem | null {
  const link = /(\*\*)?\[([^\]]+)\]\s*\(/.exec(line);
  if (!link) return null;
  const start = link.index + link[0].length;
  const end = closingAt(line, start);
  if (end < 0) return null;
  const url = line.slice(start, end);
  const after = line.slice(end + 1);
  const rest = link[1] && after.startsWith("**") ? after.slice(2) : after;
  const snippet = rest.replace(/^[\s\-–—:]+/, "").trim() || snippetBelow(next, url);
  return { title: link[2]!, url, snippet: snippet.slice(0, SNIPPET_LENGTH) };
}

/** Where the bracket closes that was opened before `start`; addresses have brackets of their own. */
function closingAt(line: string, start: number): number {
  // Starts at 1 for the bracket that is already open. In `x_(y))` it rises to 2, and the second
  // closing bracket brings it to 0.
  let depth = 1;
  for (let place = start; place < line.length; place++) {
    if (line[place] === "(") depth++;
    if (line[place] === ")" && --depth === 0) return place;
  }
  return -1;
}

function snippetBelow(lines: readonly string[], url: string): string {
  for (const line of lines.map((each) => each.trim())) {
    // A blank line, list item or heading may belong to the next result, so the search ends there.
    // Lines that only repeat the address or start with a link are skipped.
    if (/^(?:$|[-*#])/.test(line)) return "";
    if (!line.includes(url) && !/^\[[^\]]*\]\s*\(/.test(line)) return line;
  }
  return "";
}

/** A page that was fetched, as fields or as a text that names its address and title. */
export function decodeWebPageFetchResult(answer: unknown): WebPage | null {
  const page = isRecord(answer) ? unwrapToolResult(answer) : {};
  const fields = [page["content"], page["content_preview"], page["text"]];
  if (text(page["url"]) || fields.some(text)) {
    const title = text(page["title"]);
    const content = firstSet(...fields.filter((field) => typeof field === "string")) ?? "";
    return {
      url: text(page["url"]) ?? "",
      ...(title && { title }),
      content_preview: String(content).slice(0, PREVIEW_LENGTH),
    };
  }
  const words = textOfAnswer(answer);
  if (!words) return null;
  const title = /^#{1,3}\s+(.+)$/m.exec(words)?.[1]?.trim();
  return {
    url: addressIn(words),
    ...(title && { title }),
    content_preview: words.slice(0, PREVIEW_LENGTH),
  };
}

function addressIn(words: string): string {
  // Ordered by how clearly the text names its address; a bare one at the start of a line comes
  // last.
  const places = [/Content from (https?:\/\/\S+)/, /URL:\s*(https?:\/\/\S+)/i, /^(https?:\/\/\S+)/m];
  const found = places.map((place) => place.exec(words)?.[1]).find(Boolean);
  // The patterns run up to the next space and so take along the punctuation that ends a sentence.
  return found?.replace(/[.,;:!?)]+$/, "") ?? "";
}
