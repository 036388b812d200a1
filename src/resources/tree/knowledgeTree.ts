import type { ContextItem, KnowledgeTreeNode } from "#protocol/api/resource.ts";
import { accounts } from "#src/services/accountsPort.ts";

/** How deep pages may lie below each other, as the server takes no deeper ones. */
const MAX_TREE_DEPTH = 4;

export interface TreeRow {
  node: KnowledgeTreeNode;
  /** How deep the page lies; 0 at the top. */
  depth: number;
  parent: KnowledgeTreeNode | null;
}

/** The rows that can be seen while these nodes are open. */
export function visibleRows(
  nodes: readonly KnowledgeTreeNode[],
  expanded: ReadonlySet<string>,
  parent: KnowledgeTreeNode | null = null,
  depth = 0,
): TreeRow[] {
  return nodes.flatMap((node) => [
    { node, depth, parent },
    ...(expanded.has(node.id) ? visibleRows(node.children ?? [], expanded, node, depth + 1) : []),
  ]);
}

export const canHaveChildren = (depth: number) => depth + 1 < MAX_TREE_DEPTH;

/** How many levels a page takes with all that stands below it. */
const heightOf = ({ children = [] }: KnowledgeTreeNode): number => 1 + Math.max(0, ...children.map(heightOf));

const holds = ({ id, children = [] }: KnowledgeTreeNode, wanted: string): boolean =>
  id === wanted || children.some((child) => holds(child, wanted));

export function findNodeByContextItemId(
  nodes: readonly KnowledgeTreeNode[],
  id: string,
): KnowledgeTreeNode | undefined {
  for (const node of nodes) {
    const found = node.id === id ? node : findNodeByContextItemId(node.children ?? [], id);
    if (found) return found;
  }
  return undefined;
}

/** Whether the thing with this id may go below the target. One from elsewhere the server judges. */
export function canNestKnowledgeItem(
  dragged: { id: string; node: KnowledgeTreeNode | undefined },
  { node: target, depth }: TreeRow,
): boolean {
  if (dragged.id === target.id || !canHaveChildren(depth)) return false;
  if (!dragged.node) return true;
  return !holds(dragged.node, target.id) && depth + 1 + heightOf(dragged.node) <= MAX_TREE_DEPTH;
}

export type DropZone = "before" | "after" | "nest";

/** `ratio` says how far down in the row the pointer is. Only siblings change their order. */
export function resolveDropZone(ratio: number, isSibling: boolean, mayNest: boolean): DropZone | undefined {
  if (!isSibling) return mayNest ? "nest" : undefined;
  const edge = mayNest ? 0.25 : 0.5;
  if (ratio < edge) return "before";
  return mayNest && ratio <= 1 - edge ? "nest" : "after";
}

/** The new order of the siblings; nothing when it stays the old one. */
export function reorderSiblingIds(
  ids: readonly string[],
  draggedId: string,
  targetId: string,
  position: "before" | "after",
): string[] | undefined {
  const others = ids.filter((id) => id !== draggedId);
  const at = others.indexOf(targetId);
  if (at < 0 || draggedId === targetId) return undefined;
  return others.toSpliced(position === "before" ? at : at + 1, 0, draggedId);
}

/** A page as lists know it. The tree holds only what its person owns. */
export function treeNodeToContextItem(node: KnowledgeTreeNode, organization_id: string): ContextItem {
  return {
    id: node.context_item_id,
    item_type: node.node_type,
    resource_id: node.resource_id,
    title: node.title,
    preview: "",
    organization_id,
    space_id: node.space_id,
    collection_id: node.collection_id,
    parent_id: null,
    metadata: node.icon ? { icon: node.icon } : {},
    status: "",
    is_archived: false,
    is_pinned: node.is_pinned,
    pinned_at: null,
    order: node.order,
    created_at: node.updated_at,
    updated_at: node.updated_at,
    last_visited_at: null,
    can_move: true,
    created_by: null,
    owner: null,
    owner_id: accounts().userId() ?? "",
    current_user_role: "manager",
  };
}
