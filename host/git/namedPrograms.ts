import { lstat } from "node:fs/promises";
import { basename, dirname, join, relative } from "node:path";
import { isInside, lstatNow, statNow } from "../core/files.ts";
import { listInside, readInside } from "../files/inside.ts";
import { namedByGit, settingsIn } from "../processes/histories.ts";

interface Named {
  place: string;
  /** The program's path from the top of its working tree. */
  way: string;
}

/**
 * Hooks and scripts that git runs by itself, and settings that it or a shell reads, lie among files that a command may
 * change. They are sealed, but the folder around them can be moved, and another tree can belong to the same history. So
 * whatever stands in such a place afterwards is what stood there before, or is the same as what another tree has there.
 */
export function rememberPrograms(folders: readonly string[], histories: readonly string[]) {
  const rootOf = (place: string) => folders.find((folder) => place !== folder && isInside(folder, place));
  const namedFor = (marks: readonly string[]): Named[] => [
    ...marks
      .filter((mark) => basename(mark) === ".git")
      .flatMap((mark) =>
        namedByGit(dirname(mark)).map((place) => ({ place, way: relative(dirname(mark), place) })),
      ),
    ...settings.map((place) => ({ place, way: place })),
  ];
  // where they lie is known before: afterwards a link could lead elsewhere
  const settings = settingsIn(folders);
  const before = namedFor(histories).map((named) => ({ ...named, number: numberOf(named.place) }));
  const known = new Set(before.flatMap(({ number }) => number || []));

  /** The programs that came since. */
  return async (marks: readonly string[]): Promise<{ root: string; place: string }[]> => {
    const brought = new Array<{ root: string; place: string }>();
    for (const { place, way } of namedFor(marks)) {
      const root = rootOf(place);
      if (!root || !lstatNow(place) || known.has(numberOf(place))) continue;
      const own = before.filter((one) => one.way === way && one.number && numberOf(one.place) === one.number);
      const areSame = own.map((one) => isSame(root, place, rootOf(one.place), one.place).catch(() => false));
      if (!(await Promise.all(areSame)).includes(true)) brought.push({ root, place });
    }
    return brought;
  };
}

function numberOf(place: string): string {
  const found = statNow(place);
  return found ? `${found.dev} ${found.ino}` : "";
}

/** Whether all that lies at a place lies at the other one, too. */
async function isSame(
  root: string,
  place: string,
  ownRoot: string | undefined,
  own: string,
): Promise<boolean> {
  if (!ownRoot) return false;
  if (!(await lstat(place)).isDirectory())
    return (await readInside(root, place)).equals(await readInside(ownRoot, own));
  for (const { name } of await listInside(root, place))
    if (!(await isSame(root, join(place, name), ownRoot, join(own, name)))) return false;
  return true;
}
