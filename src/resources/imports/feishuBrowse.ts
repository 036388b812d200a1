/*
 * Keeps what somebody has opened and chosen in a zustand store, a new one for each call of
 * createFeishuBrowse. Data comes in through load, which fetches a place's children and a bitable's
 * tables; choices go through toggle and toggleTable, which both end in choose. The selection holds
 * keys of tables and documents, so choosing a bitable means choosing its known tables. Sets and
 * maps are replaced rather than changed, so that subscribers notice. findLoaded searches only what
 * is already in the store.
 */
import { createStore } from "zustand/vanilla";
import type { FeishuTable } from "#protocol/api/feishu.ts";
import { messageOf } from "#src/bridge/values.ts";
import type { ById } from "#src/services/byId.ts";
import type { FeishuApi } from "./feishuApi.ts";
import {
  documentKey,
  type FeishuBrowseNode,
  feishuSelectionState,
  importable,
  normalizeFeishuBrowseNode,
  type NodeNames,
  tableKey,
} from "./feishuNodes.ts";

export interface FeishuBrowseState {
  /** What each opened place holds, by its node's id. */
  children: ById<FeishuBrowseNode[]>;
  /** The tables by the tokens of their bitables. */
  tables: ById<FeishuTable[]>;
  loading: ReadonlySet<string>;
  /** Keys of the chosen tables and documents. */
  selection: ReadonlySet<string>;
  /**
   * Names by selection key, and those of bitables under `app:` and their token. They stay when a
   * choice is undone.
   */
  names: ById<string>;
  error: string;
}

export const DRIVE_ROOT = "drive-root";
export const WIKI_ROOT = "wiki-root";

type Api = Pick<
  FeishuApi,
  | "getFeishuDriveRoot"
  | "listFeishuDriveFolder"
  | "listFeishuWikiSpaces"
  | "listFeishuWikiNodes"
  | "listFeishuBitableTables"
>;

interface BrowseTexts {
  names: NodeNames;
  noDrive: string;
}

