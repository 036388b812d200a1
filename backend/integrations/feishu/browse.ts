/*
 * Reads what a person can choose from in Feishu: drive folders, wiki spaces with their nodes, and
 * the tables of a bitable. Each listing walks through all pages of the client and gathers them
 * into one array before it returns, so a failure on a late page loses the whole list. Drive and
 * wiki entries are brought into one node shape, in which `kindOf` decides what can be imported.
 */
import type { FeishuImportKind, FeishuListedNode, FeishuTable } from "#protocol/api/feishu.ts";
import { path } from "#protocol/api/path.ts";
import type { FeishuClient } from "./client.ts";

interface DriveFile {
  token: string;
  name: string;
  type: string;
  shortcut_info?: { target_type: string; target_token: string };
}

interface WikiNode {
  node_token: string;
  obj_token: string;
  obj_type: string;
  has_child?: boolean;
  title?: string;
}

export async function driveRoot(client: FeishuClient): Promise<string> {
  return (await client.get<{ token: string }>("/drive/explorer/v2/root_folder/meta")).token;
}

export async function driveFolder(client: FeishuClient, folder_token: string): Promise<FeishuListedNode[]> {
  const items: FeishuListedNode[] = [];
  const query = { folder_token, page_size: 200 };
  // A page may come without `files`; it then counts as empty and the walk goes on.
  for await (const { files = [] } of client.pages<{ files?: DriveFile[] }>("/drive/v1/files", query))
    items.push(...files.map(nodeOfFile));
  return items;
}

export async function wikiSpaces(client: FeishuClient): Promise<FeishuListedNode[]> {
  type Page = { items?: { space_id: string; name: string }[] };
  const nodes: FeishuListedNode[] = [];
  for await (const { items = [] } of client.pages<Page>("/wiki/v2/spaces", { page_size: 50 }))
    for (const { space_id, name } of items)
      nodes.push({ ...NODE, id: space_id, name, node_kind: "wiki_space", expandable: true, space_id });
  return nodes;
}

export async function wikiNodes(
  client: FeishuClient,
  space_id: string,
  parent_node_token: string | undefined,
): Promise<FeishuListedNode[]> {
  const nodes: FeishuListedNode[] = [];
  const query = { page_size: 50, parent_node_token };
  const address = path`/wiki/v2/spaces/${space_id}/nodes`;
  for await (const { items = [] } of client.pages<{ items?: WikiNode[] }>(address, query))
    for (const { node_token, obj_token, obj_type, has_child = false, title = "" } of items) {
      const import_kind = kindOf(obj_type);
      // The node's place in the wiki and the document behind it have different tokens: `id` and
      // `node_token` name the place, `token` the document. A bitable can be opened even without
      // child nodes, because it has tables.
      nodes.push({
        id: node_token,
        name: title,
        node_kind: "wiki_node",
        selectable: import_kind !== null,
        expandable: has_child || import_kind === "bitable",
        token: obj_token,
        import_kind,
        folder_token: null,
        space_id,
        node_token,
        has_child,
      });
    }
  return nodes;
}

export async function bitableTables(client: FeishuClient, appToken: string): Promise<FeishuTable[]> {
  const tables: FeishuTable[] = [];
  const address = path`/bitable/v1/apps/${appToken}/tables`;
  for await (const { items = [] } of client.pages<{ items?: FeishuTable[] }>(address, { page_size: 100 }))
    tables.push(...items.map(({ table_id, name }) => ({ table_id, name })));
  return tables;
}

/**
 * Spread first, so that what an entry knows replaces these defaults. `id`, `name`, `node_kind` and
 * `expandable` have none and must be given each time.
 */
const NODE = {
  selectable: false,
  token: null,
  import_kind: null,
  folder_token: null,
  space_id: null,
  node_token: null,
  has_child: null,
};

/**
 * A shortcut keeps its own id but takes type and token from its target. Shortcut "s1" to folder
 * "f1" becomes an expandable node with id "s1" and folder_token "f1", so opening it lists the real
 * folder.
 */
function nodeOfFile({ token: id, name, type: ownType, shortcut_info }: DriveFile): FeishuListedNode {
  const [type, token] = shortcut_info
    ? [shortcut_info.target_type, shortcut_info.target_token]
    : [ownType, id];
  const import_kind = kindOf(type);
  return {
    ...NODE,
    id,
    name,
    node_kind: type,
    selectable: import_kind !== null,
    expandable: type === "folder" || import_kind === "bitable",
    token,
    import_kind,
    folder_token: type === "folder" ? token : null,
  };
}

/**
 * Any other type, such as "sheet", gives null: the entry is still listed but cannot be selected.
 */
const kindOf = (type: string): FeishuImportKind | null =>
  type === "bitable" || type === "docx" ? type : null;
