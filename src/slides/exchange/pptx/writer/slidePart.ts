/*
 * Collects the objects of one page or layout as finished elements, along with the relationships
 * they need. The add methods store media and charts through the surroundings, relate the answered
 * address to this part and push an element that carries the relationship's id. The list of shapes
 * gives both the stacking order and the ids, so methods that wait for media take their place when
 * they finish; callers who need a fixed order must await them one by one. write() wraps the list
 * into the root element at the end.
 */
import { addRelationship, emptyRelationships } from "../package.ts";
import { NAMESPACES, xml, type XmlElement } from "../xml.ts";
import { chartPart, type ChartSettings } from "./charts.ts";
import {
  emuOf,
  lineElement,
  partsOf,
  shadowEffect,
  shapeProperties,
  solidFill,
  transform,
} from "./drawing.ts";
import { geometryElement } from "./drawing.ts";
import type {
  Fill,
  Hyperlink,
  ObjectSettings,
  PictureData,
  Place,
  ShapeSettings,
  TableCellSettings,
  TextBoxSettings,
  TextRun,
} from "./settings.ts";
import { anchorOf, boxProperties, type LinkElement, textBody } from "./text.ts";

/** What a slide needs of the file around it. */
export interface SlideSurroundings {
  /** Keeps a part; answers its address as slides name it. Equal bytes are kept once. */
  keepMedia(kind: "image" | "media", data: PictureData): Promise<string>;
  keepChart(chart: XmlElement, workbook: Uint8Array): string;
}

/** What shows of a picture, as shares of it; beyond 0 and 1 it doesn't reach the edge of its box. */
interface PictureCrop {
  /**
   * All four are positions measured from the left or top edge, so an uncut picture has 0, 0, 1, 1.
   */
  left: number;
  top: number;
  right: number;
  bottom: number;
}

export interface PictureSettings extends Omit<ShapeSettings, "fill"> {
  crop?: PictureCrop | undefined;
  /** The same as a drawing, for programs that show those. */
  svg?: Uint8Array | undefined;
}

export interface TableSettings extends ObjectSettings {
  /**
   * A row has an entry for each column; places beneath a merged cell are undefined.
   */
  rows: readonly (readonly (TableCellSettings | undefined)[])[];
  /** The widths of the columns, in inches. */
  colWidths: readonly number[];
  /**
   * In inches as well. A row without an entry is written with height 0.
   */
  rowHeights: readonly number[];
}

export interface MediaSettings extends ObjectSettings {
  type: "video" | "audio";
  data: PictureData;
  /**
   * The still picture that stands in the object's box.
   */
  cover: PictureData;
}

/**
 * A relationship type given as a whole address; addMedia uses it beside the plain "video" or
 * "audio".
 */
const MEDIA = "http://schemas.microsoft.com/office/2007/relationships/media";
const P14 = "http://schemas.microsoft.com/office/powerpoint/2010/main";
const SVG = "http://schemas.microsoft.com/office/drawing/2016/SVG/main";
const GRAPHIC = "http://schemas.openxmlformats.org/drawingml/2006";

/** A page of the file, or a layout with what many pages have behind their own. The first object lies lowest. */
export class SlidePart {
  readonly relationships = emptyRelationships();
  background: XmlElement | undefined;
  /**
   * Empty means that the page gets no notes part.
   */
  notes = "";
  isHidden = false;
  /** The number of the page's layout. */
  layout = 0;
  /** A page has one, and a layout's own would show on no page. */
  hasTitle = false;
  private readonly surroundings: SlideSurroundings;
  /**
   * Lowest object first. name() derives ids from the length, so entries may be added but not
   * removed.
   */
  private readonly shapes: XmlElement[] = [];

  constructor(surroundings: SlideSurroundings) {
    this.surroundings = surroundings;
  }

  setBackgroundColor(fill: Fill): void {
    this.background = backgroundOf(solidFill(fill));
  }

  /**
   * The background changes once the picture is stored, so of several calls the one that finishes
   * last wins.
   */
  async setBackgroundPicture(data: PictureData, isTiled: boolean): Promise<void> {
    const picture = xml("a:blip", { "r:embed": await this.relateMedia("image", data) });
    const place = isTiled ? xml("a:tile", { algn: "ctr" }) : xml("a:stretch", {}, xml("a:fillRect"));
    this.background = backgroundOf(xml("a:blipFill", { dpi: 0, rotWithShape: 1 }, picture, place));
  }

