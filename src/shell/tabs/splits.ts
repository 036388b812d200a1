import { isRecord } from "#src/bridge/values.ts";

/** Tabs that show side by side: a tab, or a row or column of such parts with the share of each. */
export type SplitNode = SplitTab | SplitGroup;

export interface SplitTab {
  tabKey: string;
}

export interface SplitGroup {
  direction: "horizontal" | "vertical";
  children: readonly SplitNode[];
  /** One for each child; together they are 1. */
  sizes: readonly number[];
}

export type SplitSide = "left" | "right" | "top" | "bottom";

/** More panes than that leave no room to work in any of them. */
export const MAX_SPLIT_TABS = 3;

export const isSplitGroup = (node: SplitNode): node is SplitGroup => "children" in node;

/** From left to right and from top to bottom. */
export const splitTabKeys = (node: SplitNode): string[] =>
  isSplitGroup(node) ? node.children.flatMap(splitTabKeys) : [node.tabKey];

/** Puts the tab beside another one: into its row or column where that has the direction, else into a new one. */
export function insertBeside(node: SplitNode, besideKey: string, tabKey: string, side: SplitSide): SplitNode {
  const direction = side === "left" || side === "right" ? "horizontal" : "vertical";
  const isBefore = side === "left" || side === "top";
  const tab = { tabKey };
  if (!isSplitGroup(node)) {
    if (node.tabKey !== besideKey) return node;
    return evenGroup(direction, isBefore ? [tab, node] : [node, tab]);
  }
  const place = node.children.findIndex((child) => !isSplitGroup(child) && child.tabKey === besideKey);
  if (place >= 0 && node.direction === direction)
    return evenGroup(direction, node.children.toSpliced(isBefore ? place : place + 1, 0, tab));
  return { ...node, children: node.children.map((child) => insertBeside(child, besideKey, tabKey, side)) };
}

const evenGroup = (direction: SplitGroup["direction"], children: SplitNode[]): SplitGroup => ({
  direction,
  children,
  sizes: children.map(() => 1 / children.length),
});

/** What remains of it; what stood beside a lost tab takes its room. */
export function keepTabs(node: SplitNode, isKept: (tabKey: string) => boolean): SplitNode | undefined {
  if (!isSplitGroup(node)) return isKept(node.tabKey) ? node : undefined;
  const children = node.children.map((child) => keepTabs(child, isKept));
  if (children.every((child, index) => child === node.children[index])) return node;
  const sizes = node.sizes.filter((_, index) => children[index]);
  const kept = children.filter((child) => child !== undefined);
  return kept.length < 2 ? kept[0] : { ...node, children: kept, sizes: shares(sizes, kept.length) };
}

export function renameTab(node: SplitNode, oldKey: string, newKey: string): SplitNode {
  if (isSplitGroup(node))
    return { ...node, children: node.children.map((child) => renameTab(child, oldKey, newKey)) };
  return node.tabKey === oldKey ? { tabKey: newKey } : node;
}

/** Gives the row or column that begins at `path`, the places of the children that lead there, other sizes. */
export function resize(node: SplitNode, path: readonly number[], sizes: readonly number[]): SplitNode {
  if (!isSplitGroup(node)) return node;
  const [place, ...rest] = path;
  if (place === undefined) return { ...node, sizes: shares(sizes, node.children.length) };
  const child = node.children[place];
  return child ? { ...node, children: node.children.with(place, resize(child, rest, sizes)) } : node;
}

/** The splits of a scope from the storage: no tab stands in them twice, and none has too many. */
export function readSplits(value: unknown): SplitNode[] {
  const seen = new Set<string>();
  return (Array.isArray(value) ? value : []).flatMap((stored) => {
    const split = readSplit(stored);
    let room = MAX_SPLIT_TABS;
    if (!split || !isSplitGroup(split)) return [];
    const kept = keepTabs(split, (key) => !seen.has(key) && room-- > 0 && Boolean(seen.add(key)));
    return kept && isSplitGroup(kept) ? kept : [];
  });
}

/** A split from the storage; nothing of one that can't be shown, whose tabs then stand alone. */
export function readSplit(value: unknown): SplitNode | undefined {
  if (!isRecord(value)) return undefined;
  const { tabKey, direction, children, sizes } = value;
  if (typeof tabKey === "string") return { tabKey };
  const nodes = Array.isArray(children) ? children.map(readSplit).filter((node) => node !== undefined) : [];
  if (nodes.length < 2) return nodes[0];
  return {
    direction: direction === "vertical" ? "vertical" : "horizontal",
    children: nodes,
    sizes: shares(Array.isArray(sizes) ? sizes : [], nodes.length),
  };
}

/** As many shares as there are parts, together 1; equal ones where the given sizes are no sizes. */
function shares(sizes: readonly unknown[], count: number): number[] {
  const total = sizes.reduce<number>(
    (sum, size) => sum + (typeof size === "number" && size > 0 ? size : NaN),
    0,
  );
  return sizes.length === count && Number.isFinite(total)
    ? sizes.map((size) => Number(size) / total)
    : Array.from({ length: count }, () => 1 / count);
}
