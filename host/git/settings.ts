/** One of git's settings, with whom it comes from: "local" and "worktree" ones lie in the repository. */
export interface Setting {
  scope: string;
  /** Section and name in small letters; what stands between them as it was written. */
  key: string;
  value: string;
}

export const LIST_SETTINGS = ["config", "--list", "-z", "--show-scope", "--includes"];

export function parseSettings(output: Buffer): Setting[] {
  const parts = String(output).split("\0");
  const settings: Setting[] = [];
  for (let at = 0; at + 1 < parts.length; at += 2) {
    const [scope = "", entry = ""] = parts.slice(at, at + 2);
    const end = entry.indexOf("\n");
    // without a value it is switched on
    settings.push({
      scope,
      key: end < 0 ? entry : entry.slice(0, end),
      value: end < 0 ? "true" : entry.slice(end + 1),
    });
  }
  return settings;
}

export const isOfRepository = ({ scope }: Setting) => scope === "local" || scope === "worktree";

/** Git's settings in its environment come after all others, and stand in no list of processes. */
export function asEnvironment(settings: readonly [key: string, value: string][]): Record<string, string> {
  const pairs = settings.flatMap(([key, value], at) => [
    [`GIT_CONFIG_KEY_${at}`, key],
    [`GIT_CONFIG_VALUE_${at}`, value],
  ]);
  return { GIT_CONFIG_COUNT: String(settings.length), ...Object.fromEntries(pairs) };
}

/**
 * Settings without the filters that the repository brings along; one that the person has under the same name stays
 * theirs.
 */
export function withoutFilters(settings: readonly Setting[]): [key: string, value: string][] {
  const names = settings
    .filter(isOfRepository)
    .flatMap(({ key }) => /^filter\.(.+)\.[a-z]+$/s.exec(key)?.[1] ?? []);
  return [...new Set(names)].flatMap((name) =>
    Object.entries({ clean: "", smudge: "", process: "", required: "false" }).map(
      ([what, none]): [string, string] => {
        const key = `filter.${name}.${what}`;
        const own = settings.findLast((setting) => setting.key === key && !isOfRepository(setting));
        return [key, own?.value ?? none];
      },
    ),
  );
}

/** Newer versions of git know hooks in their settings, too: one switch for each name, and one for each event. */
export function withoutHooks(settings: readonly Setting[]): [key: string, value: string][] {
  const names = settings.flatMap(({ key }) => /^hook\.(.+)\.[a-z]+$/s.exec(key)?.[1] ?? []);
  return [...new Set([...names, ...HOOKS_OF_ACTIONS])].map((name) => [`hook.${name}.enabled`, "false"]);
}

/** The hooks that looking and Norvane's own actions could start. */
export const HOOKS_OF_ACTIONS = ["post-checkout", "post-index-change", "reference-transaction"];
