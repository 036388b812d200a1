import { isRecord } from "#src/bridge/values.ts";

/**
 * What shows side by side, as tabs, editors or terminals do: one of them, or a row or column of such parts with the
 * share of each.
 */
export type SplitNode = SplitPart | SplitGroup;

interface SplitPart {
  key: string;
}

export interface SplitGroup {
  direction: "horizontal" | "vertical";
  children: readonly SplitNode[];
  /** The shares of the children; together they are 1. */
  sizes: readonly number[];
}

export type SplitSide = "left" | "right" | "top" | "bottom";

export const isSplitGroup = (node: SplitNode): node is SplitGroup => "children" in node;

/** The parts of a split from left to right and from top to bottom. */
export const splitKeys = (node: SplitNode): string[] =>
  isSplitGroup(node) ? node.children.flatMap(splitKeys) : [node.key];

/** How many parts stand beside each other where most do. */
export const columnsOf = (node: SplitNode): number => {
  if (!isSplitGroup(node)) return 1;
  const columns = node.children.map(columnsOf);
  return node.direction === "vertical" ? Math.max(...columns) : columns.reduce((sum, count) => sum + count);
};

/** Puts a part beside another one: into its row or column where that has the direction, else into a new one. */
export function insertBeside(node: SplitNode, besideKey: string, key: string, side: SplitSide): SplitNode {
  const direction = side === "left" || side === "right" ? "horizontal" : "vertical";
  const isBefore = side === "left" || side === "top";
  const part = { key };
  if (!isSplitGroup(node)) {
    if (node.key !== besideKey) return node;
    return evenGroup(direction, isBefore ? [part, node] : [node, part]);
  }
  const place = node.children.findIndex((child) => !isSplitGroup(child) && child.key === besideKey);
  if (place >= 0 && node.direction === direction)
    return evenGroup(direction, node.children.toSpliced(isBefore ? place : place + 1, 0, part));
  return { ...node, children: node.children.map((child) => insertBeside(child, besideKey, key, side)) };
}

/** Puts a part along a whole side of all others. */
export function insertAlong(node: SplitNode, key: string, side: SplitSide): SplitNode {
  const direction = side === "left" || side === "right" ? "horizontal" : "vertical";
  const others = isSplitGroup(node) && node.direction === direction ? node.children : [node];
  return evenGroup(
    direction,
    side === "left" || side === "top" ? [{ key }, ...others] : [...others, { key }],
  );
}

const evenGroup = (direction: SplitGroup["direction"], children: SplitNode[]): SplitGroup => ({
  direction,
  children,
  sizes: evenSizes(children.length),
});

/** What remains of a split window when parts of it are lost; what stood beside such a part takes its room. */
export function keepParts(node: SplitNode, isKept: (key: string) => boolean): SplitNode | undefined {
  if (!isSplitGroup(node)) return isKept(node.key) ? node : undefined;
  const children = node.children.map((child) => keepParts(child, isKept));
  if (children.every((child, index) => child === node.children[index])) return node;
  const sizes = node.sizes.filter((_, index) => children[index]);
  const kept = children.filter((child) => child !== undefined);
  return kept.length < 2 ? kept[0] : { ...node, children: kept, sizes: shares(sizes, kept.length) };
}

export function renamePart(node: SplitNode, oldKey: string, newKey: string): SplitNode {
  if (isSplitGroup(node))
    return { ...node, children: node.children.map((child) => renamePart(child, oldKey, newKey)) };
  return node.key === oldKey ? { key: newKey } : node;
}

/** Gives the row or column that begins at `path`, the places of the children that lead there, other sizes. */
export function resize(node: SplitNode, path: readonly number[], sizes: readonly number[]): SplitNode {
  if (!isSplitGroup(node)) return node;
  const [place, ...rest] = path;
  if (place === undefined) return { ...node, sizes: shares(sizes, node.children.length) };
  const child = node.children[place];
  return child ? { ...node, children: node.children.with(place, resize(child, rest, sizes)) } : node;
}

/** Gives all parts of each row and column the same room. */
export const evenOut = (node: SplitNode): SplitNode =>
  isSplitGroup(node) ? evenGroup(node.direction, node.children.map(evenOut)) : node;

/** Several splits from the storage: nothing stands in them twice, and none has more than the most parts. */
export function readSplits(value: unknown, most: number): SplitNode[] {
  const seen = new Set<string>();
  return (Array.isArray(value) ? value : []).flatMap((stored) => {
    const split = readSplit(stored);
    let room = most;
    if (!split || !isSplitGroup(split)) return [];
    const kept = keepParts(split, (key) => !seen.has(key) && room-- > 0 && Boolean(seen.add(key)));
    return kept && isSplitGroup(kept) ? kept : [];
  });
}

/** A split from the storage; nothing of one that can't be shown, whose parts then stand alone. */
export function readSplit(value: unknown): SplitNode | undefined {
  if (!isRecord(value)) return undefined;
  const { key, direction, children, sizes } = value;
  if (typeof key === "string") return { key };
  const nodes = Array.isArray(children) ? children.map(readSplit).filter((node) => node !== undefined) : [];
  if (nodes.length < 2) return nodes[0];
  return {
    direction: direction === "vertical" ? "vertical" : "horizontal",
    children: nodes,
    sizes: shares(Array.isArray(sizes) ? sizes : [], nodes.length),
  };
}

/** The shares of the parts, as many as there are, together 1; equal ones where the given sizes are no sizes. */
function shares(sizes: readonly unknown[], count: number): number[] {
  const total = sizes.reduce<number>(
    (sum, size) => sum + (typeof size === "number" && size > 0 ? size : NaN),
    0,
  );
  return sizes.length === count && Number.isFinite(total)
    ? sizes.map((size) => Number(size) / total)
    : evenSizes(count);
}

const evenSizes = (count: number): number[] => Array.from({ length: count }, () => 1 / count);
