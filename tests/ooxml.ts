/*
 * Unpacks a presentation and returns a sentence for each fault found; an empty list means that no
 * check failed. First the content types are compared with the parts, then each XML part is read
 * together with its relationships and walked element by element. Ids of shapes and timings are
 * compared within a part, those of masters and layouts across the whole file, which is why the
 * latter are judged only after the loop. The order of children is checked against a table of
 * strings, and merged table cells by counting who covers each place.
 */
import { strFromU8, unzipSync } from "fflate";
import { childrenOf, descendantsOf, parseXml, type XmlElement } from "#src/slides/exchange/pptx/xml.ts";

/**
 * What makes office programs offer to repair a presentation, though others open it: children in another order than the
 * format's, ids that stand twice, parts that are missing or say nothing of their kind, numbers beyond their range.
 */

const FILL = "a:noFill|a:solidFill|a:gradFill|a:blipFill|a:pattFill|a:grpFill";
/**
 * The names are split at single blanks, so each joined piece needs the blank at its end. Without
 * it two names would run together, and both would be reported as unknown.
 */
const AXIS =
  "c:axId c:scaling c:delete c:axPos c:majorGridlines c:title c:numFmt c:majorTickMark c:minorTickMark c:tickLblPos " +
  "c:spPr c:txPr c:crossAx c:crosses c:auto c:lblAlgn c:lblOffset c:noMultiLvlLbl c:crossBetween c:majorUnit";
const LINE = `${FILL} a:prstDash|a:custDash a:round|a:bevel|a:miter a:headEnd a:tailEnd`;
const LETTERS = `a:ln ${FILL} a:effectLst a:highlight a:uLn a:latin a:ea a:cs a:sym a:hlinkClick`;
const CHART = "c:varyColors c:ser* c:dLbls";

/** "|" between those of which there is one, "*" for any number. */
const ORDER: Readonly<Record<string, string>> = {
  "p:presentation":
    "p:sldMasterIdLst p:notesMasterIdLst p:handoutMasterIdLst p:sldIdLst p:sldSz p:notesSz p:embeddedFontLst " +
    "p:custShowLst p:defaultTextStyle p:extLst",
  "p:sld": "p:cSld p:clrMapOvr p:transition p:timing p:extLst",
  "p:sldLayout": "p:cSld p:clrMapOvr p:transition p:timing p:hf p:extLst",
  "p:sldMaster": "p:cSld p:clrMap p:sldLayoutIdLst p:transition p:timing p:hf p:txStyles p:extLst",
  "p:cSld": "p:bg p:spTree",
  "p:sp": "p:nvSpPr p:spPr p:style p:txBody",
  "p:cxnSp": "p:nvCxnSpPr p:spPr p:style",
  "p:pic": "p:nvPicPr p:blipFill p:spPr p:style",
  "p:graphicFrame": "p:nvGraphicFramePr p:xfrm a:graphic",
  "p:spPr": `a:xfrm a:custGeom|a:prstGeom ${FILL} a:ln a:effectLst a:scene3d a:sp3d`,
  "a:ln": LINE,
  "a:lnL": LINE,
  "a:lnR": LINE,
  "a:lnT": LINE,
  "a:lnB": LINE,
  "a:custGeom": "a:avLst a:gdLst a:ahLst a:cxnLst a:rect a:pathLst",
  "a:bodyPr": "a:prstTxWarp a:noAutofit|a:normAutofit|a:spAutoFit",
  "p:txBody": "a:bodyPr a:lstStyle a:p*",
  "a:txBody": "a:bodyPr a:lstStyle a:p*",
  "a:p": "a:pPr a:r*|a:br*|a:fld* a:endParaRPr",
  "a:pPr":
    "a:lnSpc a:spcBef a:spcAft a:buClr a:buSzPct|a:buSzPts a:buFont a:buNone|a:buAutoNum|a:buChar a:tabLst a:defRPr",
  "a:rPr": LETTERS,
  "a:endParaRPr": LETTERS,
  "a:defRPr": LETTERS,
  "a:tbl": "a:tblPr a:tblGrid a:tr*",
  "a:tc": "a:txBody a:tcPr",
  "a:tcPr": `a:lnL a:lnR a:lnT a:lnB a:lnTlToBr a:lnBlToTr ${FILL}`,
  "a:blip": "a:alphaModFix a:extLst",
  "p:blipFill": "a:blip a:srcRect a:tile|a:stretch",
  "a:blipFill": "a:blip a:srcRect a:tile|a:stretch",
  "a:gradFill": "a:gsLst a:lin|a:path",
  "c:chartSpace":
    "c:date1904 c:lang c:roundedCorners c:style c:clrMapOvr c:chart c:spPr c:txPr c:externalData",
  "c:chart": "c:title c:autoTitleDeleted c:view3D c:plotArea c:legend c:plotVisOnly c:dispBlanksAs",
  "c:barChart": `c:barDir c:grouping ${CHART} c:gapWidth c:overlap c:axId*`,
  "c:lineChart": `c:grouping ${CHART} c:marker c:smooth c:axId*`,
  "c:areaChart": `c:grouping ${CHART} c:axId*`,
  "c:radarChart": `c:radarStyle ${CHART} c:axId*`,
  "c:scatterChart": `c:scatterStyle ${CHART} c:axId*`,
  "c:pieChart": `${CHART} c:firstSliceAng`,
  "c:doughnutChart": `${CHART} c:firstSliceAng c:holeSize`,
  "c:ser":
    "c:idx c:order c:tx c:spPr c:invertIfNegative|c:explosion|c:marker c:dPt* c:dLbls c:trendline c:errBars " +
    "c:cat|c:xVal c:val|c:yVal c:smooth",
  "c:catAx": AXIS,
  "c:valAx": AXIS,
  "p:cTn": "p:stCondLst p:endCondLst p:childTnLst",
  "p:seq": "p:cTn p:prevCondLst p:nextCondLst",
};

