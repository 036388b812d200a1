export type ChangeSection = "staged" | "unstaged";

/** What is chosen among the changes, to do something with all of it at once. */
export interface ChangeSelection {
  /** The keys of the selected files. Each names its section, too: a file may stand in both. */
  selectedKeys: ReadonlySet<string>;
  /** Where a range begins. */
  anchorKey: string | null;
}

export const NOTHING_SELECTED: ChangeSelection = { selectedKeys: new Set(), anchorKey: null };

export const changeKey = (section: ChangeSection, path: string) => `${section}:${path}`;

export interface ChangeChoice {
  mode: "replace" | "toggle" | "range";
  section: ChangeSection;
  path: string;
  /** All paths that the section shows, from top to bottom. */
  orderedPaths: readonly string[];
}

export function reduceChangeSelection(
  { selectedKeys, anchorKey }: ChangeSelection,
  { mode, section, path, orderedPaths }: ChangeChoice,
): ChangeSelection {
  const key = changeKey(section, path);
  if (mode === "toggle") {
    const next = new Set(selectedKeys);
    if (!next.delete(key)) next.add(key);
    return { selectedKeys: next, anchorKey: key };
  }
  const places = [anchorKey, key].map((end) =>
    orderedPaths.findIndex((other) => changeKey(section, other) === end),
  );
  // an anchor in the other section isn't found in this one
  if (mode === "replace" || places.includes(-1)) return { selectedKeys: new Set([key]), anchorKey: key };
  const [first, last] = places.toSorted((one, other) => one - other) as [number, number];
  const chosen = orderedPaths.slice(first, last + 1).map((other) => changeKey(section, other));
  return { selectedKeys: new Set(chosen), anchorKey };
}
