/*
 * Gathers pages, layouts, media and charts and packs them into one presentation file. Callers get
 * empty SlideParts from addSlide and addLayout and fill them; these store their media and charts
 * in the package at once through the shared surroundings. write() then numbers the pages, ties the
 * parts together by relationships and lists their types last. It comes once and at the end, after
 * pending picture and media calls have settled, since it adds to the slides' relationships and to
 * the list of overrides.
 */
import {
  addRelationship,
  emptyRelationships,
  ensureContentTypeDefault,
  OFFICE,
  OfficePackage,
  relationshipsOf,
} from "../package.ts";
import { NAMESPACES, xml, type XmlElement } from "../xml.ts";
import { emuOf } from "./drawing.ts";
import { notesMaster, notesSlide } from "./notes.ts";
import type { PictureData } from "./settings.ts";
import { SlidePart } from "./slidePart.ts";
import { themePart } from "./theme.ts";

export interface PresentationProperties {
  title: string;
  author: string;
  company: string;
  subject: string;
  /** The width of the pages, in inches. */
  width: number;
  height: number;
}

const TYPE = "application/vnd.openxmlformats-officedocument";
const MAIN = `${TYPE}.presentationml`;
const PACKAGE = "http://schemas.openxmlformats.org/package/2006";
/** The first id of masters and layouts, which count together from here on. */
const FIRST_MASTER_ID = 2_147_483_648;
/**
 * The lowest id the format allows for a slide; the pages count up from it, so the third one gets
 * 258.
 */
const FIRST_SLIDE_ID = 256;

/**
 * Keys are lower case and without a dot, as the extension is looked up the way it was handed in.
 * An extension that isn't listed is declared as application/octet-stream.
 */
const MEDIA_TYPES: Readonly<Record<string, string>> = {
  png: "image/png",
  jpg: "image/jpeg",
  gif: "image/gif",
  bmp: "image/bmp",
  svg: "image/svg+xml",
  mp4: "video/mp4",
  m4v: "video/mp4",
  mov: "video/quicktime",
  webm: "video/webm",
  avi: "video/x-msvideo",
  wmv: "video/x-ms-wmv",
  mp3: "audio/mpeg",
  m4a: "audio/mp4",
  wav: "audio/wav",
  ogg: "audio/ogg",
  wma: "audio/x-ms-wma",
  aac: "audio/aac",
};

/** Writes an office file, page by page. */
export class PresentationWriter {
  private readonly properties: PresentationProperties;
  private readonly file = new OfficePackage();
  private readonly slides: SlidePart[] = [];
  /**
   * A layout's index here is the number that SlidePart.layout refers to, so entries must keep
   * their places.
   */
  private readonly layouts: SlidePart[] = [];
  /**
   * Filled by add() and read by contentTypes() at the very end. Parts put straight into the file,
   * such as media and workbooks, aren't in it and need a default type for their extension.
   */
  private readonly overrides: [part: string, type: string][] = [];
  /**
   * From extension and hash of the bytes to the address that slides use. Its size also numbers the
   * media files.
   */
  private readonly kept = new Map<string, string>();
  private charts = 0;

  constructor(properties: PresentationProperties) {
    this.properties = properties;
    // programs look here first
    this.file.files.set("[Content_Types].xml", new Uint8Array());
    // Takes place 0, which is where a new SlidePart points by default. The surroundings are
    // declared further down but already exist, since field initialisers run before the
    // constructor's body.
    this.layouts.push(new SlidePart(this.surroundings));
  }

  /**
   * The order of calls is the order of pages. The slide is read when write() runs, so it may still
   * be filled after this returns.
   */
  addSlide(): SlidePart {
    const slide = new SlidePart(this.surroundings);
    this.slides.push(slide);
    return slide;
  }

  /** Adds a layout: what lies behind the objects of all pages that name it by its place. The first one, 0, is empty. */
  addLayout(): [layout: SlidePart, place: number] {
    const layout = new SlidePart(this.surroundings);
    // Keeps addText from making a title placeholder in a layout.
    layout.hasTitle = true;
    // push answers the new length, so the first layout added here gets 2 - 1 = 1, behind the empty
    // one.
    return [layout, this.layouts.push(layout) - 1];
  }