const MASTERS_FROM = 2_147_483_648;
const MASTERS = ["p:sldMasterId", "p:sldLayoutId"];
/**
 * Attributes that may not be negative. Positions such as x and y are missing here on purpose of
 * the check: they are only held to whole numbers, below.
 */
const SIZES = /^(?:sz|w|cx|cy|lIns|marL|amt)$/;
const WHOLE = /^(?:[xyhw]|c[xy]|sz|rot|ang|dir|pos|amt|delay|dur|indent|[lrtb]Ins|mar[LRTB])$/;

/** What is wrong with a file; nothing for one that opens without a question. */
export function faultsOfPptx(file: Uint8Array): string[] {
  const parts = unzipSync(file);
  const names = Object.keys(parts);
  const faults = new Array<string>();
  const read = (name: string) => parseXml(strFromU8(parts[name]!));

  const types = childrenOf(read("[Content_Types].xml"));
  for (const name of names) {
    // A part's type is given either by its full name with a leading slash or by its extension, in
    // any case. An entry without an extension compares with ".undefined" and so counts by its name
    // alone.
    const isSaid = types.some(
      ({ attributes }) =>
        attributes["PartName"] === `/${name}` ||
        name.toLowerCase().endsWith(`.${attributes["Extension"]?.toLowerCase()}`),
    );
    if (!isSaid && name !== "[Content_Types].xml") faults.push(`${name}: nothing says what it is`);
  }
  for (const { attributes } of types)
    if (attributes["PartName"] && !names.includes(attributes["PartName"].slice(1)))
      faults.push(`${attributes["PartName"]}: has a type but isn't there`);

  const mastersAndLayouts = new Array<string>();
  for (const name of names.filter((each) => /\.(?:xml|rels)$/.test(each))) {
    const root = read(name);
    // A part without a relationships file gets an empty map, so any r:id in it is then reported.
    // The .rels files pass through this loop, too, and have no relationships of their own.
    const related = relationshipsOf(name, names.includes(relsOf(name)) ? read(relsOf(name)) : undefined);
    // An empty target stands for something outside of the file, which can't be looked up here.
    for (const [id, target] of related)
      if (target && !names.includes(target))
        faults.push(`${name}: ${id} leads to ${target}, which isn't there`);
    const ids = new Array<string>();
    // The walk yields only what lies below, so the root is put in front to be checked as well.
    for (const element of [root, ...descendantsOfAll(root)]) {
      const place = `${name}: ${element.name}`;
      faults.push(...faultsInOrder(element).map((fault) => `${place} ${fault}`));
      for (const [key, value] of Object.entries(element.attributes)) {
        // Traces of a calculation that failed and was written out as text.
        if (/NaN|undefined|Infinity/.test(value)) faults.push(`${place} ${key}=${value}`);
        if (SIZES.test(key) && value.startsWith("-")) faults.push(`${place} ${key}=${value}`);
        // Finds a point or an exponent after a digit, as in "12.5" or "1e-7".
        if (WHOLE.test(key) && /\d[.e]/.test(value)) faults.push(`${place} ${key}=${value}`);
        if (/^r:(?:id|embed|link)$/.test(key) && value && !related.has(value))
          faults.push(`${place} refers to ${value}, which isn't there`);
      }
      // The element's name goes in front because the two kinds are counted apart: a shape 2 and a
      // timing node 2 don't clash, but two shapes 2 do.
      if (element.name === "p:cNvPr" || element.name === "p:cTn")
        ids.push(`${element.name} ${element.attributes["id"]}`);
      if (MASTERS.includes(element.name)) mastersAndLayouts.push(element.attributes["id"]!);
    }
    for (const table of descendantsOf(root, "a:tbl"))
      if (!isWholeTable(table))
        faults.push(`${name}: a table's merged cells leave gaps or lie on each other`);
    if (new Set(ids).size < ids.length) faults.push(`${name}: ids stand twice: ${ids.join()}`);
    const shapes = ids.map((id) => id.split(" ")[1]);
    // An animation's target names its shape in "spid", the ends of a connector in "id".
    for (const { attributes } of descendantsOf(root, "p:spTgt", "a:stCxn", "a:endCxn"))
      if (!shapes.includes(attributes["spid"] ?? attributes["id"]))
        faults.push(`${name}: something means a shape that isn't there`);
  }
  if (new Set(mastersAndLayouts).size < mastersAndLayouts.length)
    faults.push("masters and layouts share an id");
  if (mastersAndLayouts.some((id) => Number(id) < MASTERS_FROM)) faults.push("a master's id is too small");
  return faults;
}

