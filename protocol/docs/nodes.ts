/**
 * What a document is made of, as plain data: the backend's schema and the window's editor both follow it. An editor
 * drops what its schema doesn't know, so that nothing may be missing here that is stored anywhere.
 */

export interface DocumentNode {
  type: string;
  attrs?: Record<string, unknown>;
  content?: DocumentNode[];
  marks?: DocumentMark[];
  text?: string;
}

export interface DocumentMark {
  type: string;
  attrs?: Record<string, unknown>;
}

export interface NodeRule {
  /** What the node holds, as ProseMirror writes it; nothing for a leaf. */
  content?: string;
  group?: string;
  inline?: true;
  /** The marks that a block's text may have; "" where it stays plain. */
  marks?: string;
  code?: true;
  tableRole?: "table" | "row" | "cell" | "header_cell";
  /** The node's attributes with their defaults. */
  attributes?: Readonly<Record<string, unknown>>;
}

export interface MarkRule {
  /** Other marks that can't stand on the same words; only itself unless given. */
  excludes?: string;
  attributes?: Readonly<Record<string, unknown>>;
}

export const DEFAULT_TABLE_TITLE = "未命名表格";
export const DEFAULT_TABLE_HEIGHT = 400;
export const DEFAULT_HTML_TITLE = "未命名 HTML";
export const DEFAULT_HTML_HEIGHT = 480;

const CELL = { colspan: 1, rowspan: 1, colwidth: null, align: null };

/** The kinds of blocks and their rules. Each block also has a `blockId`, see below. */
export const NODES = {
  doc: { content: "block+" },
  paragraph: { group: "block", content: "inline*" },
  text: { group: "inline" },
  heading: { group: "block", content: "inline*", attributes: { level: 1 } },
  blockquote: { group: "block", content: "block+" },
  codeBlock: { group: "block", content: "text*", marks: "", code: true, attributes: { language: null } },
  bulletList: { group: "block list", content: "listItem+" },
  orderedList: { group: "block list", content: "listItem+", attributes: { start: 1, type: null } },
  listItem: { content: "paragraph block*" },
  taskList: { group: "block list", content: "taskItem+" },
  taskItem: { content: "paragraph block*", attributes: { checked: false } },
  table: { group: "block", content: "tableRow+", tableRole: "table" },
  tableRow: { content: "(tableCell | tableHeader)*", tableRole: "row" },
  tableCell: { content: "block+", tableRole: "cell", attributes: CELL },
  tableHeader: { content: "block+", tableRole: "header_cell", attributes: CELL },
  horizontalRule: { group: "block" },
  /** `tableId` names a smart table; a view of it shows here. */
  kivdataBlock: {
    group: "block",
    attributes: { tableId: "", viewId: null, title: DEFAULT_TABLE_TITLE, maxHeight: DEFAULT_TABLE_HEIGHT },
  },
  kivwhiteboard: { group: "block", attributes: { canvasId: "", title: "" } },
  /** A page of its own in a frame: a stored file, or in old documents an address. */
  htmlBlock: {
    group: "block",
    attributes: { fileId: "", src: "", title: DEFAULT_HTML_TITLE, height: DEFAULT_HTML_HEIGHT },
  },
  mathematicsBlock: { group: "block", attributes: { latex: "" } },
  youtube: { group: "block", attributes: { src: null, width: 640, height: 480 } },
  hardBreak: { group: "inline", inline: true },
  /** A stored picture has a `fileId` and no `src`; its address is asked for when it is drawn. */
  image: {
    group: "inline",
    inline: true,
    attributes: { src: null, fileId: null, alt: null, title: null, width: null, height: null },
  },
  emoji: { group: "inline", inline: true, attributes: { name: "" } },
  mathematics: { group: "inline", inline: true, attributes: { latex: "", display: false } },
  /** What old documents call `mathematics`. */
  math: { group: "inline", inline: true, attributes: { latex: "" } },
} as const satisfies Record<string, NodeRule>;

/** Stored documents also call them "strong" and "em"; an editor only knows these. The first stands outermost. */
export const MARKS = {
  link: { attributes: { href: null } },
  textStyle: { attributes: { color: null } },
  bold: {},
  italic: {},
  strike: {},
  underline: {},
  code: {},
  highlight: { attributes: { color: null } },
} as const satisfies Record<string, MarkRule>;

export type NodeName = keyof typeof NODES;

/**
 * Nodes that may have a `blockId`, null by default: comments, links and whoever writes from outside name blocks by it.
 * It is given to the blocks at the top of a document and to pictures.
 */
export const WITH_BLOCK_ID: readonly string[] = Object.entries(NODES)
  .filter(([name, { group }]: [string, NodeRule]) => name === "image" || group?.startsWith("block"))
  .map(([name]) => name);

export const EMPTY_DOCUMENT: DocumentNode = { type: "doc", content: [] };

/** The part of the shared document in which the text stands. */
export const SHARED_BODY = "body";

/** How texts name a stored file: this, then its id. */
export const ASSET_PREFIX = "norvane-file://asset/";
