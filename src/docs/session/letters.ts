import {
  ContentString,
  ContentType,
  type ID,
  type Transaction,
  type XmlFragment,
  XmlText,
  createID,
} from "yjs";

/** A letter of a shared text, and where in it it stands. */
export interface PlacedLetter {
  letter: string;
  text: XmlText;
  place: number;
  id: ID;
}

export const isNew = ({ id }: { id: ID }, { beforeState }: Transaction): boolean =>
  id.clock >= (beforeState.get(id.client) ?? 0);

/** The letters that have come with this transaction. */
export function newLettersIn(text: XmlText, transaction: Transaction): PlacedLetter[] {
  const found: PlacedLetter[] = [];
  let place = 0;
  for (let part = text._start; part; part = part.right) {
    if (part.deleted || !part.countable) continue;
    if (part.content instanceof ContentString && isNew(part, transaction))
      for (const { letter, id, offset } of lettersOf(part.id, part.content.str))
        found.push({ letter, text, place: place + offset, id });
    place += part.length;
  }
  return found;
}

export function* lettersOf({ client, clock }: ID, words: string) {
  let offset = 0;
  for (const letter of words) {
    yield { letter, offset, id: createID(client, clock + offset) };
    offset += letter.length;
  }
}

/** All lines of a document in their order, also those that have gone with this transaction. */
export function* textsIn(parent: Pick<XmlFragment, "_start">): Generator<XmlText> {
  for (let part = parent._start; part; part = part.right) {
    if (!(part.content instanceof ContentType)) continue;
    const { type } = part.content;
    if (type instanceof XmlText) yield type;
    else yield* textsIn(type as unknown as XmlFragment);
  }
}

export function wordsIn(text: XmlText): string {
  let words = "";
  for (let part = text._start; part; part = part.right)
    if (!part.deleted && part.content instanceof ContentString) words += part.content.str;
  return words;
}

/** The letters that stand in another line as well, with all that stand beside them in `letters`. */
export function repeated(body: XmlFragment, letters: readonly PlacedLetter[]): PlacedLetter[] {
  const stretches: PlacedLetter[][] = [];
  for (const letter of letters) {
    const last = stretches.at(-1)?.at(-1);
    const isNext = last?.text === letter.text && last.place + last.letter.length === letter.place;
    if (isNext) stretches.at(-1)!.push(letter);
    else stretches.push([letter]);
  }
  if (stretches.length === 0) return [];
  const lines = [...textsIn(body)].filter(({ _item }) => !_item!.deleted);
  const wordsOf = new Map(lines.map((text) => [text, wordsIn(text)]));
  const isRepeated = (stretch: readonly PlacedLetter[]) => {
    const words = stretch.map(({ letter }) => letter).join("");
    return lines.some((text) => text !== stretch[0]!.text && wordsOf.get(text)!.includes(words));
  };
  return stretches.filter(isRepeated).flat();
}
