// How texts are written down while a language is filled in:
//
//   @auth:loginForm.labels        opens a group
//   password = Mot de passe       a text in it; a key without a text is left for later
//   !code = Numéro                this text goes without the words of terms.json
//   # ...                         a remark
//
// In a text \n stands for a line break, ␣ for a blank at its beginning or end, and ∅ alone for a text that
// stays empty.

export interface Line {
  /** The text's namespace and key: "auth:loginForm.labels.password". */
  id: string;
  text: string;
  isFreeOfTerms: boolean;
}

export function parseLines(content: string): Line[] {
  const found: Line[] = [];
  let group = "";
  for (const [at, line] of content.split(/\r?\n/).entries()) {
    if (/^(#|\s*$)/.test(line)) continue;
    if (line.startsWith("@")) {
      group = line.slice(1).trim();
      continue;
    }
    const [, mark, name = "", text] = /^(!?)(\S+) =(?: (.*?))?\s*$/.exec(line) ?? fail(at, line);
    if (text) found.push({ id: fullKey(group, name), text: unescapeText(text), isFreeOfTerms: mark === "!" });
  }
  return found;
}

export function escapeText(text: string): string {
  return text === "" ? "∅" : text.replaceAll("\n", "\\n").replace(/^ | $/g, "␣");
}

function unescapeText(text: string): string {
  return text === "∅" ? "" : text.replaceAll("\\n", "\n").replaceAll("␣", " ");
}

function fullKey(group: string, name: string): string {
  if (name.includes(":")) return name;
  return group.endsWith(":") ? group + name : `${group}.${name}`;
}

function fail(at: number, line: string): never {
  throw new Error(`Line ${at + 1} is not "key = text": ${line}`);
}