  /**
   * One object for all slides and layouts, so a picture used on several pages is stored once.
   * Arrow functions keep the writer as their this when slides call them.
   */
  private readonly surroundings = {
    keepMedia: async (kind: "image" | "media", { bytes, extension }: PictureData): Promise<string> => {
      const hash = new Uint8Array(await crypto.subtle.digest("SHA-256", bytes as Uint8Array<ArrayBuffer>));
      // The extension is part of the key: equal bytes under another extension become a file of
      // their own, as the content type hangs on it.
      const key = `${extension} ${hash.join()}`;
      // There is no await from here to the set below, so two calls with equal bytes running at the
      // same time can't both store them.
      const known = this.kept.get(key);
      if (known) return known;
      // Images and other media share one count: an image followed by a video gives image1 and
      // media2.
      const name = `media/${kind}${this.kept.size + 1}.${extension}`;
      this.file.files.set(`ppt/${name}`, bytes);
      // The address is relative to ppt/slides and holds for ppt/slideLayouts too, as both folders
      // lie equally deep.
      this.kept.set(key, `../${name}`);
      return `../${name}`;
    },
    // Chart and workbook share a number, and the chart's relationships point to the workbook that
    // holds its data. Unlike media, equal charts aren't merged: each call adds a new pair.
    keepChart: (chart: XmlElement, workbook: Uint8Array): string => {
      const name = `charts/chart${++this.charts}.xml`;
      const book = `embeddings/Microsoft_Excel_Sheet${this.charts}.xlsx`;
      this.file.files.set(`ppt/${book}`, workbook);
      const relationships = emptyRelationships();
      addRelationship(relationships, "package", `../${book}`);
      this.add(`ppt/${name}`, chart, `${TYPE}.drawingml.chart+xml`, relationships);
      return `../${name}`;
    },
  };

  /**
   * Stores a part together with its content type and, if given, its relationships. Callers
   * complete the relationships before they pass them on.
   */
  private add(part: string, root: XmlElement, type: string, relationships?: XmlElement): void {
    this.file.write(part, root);
    this.overrides.push([part, type]);
    if (relationships) this.file.write(relationshipsOf(part), relationships);
  }

