import { execFile } from "node:child_process";

export interface OwnSetting {
  key: string;
  value: string;
}

/** Settings that name no program, and lead to no other ones. */
const HARMLESS = new RegExp(
  `^(${[
    "core\\.(repositoryformatversion|filemode|bare|logallrefupdates|ignorecase|precomposeunicode|symlinks|autocrlf|eol)",
    "core\\.(abbrev|quotepath|longpaths|sparsecheckout|sparsecheckoutcone)",
    "extensions\\.(objectformat|refstorage)",
    "user\\.(name|email|signingkey)",
    "(commit|tag)\\.gpgsign",
    "remote\\..+\\.(url|pushurl|fetch|tagopt|prune|gh-resolved)",
    "branch\\..+\\.(remote|pushremote|merge|rebase|description|vscode-merge-base|github-pr-owner-number)",
    "submodule\\.(active|.+\\.(url|active))",
    "pull\\.(rebase|ff)",
    "push\\.(default|autosetupremote|followtags)",
    "fetch\\.(prune|prunetags)",
    "rebase\\.(autostash|autosquash|updaterefs)",
    "lfs\\.repositoryformatversion",
  ].join("|")})$`,
  "s",
);

/**
 * Of the settings of a repository, as the text of a file, what may have been written by anybody, and what `isKnown`. All
 * else that git knows, or will know one day, is left out.
 */
export async function readHarmless(
  settings: string | Buffer,
  isKnown: (setting: OwnSetting) => boolean = () => false,
): Promise<{ text: string; isWhole: boolean }> {
  const all = await readSettings(settings);
  const isHarmless = ({ key, value }: OwnSetting) => HARMLESS.test(key) && !/\p{Cc}/u.test(key + value);
  const harmless = all?.filter((setting) => isHarmless(setting) || isKnown(setting)) ?? [];
  return { text: harmless.map(asText).join(""), isWhole: harmless.length === all?.length };
}

/** Reads settings; nothing where git itself can't. */
export async function readSettings(text: string | Buffer): Promise<OwnSetting[] | null> {
  const args = ["config", "--file", "-", "--null", "--list"];
  const output = await new Promise<string | null>((resolve) => {
    const options = { cwd: "/", env: { PATH: process.env.PATH } };
    const reading = execFile("git", args, options, (error, found) => resolve(error ? null : found));
    reading.stdin?.on("error", () => undefined);
    reading.stdin?.end(text);
  });
  const entries = output?.split("\0").filter(Boolean) ?? null;
  return (
    entries?.map((entry) => {
      const end = entry.indexOf("\n");
      // without a value it is switched on
      return end < 0
        ? { key: entry, value: "true" }
        : { key: entry.slice(0, end), value: entry.slice(end + 1) };
    }) ?? null
  );
}

function asText({ key, value }: OwnSetting): string {
  const [first, last] = [key.indexOf("."), key.lastIndexOf(".")];
  const within = first < last ? ` "${escaped(key.slice(first + 1, last))}"` : "";
  return `[${key.slice(0, first)}${within}]\n\t${key.slice(last + 1)} = "${escaped(value)}"\n`;
}

const SIGNS: Record<string, string> = { "\n": "\\n", "\t": "\\t", "\b": "\\b" };
const escaped = (text: string) => text.replace(/["\\\n\t\b]/g, (sign) => SIGNS[sign] ?? `\\${sign}`);
