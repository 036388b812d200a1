/*
 * Turns raw Feishu listings into typed nodes and defines the string keys by which tables and
 * documents are selected. One set of such keys is the whole selection: the tree asks how much of a
 * group it covers, and the dialog turns it back into lists for the import. The functions keep no
 * state, but they depend on both key forms staying distinguishable.
 */
import type {
  FeishuDocumentChoice,
  FeishuListedNode,
  FeishuTable,
  FeishuTableChoice,
} from "#protocol/api/feishu.ts";
import { text } from "#src/bridge/values.ts";
import type { ById } from "#src/services/byId.ts";

/** A folder, wiki, page or table of somebody's Feishu. */
export type FeishuBrowseNode = FeishuListedNode;

/** What a node is called that has no name of its own. */
export type NodeNames = Readonly<Record<"bitable" | "docx" | "folder" | "wiki_space" | "wiki_node", string>>;

/**
 * Only a missing id rejects an entry. Other unusable fields turn into null, false or a fallback,
 * so one odd field doesn't hide the node.
 */
export function normalizeFeishuBrowseNode(raw: unknown, names: NodeNames): FeishuBrowseNode | undefined {
  if (typeof raw !== "object" || raw === null) return undefined;
  const node = raw as Record<string, unknown>;
  const id = String(node["id"] ?? "").trim();
  if (!id) return undefined;
  const textOrNull = (name: string) => text(node[name]) || null;
  const kind = node["import_kind"];
  // An unknown kind becomes null: the node is still listed, but `importable` leaves it out.
  const import_kind = kind === "bitable" || kind === "docx" ? kind : null;
  const node_kind = text(node["node_kind"]) ?? "";
  const isPlace = node_kind === "folder" || node_kind === "wiki_space";
  // The import kind decides the fallback name before the node kind does. A nameless folder gets
  // `names.folder`; a nameless node of unknown kind gets `names.wiki_node`.
  return {
    id,
    name: text(node["name"])?.trim() || names[import_kind ?? (isPlace ? node_kind : "wiki_node")],
    node_kind,
    selectable: node["selectable"] === true,
    expandable: node["expandable"] === true,
    token: textOrNull("token"),
    import_kind,
    folder_token: textOrNull("folder_token"),
    space_id: textOrNull("space_id"),
    node_token: textOrNull("node_token"),
    has_child: typeof node["has_child"] === "boolean" ? node["has_child"] : null,
  };
}

export const tableKey = ({ app_token, table_id }: FeishuTableChoice) => `${app_token}:${table_id}`;
/** The key of a document. That of a table has no slash. */
export const documentKey = (token: string) => `docx/${token}`;

/**
 * Accepts exactly one colon and no slash: "a:b" gives app "a" and table "b", while "docx/x" gives
 * undefined.
 */
export function parseTableKey(key: string): FeishuTableChoice | undefined {
  const [, app_token, table_id] = /^([^:/]+):([^:/]+)$/.exec(key) ?? [];
  return app_token && table_id ? { app_token, table_id } : undefined;
}

const tokenOfDocumentKey = (key: string) =>
  key.startsWith(documentKey("")) ? key.slice(documentKey("").length) : undefined;

export type SelectionState = "checked" | "unchecked" | "indeterminate";

/** Those of these nodes that can be imported themselves. */
export const importable = (nodes: readonly FeishuBrowseNode[] = []) =>
  nodes.filter((node) => node.import_kind !== null && node.selectable && node.token !== null);

/** How much of these is chosen; of a bitable whose tables aren't known yet, perhaps some. */
export function feishuSelectionState(
  selection: ReadonlySet<string>,
  targets: readonly Pick<FeishuBrowseNode, "import_kind" | "token">[],
  tables: ById<readonly FeishuTable[]>,
): SelectionState {
  // `token!` relies on targets that have passed through `importable`, which drops null tokens.
  const states = targets.map(({ import_kind, token }): SelectionState => {
    if (import_kind === "docx") return selection.has(documentKey(token!)) ? "checked" : "unchecked";
    const known = tables[token!];
    const isOfApp = (key: string) => key.startsWith(`${token}:`);
    if (!known) return [...selection].some(isOfApp) ? "indeterminate" : "unchecked";
    const chosen = known.filter(({ table_id }) => selection.has(tableKey({ app_token: token!, table_id })));
    // This has to precede the comparison of lengths, or an app without tables would count as
    // checked, 0 being equal to 0.
    if (chosen.length === 0) return "unchecked";
    return chosen.length === known.length ? "checked" : "indeterminate";
  });
  // One checked and one unchecked target give "indeterminate"; no targets at all give "unchecked".
  const [first = "unchecked"] = states;
  return states.every((state) => state === first) ? first : "indeterminate";
}

/** What was chosen, by the names under which it was found. */
export function choicesOf(selection: ReadonlySet<string>, names: ById<string>) {
  const tables: FeishuTableChoice[] = [];
  const documents: FeishuDocumentChoice[] = [];
  for (const key of selection) {
    // A key fits at most one of the two forms, and one that fits neither is passed over.
    const [table, doc_token] = [parseTableKey(key), tokenOfDocumentKey(key)];
    if (table) tables.push({ ...table, name: names[key] });
    else if (doc_token) documents.push({ doc_token, name: names[key] });
  }
  return { tables, documents };
}
