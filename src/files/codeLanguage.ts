/*
 * Finds a file's language in two tables: first by its whole name, then by its last ending. Both
 * tables are written in small letters, as the name is lowered before it is looked up.
 */
import { fileNameOf } from "#src/services/paths.ts";

/** The language in which a file is written, by its name; "plaintext" for all others. */
export function resolveCodeLanguage(fileName: string): string {
  const name = fileNameOf(fileName).toLowerCase();
  const known = BY_NAME[name];
  if (known) return known;
  // Stands before the endings, so that ".env.local" is "ini" although "local" is no known ending.
  if (name.startsWith(".env")) return "ini";
  // Only what follows the last dot counts: "a.test.ts" gives "ts". A name without a dot, or with
  // one at its end, gives nothing and falls through to "plaintext".
  const ending = /\.([^.]+)$/.exec(name)?.[1];
  return (ending && BY_ENDING.get(ending)) || "plaintext";
}

const BY_NAME: Partial<Record<string, string>> = {
  dockerfile: "dockerfile",
  containerfile: "dockerfile",
  gemfile: "ruby",
  rakefile: "ruby",
  podfile: "ruby",
  jenkinsfile: "java",
  ".bashrc": "shell",
  ".bash_profile": "shell",
  ".profile": "shell",
  ".zshrc": "shell",
  ".zprofile": "shell",
  ".gitconfig": "ini",
  ".gitmodules": "ini",
  ".editorconfig": "ini",
  ".npmrc": "ini",
  ".babelrc": "json",
  ".eslintrc": "json",
  ".prettierrc": "json",
};

const ENDINGS: Record<string, string> = {
  javascript: "js jsx mjs cjs",
  typescript: "ts tsx mts cts",
  json: "json jsonc json5",
  css: "css",
  scss: "scss sass",
  less: "less",
  html: "html htm vue svelte",
  xml: "xml plist svg",
  markdown: "md markdown",
  restructuredtext: "rst",
  python: "py pyi",
  go: "go",
  java: "java",
  cpp: "c cpp cc cxx h hpp",
  csharp: "cs",
  fsharp: "fs",
  ruby: "rb",
  php: "php",
  rust: "rs",
  kotlin: "kt kts",
  scala: "scala",
  swift: "swift",
  "objective-c": "m",
  lua: "lua",
  r: "r",
  julia: "jl",
  elixir: "ex exs",
  erlang: "erl",
  yaml: "yaml yml",
  ini: "toml ini cfg conf",
  sql: "sql",
  graphql: "graphql gql",
  shell: "sh bash zsh fish",
  bat: "bat cmd",
  powershell: "ps1",
  protobuf: "proto",
  hcl: "tf hcl",
  dockerfile: "dockerfile",
};

/**
 * Turns the table round for the lookup: "ts tsx mts cts" under "typescript" becomes four entries.
 * An ending listed under two languages would go to the later one.
 */
const BY_ENDING = new Map(
  Object.entries(ENDINGS).flatMap(([language, endings]) =>
    endings.split(" ").map((ending) => [ending, language] as const),
  ),
);

/** The endings of code files, with their dots. */
export const codeEndings = (): string[] => [...BY_ENDING.keys()].map((ending) => `.${ending}`);