  addText(runs: readonly TextRun[], settings: TextBoxSettings): void {
    const { geometry } = settings;
    // The first text marked as title becomes the placeholder; later ones on the same page are
    // written as ordinary text boxes.
    const placeholder = this.hasTitle ? undefined : settings.placeholder;
    this.hasTitle ||= placeholder !== undefined;
    // Marked as a text box if it has neither an outline of its own nor a place as title.
    const kind = xml("p:cNvSpPr", { txBox: !geometry && !placeholder && 1 });
    const place = xml("p:nvPr", {}, placeholder && xml("p:ph", { type: placeholder }));
    this.shapes.push(
      xml(
        "p:sp",
        {},
        xml("p:nvSpPr", {}, this.name(settings), kind, place),
        shapeProperties(settings),
        textBody("p:txBody", boxProperties(settings), runs, {
          link: this.link,
          transparency: settings.transparency,
        }),
      ),
    );
  }

  addShape(settings: ShapeSettings): void {
    this.shapes.push(
      xml(
        "p:sp",
        {},
        xml("p:nvSpPr", {}, this.name(settings), xml("p:cNvSpPr"), xml("p:nvPr")),
        shapeProperties(settings),
      ),
    );
  }

  async addPicture(data: PictureData, settings: PictureSettings): Promise<void> {
    const { crop, svg, transparency, geometry = { preset: "rect" } } = settings;
    // The drawing goes into an extension of the blip, while the ordinary picture stays its main
    // source. Programs that don't know the extension show that one.
    const drawing =
      svg && (await this.relateMedia("image", { bytes: svg, extension: "svg" }).then(drawingExtension));
    // A transparency of 25 keeps 1 - 0.25 = 0.75 of the picture, written as 75000.
    const picture = xml(
      "a:blip",
      { "r:embed": await this.relateMedia("image", data) },
      transparency ? xml("a:alphaModFix", { amt: partsOf(1 - transparency / 100) }) : undefined,
      drawing,
    );
    // The file wants the distance cut from each side, so right and bottom are turned round: left
    // 0.1 and right 0.9 give 10000 on both sides. A left of -0.1 gives -10000, which leaves room
    // at that edge.
    const cut =
      crop &&
      xml("a:srcRect", {
        l: partsOf(crop.left),
        t: partsOf(crop.top),
        r: partsOf(1 - crop.right),
        b: partsOf(1 - crop.bottom),
      });
    // The element is built after both awaits, so that name() counts the objects present now and
    // push follows without a gap. Otherwise two pictures added at once could get the same id.
    this.shapes.push(
      xml(
        "p:pic",
        {},
        xml(
          "p:nvPicPr",
          {},
          this.name(settings),
          xml("p:cNvPicPr", {}, xml("a:picLocks", { noChangeAspect: 1 })),
          xml("p:nvPr"),
        ),
        xml("p:blipFill", {}, picture, cut, xml("a:stretch", {}, xml("a:fillRect"))),
        xml(
          "p:spPr",
          {},
          transform("a:xfrm", settings),
          geometryElement(geometry, settings),
          settings.line && lineElement("a:ln", settings.line, transparency),
          shadowEffect(settings.shadow, transparency),
        ),
      ),
    );
  }

  addTable(settings: TableSettings): void {
    const { rows, colWidths, rowHeights } = settings;
    // The format wants a cell for each column even under a merged one, so undefined places become
    // empty cells whose attributes come from coveredBy.
    const table = xml(
      "a:tbl",
      {},
      xml("a:tblPr"),
      xml(
        "a:tblGrid",
        {},
        colWidths.map((width) => xml("a:gridCol", { w: emuOf(width) })),
      ),
      rows.map((cells, row) =>
        xml(
          "a:tr",
          { h: emuOf(rowHeights[row] ?? 0) },
          cells.map((cell, column) =>
            cell
              ? this.cellElement(cell, settings.transparency)
              : xml("a:tc", coveredBy(rows, row, column), EMPTY_TEXT, xml("a:tcPr")),
          ),
        ),
      ),
    );
    this.addFrame(settings, "table", table);
  }

  private cellElement(cell: TableCellSettings, transparency: number | undefined) {
    const { runs, colspan, rowspan, margin, borders, fill, anchor } = cell;
    // Margins and borders both run top, right, bottom, left. Margins become EMU: 3.6 points are
    // 45720.
    const [top, right, bottom, left] = margin.map((points) => Math.round(points * 12_700));
    const [above, beside, below, before] = borders;
    // Spans of 1 are left out. A side without a border still gets its element, in which
    // lineElement says noFill, so that no line is drawn there.
    return xml(
      "a:tc",
      { gridSpan: colspan > 1 && colspan, rowSpan: rowspan > 1 && rowspan },
      textBody("a:txBody", xml("a:bodyPr"), runs, { link: this.link, transparency }),
      xml(
        "a:tcPr",
        { marL: left, marR: right, marT: top, marB: bottom, anchor: anchorOf(anchor) },
        lineElement("a:lnL", before),
        lineElement("a:lnR", beside),
        lineElement("a:lnT", above),
        lineElement("a:lnB", below),
        fill ? solidFill(fill, transparency) : xml("a:noFill"),
      ),
    );
  }

