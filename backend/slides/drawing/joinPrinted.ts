import {
  PDFArray,
  type PDFContext,
  PDFDict,
  type PDFDocument,
  PDFName,
  PDFNumber,
  type PDFObject,
  PDFRawStream,
  PDFRef,
} from "@cantoo/pdf-lib";

/**
 * Puts the pages of `part` behind those of `whole`, both as the browser prints them. Copying pages by the library would
 * lose the links within the file, and what screen readers need.
 */
export function joinPrinted(whole: PDFDocument, part: PDFDocument): void {
  const { catalog, context } = whole;
  const tags = catalog.lookupMaybe(TAGS, PDFDict);
  const tagged = numberIn(tags, "ParentTreeNextKey");
  const bring = bringInto(context, context.largestObjectNumber, tagged);
  for (const [ref, object] of part.context.enumerateIndirectObjects())
    context.assign(bring.ref(ref), bring.object(object));
  const brought = (name: PDFName) => bring.ref(part.catalog.get(name) as PDFRef);

  const pages = catalog.Pages();
  pages.Kids().push(brought(PAGES));
  pages.set(PDFName.of("Count"), PDFNumber.of(numberIn(pages, "Count") + part.getPageCount()));
  context.lookup(brought(PAGES), PDFDict).set(PDFName.of("Parent"), catalog.get(PAGES)!);

  const places = part.catalog.lookupMaybe(PLACES, PDFDict);
  if (places && !catalog.has(PLACES)) catalog.set(PLACES, context.obj({}));
  for (const [name, place] of places?.entries() ?? [])
    catalog.lookup(PLACES, PDFDict).set(name, bring.object(place));

  if (tags && part.catalog.has(TAGS)) joinTags(tags, context.lookup(brought(TAGS), PDFDict));
}

const PAGES = PDFName.of("Pages");
const PLACES = PDFName.of("Dests");
/** A tree of all texts for screen readers, and a list that leads from each page and link into it. */
const TAGS = PDFName.of("StructTreeRoot");
const TEXTS = PDFName.of("K");

function joinTags(tags: PDFDict, added: PDFDict): void {
  const { context } = tags;
  const below = (tag: PDFDict) => {
    const texts = tag.get(TEXTS);
    return texts instanceof PDFArray ? texts.asArray() : texts ? [texts] : [];
  };
  // a file has one document, whose texts they are
  const [document, ...others] = [...below(tags), ...below(added)] as [PDFObject, ...PDFObject[]];
  const texts = others.flatMap((other) => below(context.lookup(other, PDFDict)));
  for (const text of texts) context.lookup(text, PDFDict).set(PDFName.of("P"), document);
  const whole = context.lookup(document, PDFDict);
  whole.set(TEXTS, context.obj([...below(whole), ...texts]));

  const listOf = (dict: PDFDict) =>
    dict.lookup(PDFName.of("ParentTree"), PDFDict).lookup(PDFName.of("Nums"), PDFArray);
  const [list, tagged] = [listOf(tags), numberIn(tags, "ParentTreeNextKey")];
  for (const entry of listOf(added).asArray())
    list.push(entry instanceof PDFNumber ? PDFNumber.of(entry.asNumber() + tagged) : entry);
  tags.set(PDFName.of("ParentTreeNextKey"), PDFNumber.of(tagged + numberIn(added, "ParentTreeNextKey")));
}

const numberIn = (dict: PDFDict | undefined, name: string): number =>
  dict?.lookupMaybe(PDFName.of(name), PDFNumber)?.asNumber() ?? 0;

const NUMBERS_IN_TAGS = new Set([PDFName.of("StructParents"), PDFName.of("StructParent")]);

/** Objects name each other by numbers, and so do pages and their tags, of which each file has its own. */
function bringInto(context: PDFContext, objectsBefore: number, taggedBefore: number) {
  const ref = ({ objectNumber, generationNumber }: PDFRef) =>
    PDFRef.of(objectNumber + objectsBefore, generationNumber);
  const dict = (from: PDFDict): PDFDict => {
    const entries = from.entries().map(([name, value]): [PDFName, PDFObject] => {
      const isTag = NUMBERS_IN_TAGS.has(name) && value instanceof PDFNumber;
      return [name, isTag ? PDFNumber.of(value.asNumber() + taggedBefore) : object(value)];
    });
    // pages have a class of their own
    return (from.constructor as typeof PDFDict).fromMapWithContext(new Map(entries), context);
  };
  const object = (from: PDFObject): PDFObject => {
    if (from instanceof PDFRef) return ref(from);
    if (from instanceof PDFDict) return dict(from);
    if (from instanceof PDFRawStream) return PDFRawStream.of(dict(from.dict), from.contents);
    if (!(from instanceof PDFArray)) return from;
    const list = PDFArray.withContext(context);
    for (const value of from.asArray()) list.push(object(value));
    return list;
  };
  return { ref, object };
}
