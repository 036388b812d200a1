/*
 * Draws a person's Feishu as a tree of nested lists with checkboxes. Two fixed roots lead to nodes
 * that render their loaded children recursively, and a bitable also shows its tables as rows. The
 * components hold no state: what is loaded and selected comes from the browse state, what is open
 * comes from `expanded`, and clicks go back through `onToggle` and the browse object. A change
 * therefore appears once the owner renders again with new props.
 */
import { ChevronRight, File, FileText, Folder, Library as Wiki, Table2 } from "lucide-react";
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import type { FeishuTable } from "#protocol/api/feishu.ts";
import { Checkbox } from "#src/ui/choice.tsx";
import { cx } from "#src/ui/className.ts";
import { Spinner } from "#src/ui/progress.tsx";
import { DRIVE_ROOT, type FeishuBrowse, type FeishuBrowseState, WIKI_ROOT } from "./feishuBrowse.ts";
import { type FeishuBrowseNode, feishuSelectionState, importable, tableKey } from "./feishuNodes.ts";

/**
 * Handed down unchanged through all levels. `state` has to be the current state of `browse`: the
 * tree reads from the one and acts on the other.
 */
export interface TreeProps {
  browse: FeishuBrowse;
  state: FeishuBrowseState;
  expanded: ReadonlySet<string>;
  onToggle: (node: BrowsePlace) => void;
  isBusy: boolean;
}

/** Something that can be opened in the tree. */
export type BrowsePlace = Pick<FeishuBrowseNode, "id" | "name"> & Partial<FeishuBrowseNode>;

const BASE_PX = 12;
const STEP_PX = 14;
/**
 * Depth 0 is indented by 12 px, depth 2 by 12 + 14 * 2 = 40 px.
 */
const indent = (depth: number) => ({ paddingInlineStart: BASE_PX + STEP_PX * depth });

/** A person's Feishu: their files, and the wikis they may read. */
export function FeishuBrowseTree(props: TreeProps) {
  const { t } = useTranslation("context");
  // The roots aren't listed by Feishu but made here. Without an `import_kind` they get no checkbox
  // of their own, though their children can be selected together.
  const roots: BrowsePlace[] = [
    { id: DRIVE_ROOT, name: t("feishu.drive", "云空间"), expandable: true },
    { id: WIKI_ROOT, name: t("feishu.wiki", "知识库"), expandable: true, node_kind: "wiki_space" },
  ];
  return (
    <ul aria-label={t("home.assetBrowser.feishu", "飞书")}>
      {roots.map((root) => (
        <TreeNode key={root.id} {...props} node={root} depth={0} />
      ))}
    </ul>
  );
}

/** A node with everything below it that is open. */
export function TreeNode({ node, depth, ...tree }: TreeProps & { node: BrowsePlace; depth: number }) {
  const { t } = useTranslation("context");
  const { browse, state, expanded, onToggle, isBusy } = tree;
  const { id, name, expandable = false, import_kind, token } = node;
  const isOpen = expanded.has(id);
  const isLoading = state.loading.has(id);
  // The fallback makes "not loaded yet" look like "empty". The note about an empty place therefore
  // also asks whether `state.children[id]` exists.
  const children = state.children[id] ?? [];
  const direct = importable(children);
  // The cast holds for listed nodes only. A root is partial and has no `import_kind`, so it yields
  // an empty list without being cast.
  const own = import_kind ? importable([node as FeishuBrowseNode]) : [];
  // Covers the direct children only. What lies deeper has its own select-all box once its folder
  // is open.
  const shown = feishuSelectionState(state.selection, direct, state.tables);
  // A node can have two checkboxes: one for itself if it can be imported, and one for its direct
  // children while it is open. Both are locked during loading, when the group they stand for may
  // still change. A bitable shows its table rows only while loading or once its tables are known,
  // so a failed load leaves no spinner behind.
  return (
    <li>
      <Row depth={depth}>
        <button
          type="button"
          aria-expanded={expandable ? isOpen : undefined}
          aria-label={name}
          disabled={!expandable}
          onClick={() => onToggle(node)}
          className="flex size-5 shrink-0 items-center justify-center rounded-control text-muted hover:bg-hover disabled:invisible"
        >
          {isLoading ? (
            <Spinner size={14} />
          ) : (
            <ChevronRight size={14} aria-hidden className={cx(isOpen && "rotate-90")} />
          )}
        </button>
        {own.length > 0 && (
          <Checkbox
            aria-label={name}
            checked={checkedBy(feishuSelectionState(state.selection, own, state.tables))}
            disabled={isBusy || isLoading}
            onCheckedChange={() => void browse.toggle(own)}
          />
        )}
        <NodeIcon {...node} />
        <span
          title={name}
          className={cx("min-w-0 flex-1 truncate", !expandable && own.length === 0 && "text-muted")}
        >
          {name}
        </span>
        {isOpen && direct.length > 0 && (
          <Checkbox
            checked={checkedBy(shown)}
            disabled={isBusy || isLoading}
            onCheckedChange={() => void browse.toggle(direct)}
            className="shrink-0 text-sm text-muted"
          >
            {shown === "checked"
              ? t("home.assetBrowser.feishuBrowseDeselectDirect", "取消全选")
              : t("home.assetBrowser.feishuBrowseSelectDirect", "全选")}
          </Checkbox>
        )}
      </Row>
      {isOpen && (
        <ul>
          {/* where they couldn't be read, the dialog says why, and the next opening asks again */}
          {import_kind === "bitable" && token && (isLoading || state.tables[token]) && (
            <TableRows {...tree} appToken={token} tables={state.tables[token]} depth={depth + 1} />
          )}
          {children.map((child) => (
            <TreeNode key={child.id} {...tree} node={child} depth={depth + 1} />
          ))}
          {children.length === 0 && state.children[id] && import_kind !== "bitable" && !isLoading && (
            <li>
              <Row depth={depth + 1}>
                <span className="pl-6 text-muted">{t("feishu.emptyPlace", "没有内容")}</span>
              </Row>
            </li>
          )}
        </ul>
      )}
    </li>
  );
}