  write(): Blob {
    const { file, slides, layouts } = this;
    const presentation = emptyRelationships();
    const master = addRelationship(presentation, "slideMaster", "slideMasters/slideMaster1.xml");
    // Empty notes count as none. Without notes on at least one page, the notes master and its
    // theme stay out of the file.
    const hasNotes = slides.some(({ notes }) => notes);
    const notes = hasNotes && addRelationship(presentation, "notesMaster", "notesMasters/notesMaster1.xml");

    const slideIds = slides.map((slide, at) => {
      const part = `ppt/slides/slide${at + 1}.xml`;
      // Layouts count from 0 in memory and from 1 in file names: layout 0 is slideLayout1.xml.
      addRelationship(
        slide.relationships,
        "slideLayout",
        `../slideLayouts/slideLayout${slide.layout + 1}.xml`,
      );
      // The notes page and its slide point to each other. Its number follows the slide, so if just
      // the third page has notes, the file is notesSlide3.xml with no 1 or 2 beside it.
      if (slide.notes) {
        const spoken = `notesSlides/notesSlide${at + 1}.xml`;
        const back = emptyRelationships();
        addRelationship(back, "notesMaster", "../notesMasters/notesMaster1.xml");
        addRelationship(back, "slide", `../slides/slide${at + 1}.xml`);
        this.add(`ppt/${spoken}`, notesSlide(slide.notes), `${MAIN}.notesSlide+xml`, back);
        addRelationship(slide.relationships, "notesSlide", `../${spoken}`);
      }
      // Has to follow the links to layout and notes above, so that the slide's relationships are
      // complete when stored.
      this.add(part, slide.write("p:sld"), `${MAIN}.slide+xml`, slide.relationships);
      return xml("p:sldId", {
        id: FIRST_SLIDE_ID + at,
        "r:id": addRelationship(presentation, "slide", `slides/slide${at + 1}.xml`),
      });
    });
    this.addMaster(layouts);
    if (hasNotes) {
      // The notes master gets a theme part of its own, beside theme1 of the slide master.
      const toTheme = emptyRelationships();
      addRelationship(toTheme, "theme", "../theme/theme2.xml");
      this.add("ppt/notesMasters/notesMaster1.xml", notesMaster(), `${MAIN}.notesMaster+xml`, toTheme);
      this.add("ppt/theme/theme2.xml", themePart(), `${TYPE}.theme+xml`);
    }
    // Both parts are bare root elements. The name serves as file name, relationship and content
    // type, while the kind names the element.
    for (const [name, kind] of [
      ["presProps", "presentationPr"],
      ["viewProps", "viewPr"],
    ] as const) {
      this.add(`ppt/${name}.xml`, xml(`p:${kind}`, NAMESPACES), `${MAIN}.${name}+xml`);
      addRelationship(presentation, name, `${name}.xml`);
    }
    addRelationship(presentation, "theme", "theme/theme1.xml");
    const styles = xml("a:tblStyleLst", { ...NAMESPACES, def: "{5C22544A-7EE6-4342-B048-85BDC9FD1C3A}" });
    this.add("ppt/tableStyles.xml", styles, `${MAIN}.tableStyles+xml`);
    addRelationship(presentation, "tableStyles", "tableStyles.xml");

    const { width, height } = this.properties;
    // The schema fixes the order of these children. The list of slides is left out when there are
    // no pages, and the size of the notes page matches the places in notesMaster().
    const root = xml(
      "p:presentation",
      { ...NAMESPACES, saveSubsetFonts: 1 },
      xml("p:sldMasterIdLst", {}, xml("p:sldMasterId", { id: FIRST_MASTER_ID, "r:id": master })),
      notes && xml("p:notesMasterIdLst", {}, xml("p:notesMasterId", { "r:id": notes })),
      slideIds.length > 0 && xml("p:sldIdLst", {}, slideIds),
      xml("p:sldSz", { cx: emuOf(width), cy: emuOf(height) }),
      xml("p:notesSz", { cx: 6_858_000, cy: 9_144_000 }),
    );
    this.add("ppt/presentation.xml", root, `${MAIN}.presentation.main+xml`, presentation);
    this.addDescription();
    // Comes after all other parts, since it is built from the overrides and the file names
    // gathered until now. It fills the entry reserved in the constructor.
    file.write("[Content_Types].xml", this.contentTypes());
    return file.pack(0);
  }

  private addMaster(layouts: readonly SlidePart[]): void {
    const relationships = emptyRelationships();
    // Master and layout point to each other. Layout ids follow the master's, since the two may not
    // share one: the master has 2,147,483,648 and the first layout 2,147,483,649.
    const ids = layouts.map((layout, at) => {
      const part = `slideLayouts/slideLayout${at + 1}.xml`;
      addRelationship(layout.relationships, "slideMaster", "../slideMasters/slideMaster1.xml");
      const root = layout.write("p:sldLayout", at === 0 ? "Blank" : `Layout ${at + 1}`);
      this.add(`ppt/${part}`, root, `${MAIN}.slideLayout+xml`, layout.relationships);
      return xml("p:sldLayoutId", {
        id: FIRST_MASTER_ID + 1 + at,
        "r:id": addRelationship(relationships, "slideLayout", `../${part}`),
      });
    });
    addRelationship(relationships, "theme", "../theme/theme1.xml");
    // Borrows the p:cSld of an empty page for the master, which relies on SlidePart.write putting
    // that element first. The background goes in front, as it must precede the shape tree.
    const page = new SlidePart(this.surroundings).write("p:sld").children[0] as XmlElement;
    page.children.unshift(xml("p:bg", {}, xml("p:bgRef", { idx: 1001 }, xml("a:schemeClr", { val: "bg1" }))));
    const colors = { bg1: "lt1", tx1: "dk1", bg2: "lt2", tx2: "dk2", hlink: "hlink", folHlink: "folHlink" };
    const accents = [1, 2, 3, 4, 5, 6].map((number) => [`accent${number}`, `accent${number}`]);
    const root = xml(
      "p:sldMaster",
      NAMESPACES,
      page,
      xml("p:clrMap", { ...colors, ...Object.fromEntries(accents) }),
      xml("p:sldLayoutIdLst", {}, ids),
      xml("p:txStyles", {}, xml("p:titleStyle"), xml("p:bodyStyle"), xml("p:otherStyle")),
    );
    this.add("ppt/slideMasters/slideMaster1.xml", root, `${MAIN}.slideMaster+xml`, relationships);
    this.add("ppt/theme/theme1.xml", themePart(), `${TYPE}.theme+xml`);
  }