  addChart(chart: ChartSettings, settings: ObjectSettings): void {
    // chartPart answers the chart's element and its workbook, which go on as the two arguments of
    // keepChart.
    const part = this.surroundings.keepChart(...chartPart(chart));
    const id = addRelationship(this.relationships, "chart", part);
    this.addFrame(settings, "chart", xml("c:chart", { "xmlns:c": `${GRAPHIC}/chart`, "r:id": id }));
  }

  /**
   * The shared wrapping of tables and charts. The kind completes the uri by which programs tell
   * what the frame holds, so it must match the content.
   */
  private addFrame(settings: ObjectSettings, kind: string, content: XmlElement): void {
    this.shapes.push(
      xml(
        "p:graphicFrame",
        {},
        xml(
          "p:nvGraphicFramePr",
          {},
          this.name(settings),
          xml("p:cNvGraphicFramePr", {}, xml("a:graphicFrameLocks", { noGrp: 1 })),
          xml("p:nvPr"),
        ),
        // a frame isn't turned here: most programs pass over it
        transform("p:xfrm", { ...settings, rotate: undefined, flipH: false, flipV: false }),
        xml("a:graphic", {}, xml("a:graphicData", { uri: `${GRAPHIC}/${kind}` }, content)),
      ),
    );
  }

  async addMedia(settings: MediaSettings): Promise<void> {
    const { type, data, cover } = settings;
    const target = await this.surroundings.keepMedia("media", data);
    // The same stored file is related twice: the plain link serves the videoFile or audioFile
    // element, and the second one the p14 extension, which embeds it.
    const link = addRelationship(this.relationships, type, target);
    const embedded = addRelationship(this.relationships, MEDIA, target);
    const poster = await this.relateMedia("image", cover);
    // The object is a picture of the cover with the media attached. Its click action plays it and
    // takes the place of a hyperlink in the settings, which name() then passes over.
    this.shapes.push(
      xml(
        "p:pic",
        {},
        xml(
          "p:nvPicPr",
          {},
          this.name(settings, xml("a:hlinkClick", { "r:id": "", action: "ppaction://media" })),
          xml("p:cNvPicPr", {}, xml("a:picLocks", { noChangeAspect: 1 })),
          xml(
            "p:nvPr",
            {},
            xml(type === "video" ? "a:videoFile" : "a:audioFile", { "r:link": link }),
            xml(
              "p:extLst",
              {},
              xml(
                "p:ext",
                { uri: "{DAA4B4D4-6D71-4841-9C94-3DE7FCFB9230}" },
                xml("p14:media", { "xmlns:p14": P14, "r:embed": embedded }),
              ),
            ),
          ),
        ),
        xml("p:blipFill", {}, xml("a:blip", { "r:embed": poster }), xml("a:stretch", {}, xml("a:fillRect"))),
        xml(
          "p:spPr",
          {},
          transform("a:xfrm", settings as Place),
          geometryElement({ preset: "rect" }, settings),
        ),
      ),
    );
  }

  /** Adds a link to the object that was added last, where it can't have one from the start. */
  linkLast(link: Hyperlink): void {
    // The first child of an object holds its non-visual properties, and the first child of those
    // is the p:cNvPr that name() made. Nothing happens without an object, or if that element
    // already holds a link or action.
    const name = this.shapes.at(-1)?.children[0];
    const properties = typeof name === "object" ? name.children[0] : undefined;
    if (typeof properties === "object" && !properties.children.length)
      properties.children.push(this.link(link));
  }

  /** The whole part of the file, as a page or a layout. */
  write(root: "p:sld" | "p:sldLayout", name = ""): XmlElement {
    // The tree takes id 1 with an empty name; the objects count on from 2.
    const group = xml(
      "p:nvGrpSpPr",
      {},
      xml("p:cNvPr", { id: 1, name: "" }),
      xml("p:cNvGrpSpPr"),
      xml("p:nvPr"),
    );
    const isLayout = root === "p:sldLayout";
    // Hidden pages get show 0, and the two layout marks are left out for slides. The background
    // has to stand before the shape tree.
    return xml(
      root,
      { ...NAMESPACES, show: this.isHidden && 0, preserve: isLayout && 1, userDrawn: isLayout && 1 },
      xml(
        "p:cSld",
        { name: name || undefined },
        this.background,
        xml("p:spTree", {}, group, xml("p:grpSpPr"), this.shapes),
      ),
      xml("p:clrMapOvr", {}, xml("a:masterClrMapping")),
    );
  }

