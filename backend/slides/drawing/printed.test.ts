/*
 * Builds three PDFs of one page each, has finishPrintedDeck join them, and reads the saved file
 * back. The parts are built alike, so their object numbers and tag keys collide, and the checks
 * hold only if joining renumbers both. They cover page size, the place of a gradient, the targets
 * of links and the way from a page to its text for screen readers.
 */
import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import {
  PDFArray,
  PDFDict,
  PDFDocument,
  PDFName,
  PDFNumber,
  type PDFObject,
  type PDFRef,
} from "@cantoo/pdf-lib";
import { expect, test } from "vitest";
import finishPrintedDeck from "./printed.ts";

const name = (text: string) => PDFName.of(text);

/** A page as the browser prints it: with a link to another one, and a text for screen readers. */
async function printPage(linksTo: number, words: string): Promise<Uint8Array> {
  const file = await PDFDocument.create();
  const { catalog, context } = file;
  // In points, 1280 by 720 pixels are 960 by 540. The paper is one point longer, which finishing
  // has to cut off again.
  const { ref, node } = file.addPage([960, 541]);
  const [root, document, text] = [context.nextRef(), context.nextRef(), context.nextRef()];
  context.assign(text, context.obj({ S: "P", P: document, ActualText: name(words), Pg: ref }));
  context.assign(document, context.obj({ S: "Document", P: root, K: text }));
  // Key 0 leads from the page to its list of texts, key 1 from the link to its text, and 2 is the
  // next free key. Joining therefore shifts the second part's keys to 2 and 3, and the third's to
  // 4 and 5.
  context.assign(
    root,
    context.obj({ K: document, ParentTree: { Nums: [0, [text], 1, text] }, ParentTreeNextKey: 2 }),
  );
  catalog.set(name("StructTreeRoot"), root);
  // the browser knows of no page elsewhere, and takes the link to its own
  catalog.set(name("Dests"), context.obj({ [`page-${linksTo}`]: [ref, "XYZ", 0, 0, 0] }));
  node.set(name("StructParents"), PDFNumber.of(0));
  const link = { Subtype: "Link", Rect: [0, 0, 9, 9], Dest: `page-${linksTo}`, StructParent: 1 };
  node.set(name("Annots"), context.obj([context.register(context.obj(link))]));
  // The gradient's origin is the middle of the slide: 480 across, and 270 up plus the one point of
  // extra paper below.
  const gradient = context.obj({ PatternType: 2, Matrix: [100, 0, 0, -100, 480, 271] });
  node.set(name("Resources"), context.obj({ Pattern: { P0: context.register(gradient) } }));
  return file.save();
}

test("a deck printed in parts is one file, whose links and texts for screen readers find their pages", async () => {
  const folder = await mkdtemp(join(tmpdir(), "norvane-printed-"));
  try {
    // Names sort by part, and the order in this list, not the folder, decides the order of the
    // pages.
    const parts = ["0.pdf", "1.pdf", "2.pdf"].map((part) => join(folder, part));
    // of a deck's pages 2, 4 and 5
    await writeFile(parts[0]!, await printPage(5, "two"));
    await writeFile(parts[1]!, await printPage(2, "four"));
    await writeFile(parts[2]!, await printPage(3, "five"));
    const path = join(folder, "deck.pdf");
    await finishPrintedDeck({ parts, path, title: "Plan", numbers: [2, 4, 5], width: 1280, height: 720 });

    const file = await PDFDocument.load(await readFile(path));
    const pages = file.getPages();
    expect(pages.map((page) => Math.round(page.getWidth()))).toEqual([842, 842, 842]);
    // what lay in the middle of the page still does
    const patterns = pages[2]!.node.Resources()!.lookup(name("Pattern"), PDFDict);
    const place = patterns.lookup(name("P0"), PDFDict).lookup(name("Matrix"), PDFArray).asArray();
    // The scale is about 841.89 / 960 = 0.877. So 100 becomes 88, 480 becomes 421, and 271 less
    // the extra point becomes 270 * 0.877 = 237. Scaling without taking off that point would give
    // 238.
    expect(place.map((each) => Math.round((each as PDFNumber).asNumber()))).toEqual([
      88, 0, 0, -88, 421, 237,
    ]);
    const places = file.catalog.lookup(name("Dests"), PDFDict);
    const leadsTo = pages.map(({ node }) => {
      const link = node.lookup(name("Annots"), PDFArray).lookup(0, PDFDict);
      const place = places.lookupMaybe(link.lookup(name("Dest"), PDFName), PDFArray);
      return pages.findIndex(({ ref }) => ref === place?.get(0)) + 1;
    });
    // Deck page 5 is third in the file and page 2 is first. Page 3 wasn't printed, so its name is
    // deleted, the lookup finds nothing, and -1 + 1 gives 0.
    expect(leadsTo).toEqual([3, 1, 0]);

    const tags = file.catalog.lookup(name("StructTreeRoot"), PDFDict);
    const wordsOf = (text: PDFObject | undefined) =>
      String(file.context.lookup(text as PDFRef, PDFDict).get(name("ActualText")));
    // Looking up the root's K as a single dictionary also checks that the three documents became
    // one.
    const texts = tags.lookup(name("K"), PDFDict).lookup(name("K"), PDFArray).asArray();
    expect(texts.map(wordsOf)).toEqual(["/two", "/four", "/five"]);
    const ways = tags.lookup(name("ParentTree"), PDFDict).lookup(name("Nums"), PDFArray).asArray();
    const found = pages.map(({ node }) => {
      // The list alternates keys and values, so the entry after a page's key holds its texts. The
      // keys are compared as text because they are PDF objects, not plain numbers.
      const at = ways.findIndex((key) => String(key) === String(node.get(name("StructParents"))));
      return wordsOf((ways[at + 1] as PDFArray).get(0));
    });
    expect(found).toEqual(["/two", "/four", "/five"]);
  } finally {
    await rm(folder, { recursive: true });
  }
});
