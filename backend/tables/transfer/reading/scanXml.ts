import { unescapeXml } from "#protocol/unescapeXml.ts";

export interface XmlListener {
  /** Names come without their prefix. `attributes` is the text that holds them, for `attributeIn`. */
  open(name: string, attributes: string): void;
  /** Called at an element's end, also of one without content. */
  close(name: string): void;
  /** May come in several pieces. */
  text(text: string): void;
}

/**
 * Reads XML as it comes in, without ever holding all of it: hundreds of megabytes of small elements, for which anything
 * more general takes several times as long.
 */
export async function scanXml(
  pieces: AsyncIterable<Uint8Array>,
  listener: XmlListener,
  isDone = () => false,
) {
  const decoder = new TextDecoder();
  let rest = "";
  for await (const piece of pieces) {
    rest = scan(rest + decoder.decode(piece, { stream: true }), listener);
    if (rest.length > MOST_REST) throw new Error("An element never ends.");
    if (isDone()) return;
  }
}

const MOST_REST = 16 * 1024 * 1024;

/** Reads elements out of a text, and answers what isn't complete yet. */
function scan(text: string, { open, close, text: tell }: XmlListener): string {
  let at = 0;
  for (;;) {
    const begin = text.indexOf("<", at);
    if (begin < 0) break;
    if (begin > at) tell(unescapeXml(text.slice(at, begin)));
    const kind = text.charCodeAt(begin + 1);
    // a comment, a list of definitions or a text as it stands
    if (kind === BANG || kind === QUESTION) {
      const whole = SPECIAL.find(([start]) => text.startsWith(start, begin));
      if (!whole && text.length - begin < 10) return text.slice(begin);
      const [start, stop] = whole ?? ["<!", ">"];
      const end = text.indexOf(stop, begin + start.length);
      if (end < 0) return text.slice(begin);
      if (start === CDATA) tell(text.slice(begin + start.length, end));
      at = end + stop.length;
      continue;
    }
    const end = endOfTag(text, begin + 1);
    if (end < 0) return text.slice(begin);
    if (kind === SLASH) close(localName(text.slice(begin + 2, end).trimEnd()));
    else {
      const isEmpty = text.charCodeAt(end - 1) === SLASH;
      const stop = isEmpty ? end - 1 : end;
      let nameEnd = begin + 1;
      while (nameEnd < stop && text.charCodeAt(nameEnd) > BLANK) nameEnd++;
      const name = localName(text.slice(begin + 1, nameEnd));
      open(name, nameEnd < stop ? text.slice(nameEnd, stop) : "");
      if (isEmpty) close(name);
    }
    at = end + 1;
  }
  return text.slice(at);
}

const [BANG, QUESTION, SLASH, BLANK, QUOTE, APOSTROPHE, EQUALS] = [
  0x21, 0x3f, 0x2f, 0x20, 0x22, 0x27, 0x3d,
] as const;
const CDATA = "<![CDATA[";
const SPECIAL = [
  ["<!--", "-->"],
  [CDATA, "]]>"],
  ["<?", "?>"],
] as const;

/** A value may hold a ">" itself. */
function endOfTag(text: string, from: number): number {
  let end = text.indexOf(">", from);
  for (let at = from, quote = 0; end >= 0; end = text.indexOf(">", end + 1)) {
    for (; at < end; at++) {
      const sign = text.charCodeAt(at);
      if (quote === sign) quote = 0;
      else if (quote === 0 && (sign === QUOTE || sign === APOSTROPHE)) quote = sign;
    }
    if (quote === 0) return end;
  }
  return end;
}

function localName(name: string): string {
  const colon = name.indexOf(":");
  return colon < 0 ? name : name.slice(colon + 1);
}

/** The value of an attribute; undefined when it isn't there. */
export function attributeIn(attributes: string, name: string): string | undefined {
  for (let at = attributes.indexOf(name); at >= 0; at = attributes.indexOf(name, at + 1)) {
    if (at > 0 && attributes.charCodeAt(at - 1) > BLANK) continue;
    let begin = at + name.length;
    while (attributes.charCodeAt(begin) <= BLANK) begin++;
    if (attributes.charCodeAt(begin) !== EQUALS) continue;
    do begin++;
    while (attributes.charCodeAt(begin) <= BLANK);
    const end = attributes.indexOf(attributes[begin]!, begin + 1);
    if (end > 0) return unescapeXml(attributes.slice(begin + 1, end));
  }
  return undefined;
}