  private name({ name, altText, isHidden, hyperlink }: ObjectSettings, action?: XmlElement): XmlElement {
    // 1 is the page itself
    const id = this.shapes.length + 2;
    return xml(
      "p:cNvPr",
      { id, name, descr: altText, hidden: isHidden && 1 },
      action ?? (hyperlink && this.link(hyperlink)),
    );
  }

  /**
   * An arrow function in a field, since textBody gets it as a bare value and it still has to reach
   * this slide's relationships. A slide number counts from 1, like the file names that
   * PresentationWriter gives.
   */
  private readonly link: LinkElement = (link, isColored) => {
    if ("slide" in link) {
      const id = addRelationship(this.relationships, "slide", `../slides/slide${link.slide}.xml`);
      return xml("a:hlinkClick", { "r:id": id, action: "ppaction://hlinksldjump" }, isColored && KEEPS_COLOR);
    }
    // soundAddress turns "50%|x" into "50%25%7Cx" but leaves "%20" alone, as two hexadecimal
    // digits follow that percent sign.
    const id = addRelationship(this.relationships, "hyperlink", soundAddress(link.url), true);
    return xml("a:hlinkClick", { "r:id": id, tooltip: link.tooltip || undefined }, isColored && KEEPS_COLOR);
  };

  /**
   * Stores the bytes, or finds them stored already, and answers the relationship's id on this
   * part, not the address.
   */
  private async relateMedia(kind: "image", data: PictureData): Promise<string> {
    return addRelationship(this.relationships, kind, await this.surroundings.keepMedia(kind, data));
  }
}

/** Letters of any language may stand in an address, but programs call a file damaged for signs that no address may have. */
const soundAddress = (url: string) =>
  url.replace(/["<>\\^`{|}]|%(?![\da-f]{2})/gi, (sign) => encodeURIComponent(sign));

/**
 * Tells programs to show a link in its text's colour. One element shared by all such links, so it
 * must not be changed after it is made.
 */
const KEEPS_COLOR = xml(
  "a:extLst",
  {},
  xml(
    "a:ext",
    { uri: "{A12FA001-AC4F-418D-AE19-62706E023703}" },
    xml("ahyp:hlinkClr", {
      "xmlns:ahyp": "http://schemas.microsoft.com/office/drawing/2018/hyperlinkcolor",
      val: "tx",
    }),
  ),
);

/**
 * Shared by all covered cells, so it must stay unchanged too. A cell needs a text body with at
 * least one paragraph, even where nothing shows.
 */
const EMPTY_TEXT = xml("a:txBody", {}, xml("a:bodyPr"), xml("a:lstStyle"), xml("a:p"));

const backgroundOf = (fill: XmlElement) => xml("p:bg", {}, xml("p:bgPr", {}, fill, xml("a:effectLst")));

const drawingExtension = (id: string) =>
  xml(
    "a:extLst",
    {},
    xml(
      "a:ext",
      { uri: "{96DAC541-7B7A-43D3-8B79-37D633B846F1}" },
      xml("asvg:svgBlip", { "xmlns:asvg": SVG, "r:embed": id }),
    ),
  );

/** A place beneath a merged cell says from which side that reaches it. */
function coveredBy(rows: TableSettings["rows"], row: number, column: number) {
  // Searches leftwards and then upwards for the cell that reaches this place. For one at row 0,
  // column 0 that spans two of each: the place to its right gets rowSpan 2 and hMerge, the one
  // below gridSpan 2 and vMerge, and the one across both merges.
  for (let top = row; top >= 0; top--)
    for (let left = column; left >= 0; left--) {
      const cell = rows[top]?.[left];
      // Spans count from the cell's own place: one in column 1 with colspan 2 reaches column 2, as
      // 1 + 2 > 2, but not column 3.
      if (cell && top + cell.rowspan > row && left + cell.colspan > column)
        return {
          // the first place of a lower row of the cell says how wide it is
          gridSpan: left === column && cell.colspan > 1 && cell.colspan,
          rowSpan: top === row && cell.rowspan > 1 && cell.rowspan,
          hMerge: left < column && 1,
          vMerge: top < row && 1,
        };
    }
  // No cell reaches here, so the place becomes a plain empty cell.
  return {};
}
