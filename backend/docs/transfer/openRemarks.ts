/*
 * Turns the annotations and tracked changes of OpenDocument XML into threads, and leaves numbered
 * signs in the text where each begins and ends. Changes are collected first, because their regions
 * stand apart from the places that refer to them by id. Then annotations, their ends and the
 * places of changes are replaced by signs, and signs that landed between paragraphs are moved into
 * one. A thread's id is its index in the list, which ties sign and thread together.
 */
import { unescapeXml } from "#protocol/unescapeXml.ts";
import { MOST_CHANGES, SIGN, said, type WordThread } from "./word/comments.ts";

/**
 * The lookahead keeps "office:annotation-end" from being taken for the beginning of a remark.
 */
const REMARK = /<office:annotation(?=[\s>])([^>]*)>([^]*?)<\/office:annotation>/g;
const CHANGED = /<text:changed-region\s([^>]*)>([^]*?)<\/text:changed-region>/g;
const PLACE = /<text:change(|-start|-end)\s[^>]*text:change-id="([^"]*)"[^>]*\/>/g;

/**
 * Takes the remarks out of a text of OpenDocument, and says of each change that somebody has still to accept who made it.
 * Signs in the text tell where they stand.
 */
export function readRemarks(content: string): { content: string; threads: WordThread[] } {
  const threads: WordThread[] = [];
  const begin = (message: string, isResolved = false): string => {
    const id = String(threads.length);
    threads.push({ id, messages: [message], is_resolved: isResolved });
    return id;
  };
  const start = (id: string) => `${SIGN.start}${id}${SIGN.close}`;
  const end = (id: string) => `${SIGN.end}${id}${SIGN.close}`;

  /** Changes by the ids that the text names them by. */
  const changes = new Map<string, string>();
  for (const [, about = "", region = ""] of content.matchAll(CHANGED)) {
    const [, name = ""] = /\btext:id="([^"]*)"/.exec(about) ?? [];
    // Deleted words are kept in the region itself, behind the details of who changed them and
    // when.
    const removed = /<text:deletion\b/.test(region)
      ? wordsOf(region.replace(/^[^]*<\/office:change-info>/, ""))
      : "";
    // Inserted words stay in the running text, so they are read from between the two marks that
    // bear this id.
    const added = /<text:insertion\b/.test(region) ? wordsOf(between(content, name)) : "";
    const words = removed ? `− ${removed}` : added && `+ ${added}`;
    if (!words) continue;
    const message = said(creatorOf(region), dateOf(region), words);
    // Past the limit a change gets no sign of its own: its message is added to the last thread,
    // which is still one of a change, since remarks are read later.
    if (changes.size < MOST_CHANGES) changes.set(name, begin(message));
    else threads.at(-1)!.messages[0] += `\n\n${message}`;
  }

  // Needed before the replacing starts: a remark without an end mark is closed right where it
  // begins.
  const ended = new Set(Array.from(content.matchAll(ENDS), ([, name]) => name));
  const remarks = new Map<string, string>();
  const marked = content
    .replace(REMARK, (_, about: string, remark: string) => {
      const words = wordsOf(remark.replace(/<(dc:creator|dc:date|meta:[\w-]+)\b[^>]*>[^<]*<\/\1>/g, ""));
      if (!words) return "";
      const id = begin(said(creatorOf(remark), dateOf(remark), words), /\bloext:resolved="true"/.test(about));
      const [, name = ""] = /\boffice:name="([^"]*)"/.exec(about) ?? [];
      remarks.set(name, id);
      return start(id) + (ended.has(name) ? "" : end(id));
    })
    .replace(ENDS, (_, name: string) => (remarks.has(name) ? end(remarks.get(name)!) : ""))
    .replace(PLACE, (_, side: string, name: string) => {
      const id = changes.get(name);
      if (id === undefined) return "";
      // A mark without a side is a single point and gets both signs; "-start" and "-end" get one
      // each.
      return (side === "-end" ? "" : start(id)) + (side === "-start" ? "" : end(id));
    });
  // A sign right before "<text:p>" moves behind that tag, and an end sign right behind "</text:p>"
  // moves in front of it. The patterns spell the signs out, so they must agree with SIGN.
  return { content: marked.replace(BEFORE_LINE, "$2$1").replace(BEHIND_LINE, "$2$1"), threads };
}

const ENDS = /<office:annotation-end\s[^>]*office:name="([^"]*)"[^>]*\/>/g;

/** Signs between paragraphs belong into the one that begins, or has ended, there. */
const BEFORE_LINE =
  /((?:\uE009\d+\uE00B)+)((?:\s*<(?!\/?text:[ph]\b)[^>]*>)*\s*<text:[ph]\b(?:[^>]*[^/])?>)/g;
const BEHIND_LINE = /(<\/text:[ph]>(?:\s*<\/(?!text:[ph]\b)[^>]*>)*)((?:\uE00A\d+\uE00B)+)/g;

const between = (content: string, name: string): string => {
  const [from, to] = ["start", "end"].map((side) =>
    content.indexOf(`<text:change-${side} text:change-id="${name}"`),
  );
  // Remarks within the insertion are cut, or their words would count as inserted ones.
  return from! >= 0 && to! > from! ? content.slice(from, to).replace(REMARK, "") : "";
};

/**
 * Entities are resolved last; otherwise an escaped "<" in the text would look like a tag and be
 * removed with what follows.
 */
const wordsOf = (xml: string): string =>
  unescapeXml(
    xml
      .replace(/<\/text:[ph]>/g, "\n")
      .replace(/<text:(?:s|tab|line-break)\b[^>]*>/g, " ")
      .replace(/<[^>]*>/g, ""),
  ).trim();
const creatorOf = (xml: string) => unescapeXml(/<dc:creator>([^<]*)/.exec(xml)?.[1] ?? "");
const dateOf = (xml: string) => /<dc:date>([^<]*)/.exec(xml)?.[1] ?? "";