  private addDescription(): void {
    const { title, author, company, subject } = this.properties;
    // The first 19 characters reach up to the seconds; the milliseconds are cut and the Z for UTC
    // is put back. The element is reused below under another name, so the file counts as modified
    // when it was created.
    const now = xml(
      "dcterms:created",
      { "xsi:type": "dcterms:W3CDTF" },
      `${new Date().toISOString().slice(0, 19)}Z`,
    );
    const core = xml(
      "cp:coreProperties",
      {
        "xmlns:cp": `${PACKAGE}/metadata/core-properties`,
        "xmlns:dc": "http://purl.org/dc/elements/1.1/",
        "xmlns:dcterms": "http://purl.org/dc/terms/",
        "xmlns:xsi": "http://www.w3.org/2001/XMLSchema-instance",
      },
      xml("dc:title", {}, title),
      xml("dc:subject", {}, subject),
      xml("dc:creator", {}, author),
      now,
      { ...now, name: "dcterms:modified" },
    );
    const app = xml(
      "Properties",
      { xmlns: "http://schemas.openxmlformats.org/officeDocument/2006/extended-properties" },
      xml("Application", {}, "Norvane"),
      xml("Company", {}, company),
    );
    this.add("docProps/core.xml", core, "application/vnd.openxmlformats-package.core-properties+xml");
    this.add("docProps/app.xml", app, `${TYPE}.extended-properties+xml`);
    // The package's entry point: from here programs find the presentation and its two
    // descriptions.
    const root = emptyRelationships();
    addRelationship(root, "officeDocument", "ppt/presentation.xml");
    addRelationship(root, `${PACKAGE}/relationships/metadata/core-properties`, "docProps/core.xml");
    addRelationship(root, `${OFFICE}/extended-properties`, "docProps/app.xml");
    this.file.files.set("_rels/.rels", new Uint8Array());
    this.file.write("_rels/.rels", root);
  }

  private contentTypes(): XmlElement {
    const types = xml("Types", { xmlns: `${PACKAGE}/content-types` });
    // Defaults go by extension, overrides by part. The workbooks of charts rely on the xlsx
    // default, since keepChart stores them without add().
    ensureContentTypeDefault(types, "rels", "application/vnd.openxmlformats-package.relationships+xml");
    ensureContentTypeDefault(types, "xml", "application/xml");
    ensureContentTypeDefault(types, "xlsx", `${TYPE}.spreadsheetml.sheet`);
    for (const name of this.file.files.keys()) {
      // "ppt/media/image1.png" yields "png"; names outside the media folder yield nothing.
      const extension = /^ppt\/media\/.*\.(\w+)$/.exec(name)?.[1];
      if (extension)
        ensureContentTypeDefault(types, extension, MEDIA_TYPES[extension] ?? "application/octet-stream");
    }
    // Part names start with a slash here, though the package keeps them without one.
    types.children.push(
      ...this.overrides.map(([part, type]) => xml("Override", { PartName: `/${part}`, ContentType: type })),
    );
    return types;
  }
}