/** Whether each place of a table belongs to one cell: its own, or the one that is marked as reaching over it. */
function isWholeTable(table: XmlElement): boolean {
  const columns = [...descendantsOf(table, "a:gridCol")].length;
  const rows = [...descendantsOf(table, "a:tr")].map((row) => childrenOf(row));
  // Counts for each place how many cells cover it. At the end each must be 1: a 0 is a gap, for
  // instance a cell marked as merged that no other reaches over, and a 2 is an overlap.
  const owners = rows.map(() => Array.from({ length: columns }, () => 0));
  for (const [row, cells] of rows.entries())
    for (const [column, { attributes }] of cells.entries()) {
      if (attributes["hMerge"] || attributes["vMerge"]) continue;
      for (let down = 0; down < Number(attributes["rowSpan"] ?? 1); down++)
        for (let right = 0; right < Number(attributes["gridSpan"] ?? 1); right++) {
          const below = rows[row + down]?.[column + right]?.attributes;
          // A covered cell must be marked for just the directions in which it is away from its
          // owner. With a span of two by two, the cell to the right needs hMerge, the one below
          // vMerge, the one across both, and the owner itself neither. A span that leaves the
          // table finds no cell and fails, too.
          if (!below || Boolean(below["hMerge"]) !== right > 0 || Boolean(below["vMerge"]) !== down > 0)
            return false;
          owners[row + down]![column + right]!++;
        }
    }
  return owners.flat().every((count) => count === 1);
}

/**
 * "ppt/slides/slide1.xml" gives "ppt/slides/_rels/slide1.xml.rels".
 */
const relsOf = (name: string) => name.replace(/([^/]+)$/, "_rels/$1.rels");

/** The files to which a part leads, by their ids; "" for what lies outside of the file. */
function relationshipsOf(name: string, relationships: XmlElement | undefined): Map<string, string> {
  const found = new Map<string, string>();
  for (const { attributes } of relationships ? childrenOf(relationships) : []) {
    const { Id: id = "", Target: target = "", TargetMode: mode } = attributes;
    // Resolved like a link on a page: "../media/a.png" in "ppt/slides/slide1.xml" becomes
    // "ppt/media/a.png", and a target with a leading slash starts at the root. The URL encodes
    // blanks and the like, so the path is decoded before it is compared with the names in the
    // archive.
    const path = new URL(target, `file:///${name}`).pathname.slice(1);
    found.set(id, mode === "External" ? "" : decodeURIComponent(path));
  }
  return found;
}

function* descendantsOfAll(parent: XmlElement): Generator<XmlElement> {
  for (const child of childrenOf(parent)) {
    yield child;
    yield* descendantsOfAll(child);
  }
}

function faultsInOrder(element: XmlElement): string[] {
  // Each place becomes a list of the names that may stand there. An element that the table doesn't
  // list is not checked, though its children are when their turn comes.
  const order = ORDER[element.name]?.split(" ").map((place) => place.split("|"));
  if (!order) return [];
  let last = -1;
  return childrenOf(element).flatMap(({ name }) => {
    const place = order.findIndex((names) => names.some((each) => each.replace("*", "") === name));
    const isAnyNumber = order[place]?.includes(`${name}*`);
    if (place < 0) return [`knows no ${name}`];
    // Going back is a fault, and so is staying at a place without "*": a:solidFill after a:noFill
    // shares its place and is reported. In a:p, runs and breaks may mix, but a run after
    // a:endParaRPr goes from place 2 back to 1. A misplaced child doesn't move "last", so those
    // after it are still measured from the last good one.
    if (place < last || (place === last && !isAnyNumber)) return [`has ${name} in a wrong place`];
    last = place;
    return [];
  });
}
