import { LanguageDescription, LanguageSupport, StreamLanguage } from "@codemirror/language";
import { languages } from "@codemirror/language-data";
import { createLogger } from "#src/services/log.ts";
import { resolveCodeLanguage } from "#src/files/codeLanguage.ts";
import { fileNameOf } from "#src/services/paths.ts";

const log = createLogger("CodeEditor");

/** Colours, indentation and folding for a file; each language loads with the first file that needs it. */
export async function loadLanguage(fileName: string): Promise<LanguageSupport | undefined> {
  const language = resolveCodeLanguage(fileName);
  try {
    if (isOwn(language)) return await (own[language] ??= loadOwn(language));
    const found =
      LanguageDescription.matchFilename(languages, fileNameOf(fileName)) ??
      LanguageDescription.matchLanguageName(languages, NAMES[language] ?? language, false);
    return await found?.load();
  } catch (error) {
    log.warn(`no colours for ${language}:`, error);
    return undefined;
  }
}

const own: Partial<Record<OwnLanguage, Promise<LanguageSupport>>> = {};

async function loadOwn(language: OwnLanguage): Promise<LanguageSupport> {
  const { OWN_LANGUAGES } = await import("./ownLanguages.ts");
  return new LanguageSupport(StreamLanguage.define(OWN_LANGUAGES[language]));
}

export type OwnLanguage = "graphql" | "elixir" | "hcl" | "bat" | "restructuredtext";

const isOwn = (language: string): language is OwnLanguage =>
  ["graphql", "elixir", "hcl", "bat", "restructuredtext"].includes(language);

/** Names of languages where the package has others. */
const NAMES: Partial<Record<string, string>> = {
  ini: "Properties files",
  bash: "Shell",
  cpp: "C++",
  csharp: "C#",
  fsharp: "F#",
  "objective-c": "Objective-C",
};

/** Whether people write sentences in a language, which go on in the next line. */
export const isProse = (language: string): boolean =>
  ["markdown", "restructuredtext", "plaintext"].includes(language);
