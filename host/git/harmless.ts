import { execFile } from "node:child_process";

interface Setting {
  key: string;
  value: string;
}

/** None of these names a program, or leads to other settings. */
const HARMLESS =
  /^(core\.(repositoryformatversion|filemode|bare|logallrefupdates|ignorecase|precomposeunicode|symlinks|autocrlf|eol)|user\.(name|email)|extensions\.(objectformat|refstorage)|remote\..+\.(url|pushurl|fetch|tagopt)|branch\..+\.(remote|merge|rebase)|submodule\..+\.(url|active))$/s;

/**
 * Of the settings of a repository, as the text of a file, what may have been written by anybody. Whatever else git knows,
 * or will know one day, is left out.
 */
export async function readHarmless(settings: string | Buffer): Promise<{ text: string; isWhole: boolean }> {
  const all = await readSettings(settings);
  const harmless = all?.filter(({ key, value }) => HARMLESS.test(key) && !/\p{Cc}/u.test(key + value)) ?? [];
  return { text: harmless.map(asText).join(""), isWhole: harmless.length === all?.length };
}

/** Nothing where git itself can't read them. */
async function readSettings(text: string | Buffer): Promise<Setting[] | null> {
  const args = ["config", "--file", "-", "--null", "--list"];
  const output = await new Promise<string | null>((resolve) => {
    const options = { cwd: "/", env: { PATH: process.env.PATH } };
    const reading = execFile("git", args, options, (error, found) => resolve(error ? null : found));
    reading.stdin?.on("error", () => undefined);
    reading.stdin?.end(text);
  });
  return (
    output
      ?.split("\0")
      .filter(Boolean)
      .map((entry) => {
        const end = entry.indexOf("\n");
        // without a value it is switched on
        return end < 0
          ? { key: entry, value: "true" }
          : { key: entry.slice(0, end), value: entry.slice(end + 1) };
      }) ?? null
  );
}

function asText({ key, value }: Setting): string {
  const [first, last] = [key.indexOf("."), key.lastIndexOf(".")];
  const within = first < last ? ` ${JSON.stringify(key.slice(first + 1, last))}` : "";
  return `[${key.slice(0, first)}${within}]\n\t${key.slice(last + 1)} = ${JSON.stringify(value)}\n`;
}
