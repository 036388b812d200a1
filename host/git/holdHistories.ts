import { existsSync } from "node:fs";
import { join } from "node:path";
import { isInside } from "../core/files.ts";
import { readInside, removeInside, writeInside } from "../files/inside.ts";
import { COMMON } from "../processes/histories.ts";

/** Says that a history lies where it lies, which changes nothing for git. */
const HERE = ".\n";

interface StandIn {
  commands: number;
  /** Written once: what takes the place of a file loses the seals that are on it. */
  written: Promise<unknown>;
}

const held = new Map<string, StandIn>();

/**
 * Keeps boxed commands from creating settings for git: what isn't there can't be sealed, so something lies wherever git
 * would look for further ones while they are at work. The answer ends that.
 */
export async function holdHistories(
  folders: readonly string[],
  histories: readonly string[],
): Promise<() => Promise<void>> {
  const missing = histories.map(async (git) => {
    const root = folders.find((folder) => isInside(folder, git));
    return root ? (await findMissing(root, git)).map((standIn) => ({ root, ...standIn })) : [];
  });
  const places = (await Promise.all(missing)).flat();
  const standIns = places.map(({ root, place, content }) => {
    const known = held.get(place);
    // where the person can't write, their agent can't either
    const written =
      known?.written ?? (existsSync(place) || writeInside(root, place, content).catch(() => undefined));
    const standIn = known ?? { commands: 0, written: Promise.resolve(written) };
    standIn.commands++;
    held.set(place, standIn);
    return standIn;
  });
  await Promise.all(standIns.map(({ written }) => written));
  return async () => {
    for (const [index, { root, place }] of places.entries()) {
      if (--standIns[index]!.commands > 0) continue;
      held.delete(place);
      await removeInside(root, place).catch(() => undefined);
    }
  };
}

async function findMissing(root: string, git: string): Promise<{ place: string; content: string }[]> {
  if (!existsSync(join(git, "HEAD"))) return [];
  const read = (name: string) => readInside(root, join(git, name)).then(String, () => null);
  const isMissing = (name: string) => held.has(join(git, name)) || !existsSync(join(git, name));
  const [common, config] = await Promise.all([read(COMMON), read("config")]);
  // a crash may have left one
  const isLinked = common !== null && common !== HERE;
  // of a linked working tree, the settings that count lie elsewhere
  const hasOwn = isLinked || /worktreeconfig/i.test(config ?? "");
  return [
    { name: COMMON, content: HERE, isWanted: !isLinked },
    { name: "config", content: "", isWanted: !isLinked && isMissing("config") },
    { name: "config.worktree", content: "", isWanted: hasOwn && isMissing("config.worktree") },
  ].flatMap(({ name, content, isWanted }) => (isWanted ? [{ place: join(git, name), content }] : []));
}