/** What somebody has opened and chosen in their Feishu, as long as they look through it. */
export function createFeishuBrowse(organizationId: string, api: Api, texts: BrowseTexts) {
  const store = createStore<FeishuBrowseState>()(() => ({
    children: {},
    tables: {},
    loading: new Set(),
    selection: new Set(),
    names: {},
    error: "",
  }));
  const { getState: get, setState: set } = store;
  // Kept after the first good answer, so later loads of the root ask only for the folder; a
  // missing token is asked for again.
  let driveToken: string | undefined;
  const fail = (error: unknown) => set({ error: messageOf(error) });

  const browse = {
    store,

    /** What lies in a place; nothing twice, and never two questions about one. What failed is asked for again. */
    async load(node: Pick<FeishuBrowseNode, "id"> & Partial<FeishuBrowseNode>): Promise<void> {
      const { id } = node;
      const isBitable = node.import_kind === "bitable" && Boolean(node.token);
      const lacksTables = isBitable && !get().tables[node.token!];
      // An empty list is truthy and so counts as loaded. A bitable with children but without
      // tables, as after a failed request, goes on to fetch the tables alone.
      if (get().loading.has(id) || (get().children[id] && !lacksTables)) return;
      set({ loading: new Set(get().loading).add(id) });
      try {
        // each counts by itself: what one can't tell, the other may
        await Promise.all([
          get().children[id] ?? childrenOf(node).then((found) => keepChildren(id, found), fail),
          lacksTables && loadTables(node as FeishuBrowseNode).catch(fail),
        ]);
      } finally {
        // Copied from the state of this moment, not from before the awaits, as other places may
        // have begun or ended loading since.
        const loading = new Set(get().loading);
        loading.delete(id);
        set({ loading });
      }
    },

    toggleTable(app_token: string, { table_id, name }: FeishuTable) {
      const key = tableKey({ app_token, table_id });
      choose([key], !get().selection.has(key), { [key]: name });
    },

    /** Documents, and of bitables all tables, which are asked for first where nobody knows them yet. */
    async toggle(targets: readonly FeishuBrowseNode[]): Promise<void> {
      const { selection, tables } = get();
      // All targets go the same way: unless everything is checked, everything gets chosen. With
      // tables a and b known and only a chosen, the state is "indeterminate", so b is added; the
      // next toggle removes both.
      const isChosen = feishuSelectionState(selection, targets, tables) !== "checked";
      // The loop below takes a bitable's tables from the store, so they are fetched first. A
      // failed request doesn't reject here but sets `error`, and that bitable then adds no keys.
      if (isChosen)
        await Promise.all(
          targets.filter(({ import_kind }) => import_kind === "bitable").map((node) => browse.load(node)),
        );
      for (const { import_kind, token, name } of targets) {
        if (import_kind === "docx") choose([documentKey(token!)], isChosen, { [documentKey(token!)]: name });
        else {
          const known = get().tables[token!] ?? [];
          const named = known.map((table): [string, string] => [
            tableKey({ app_token: token!, table_id: table.table_id }),
            table.name,
          ]);
          choose(
            named.map(([key]) => key),
            isChosen,
            Object.fromEntries(named),
          );
        }
      }
    },

    clearError: () => set({ error: "" }),
  };
  return browse;

  function choose(keys: readonly string[], isChosen: boolean, names: Record<string, string>) {
    const selection = new Set(get().selection);
    for (const key of keys)
      if (isChosen) selection.add(key);
      else selection.delete(key);
    set({ selection, names: { ...get().names, ...names } });
  }

  async function childrenOf(node: Pick<FeishuBrowseNode, "id"> & Partial<FeishuBrowseNode>) {
    const { id, node_kind, folder_token, space_id, node_token, has_child } = node;
    if (id === DRIVE_ROOT) {
      if (!driveToken) {
        const root = (await api.getFeishuDriveRoot(organizationId)) as {
          folder_token?: string;
          token?: string;
        };
        // An empty folder_token also falls through to `token`, which `??` would not allow.
        driveToken = root.folder_token || root.token;
      }
      if (!driveToken) throw new Error(texts.noDrive);
      return (await api.listFeishuDriveFolder(organizationId, driveToken)).items;
    }
    if (id === WIKI_ROOT) return (await api.listFeishuWikiSpaces(organizationId)).items;
    if (node_kind === "folder" && folder_token)
      return (await api.listFeishuDriveFolder(organizationId, folder_token)).items;
    if (node_kind === "wiki_space" && space_id)
      return (await api.listFeishuWikiNodes(organizationId, space_id)).items;
    if (has_child && space_id && node_token)
      return (await api.listFeishuWikiNodes(organizationId, space_id, node_token)).items;
    // A node that fits no case above gets an empty list without a request; once stored, it marks
    // the place as loaded.
    return [];
  }

  function keepChildren(id: string, items: readonly unknown[]) {
    // An entry that can't be read gives undefined, which `?? []` turns into nothing in the
    // flattened list.
    const found = items.flatMap((item) => normalizeFeishuBrowseNode(item, texts.names) ?? []);
    set({ children: { ...get().children, [id]: found } });
  }

  async function loadTables({ token, name }: FeishuBrowseNode) {
    const found = await api.listFeishuBitableTables(organizationId, token!);
    // A name that merely repeats the table's id is left out, so it can't replace a better one
    // already known.
    const names = Object.fromEntries(
      found
        .filter((table) => table.name !== table.table_id)
        .map((table) => [tableKey({ app_token: token!, table_id: table.table_id }), table.name]),
    );
    const own = name && name !== token ? { [`app:${token}`]: name } : {};
    // Merges into the state of this moment, as toggle may load several bitables at once and none
    // may drop the tables of another.
    set(({ tables, names: known }) => ({
      tables: { ...tables, [token!]: found },
      names: { ...known, ...names, ...own },
    }));
  }
}

export type FeishuBrowse = ReturnType<typeof createFeishuBrowse>;

/** Everything found so far that can be imported and has these words in its name. */
export function findLoaded({ children }: FeishuBrowseState, words: string): FeishuBrowseNode[] {
  const wanted = words.trim().toLowerCase();
  // Keyed by token, so a node that lies in two opened places is found once. Blank words match
  // everything importable, as each name includes the empty string.
  const found = new Map<string, FeishuBrowseNode>();
  for (const nodes of Object.values(children))
    for (const node of importable(nodes))
      if (node.name.toLowerCase().includes(wanted)) found.set(node.token!, node);
  return [...found.values()];
}