/**
 * The checkbox takes a boolean or "indeterminate", so the other two states become true and false.
 */
const checkedBy = (state: ReturnType<typeof feishuSelectionState>) =>
  state === "indeterminate" ? state : state === "checked";

interface TableRowsProps extends TreeProps {
  appToken: string;
  /** The tables; undefined while nobody knows them. */
  tables: readonly FeishuTable[] | undefined;
  depth: number;
}

/**
 * Undefined tables mean loading and show a spinner; an empty list is a known result and shows a
 * dash. Keeping the two apart prevents an app without tables from seeming to load forever.
 */
function TableRows({ browse, state, isBusy, appToken, tables, depth }: TableRowsProps) {
  const { t } = useTranslation("context");
  if (!tables)
    return (
      <li>
        <Row depth={depth}>
          <Spinner size={14} />
          <span className="text-muted">
            {t("home.assetBrowser.feishuBrowseLoadingTables", "正在加载数据表…")}
          </span>
        </Row>
      </li>
    );
  if (tables.length === 0)
    return (
      <li>
        <Row depth={depth}>
          <span className="pl-6 text-muted">—</span>
        </Row>
      </li>
    );
  // Each row reads the same keys from which the bitable's own checkbox is worked out: ticking two
  // of three tables makes that box indeterminate, and the third makes it checked.
  return tables.map((table) => (
    <li key={table.table_id}>
      <Row depth={depth}>
        <span className="w-5 shrink-0" />
        <Checkbox
          aria-label={table.name}
          checked={state.selection.has(tableKey({ app_token: appToken, table_id: table.table_id }))}
          disabled={isBusy}
          onCheckedChange={() => browse.toggleTable(appToken, table)}
        />
        <Table2 size={16} aria-hidden className="shrink-0 text-muted" />
        <span title={table.name} className="min-w-0 flex-1 truncate">
          {table.name}
        </span>
        <span className="shrink-0 text-xs text-faint">
          {t("home.assetBrowser.feishuBrowseTableKind", "数据表")}
        </span>
      </Row>
    </li>
  ));
}

function Row({ depth, children }: { depth: number; children: ReactNode }) {
  return (
    <div style={indent(depth)} className="flex h-7 items-center gap-2 rounded-control pr-2 hover:bg-hover">
      {children}
    </div>
  );
}

/**
 * What can be imported decides before where it lies: a wiki page that holds a bitable gets the
 * table icon, not the page icon. The drive root has no `node_kind`, so it is recognized by its id.
 */
function NodeIcon({ id, import_kind, node_kind }: BrowsePlace) {
  const Icon =
    import_kind === "bitable"
      ? Table2
      : import_kind === "docx" || node_kind === "wiki_node"
        ? FileText
        : node_kind === "wiki_space"
          ? Wiki
          : node_kind === "folder" || id === DRIVE_ROOT
            ? Folder
            : File;
  return <Icon size={16} aria-hidden className="shrink-0 text-muted" />;
}
