/**
 * Notes as many reports have them: "[^1]" in the text, and somewhere "[^1]: where that comes from". A document has no such
 * notes, so that they stand below the text as a numbered list, and their numbers in it.
 */
export function takeFootnotes(lines: readonly string[]): { lines: string[]; notes: string[] } {
  if (!lines.some((line) => NOTE.test(line))) return { lines: [...lines], notes: [] };
  const texts = new Map<string, string[]>();
  const rest: string[] = [];
  let fence = "";
  let note: string[] | undefined;
  for (const line of lines) {
    const [, signs = ""] = /^ {0,3}(`{3,}|~{3,})/.exec(line) ?? [];
    if (fence ? line.trim().startsWith(fence) : signs) fence = fence ? "" : signs;
    const [, name, text = ""] = (!fence && !signs && NOTE.exec(line)) || [];
    if (name && !texts.has(name)) texts.set(name, (note = [text.trim()]));
    else if (note && /^( {2,}|\t)\s*\S/.test(line)) note.push(line.trim());
    // below a note, a blank line counts only where the text above needs one
    else if (!note || line.trim() || rest.at(-1)?.trim()) {
      if (line.trim()) note = undefined;
      // code keeps what only looks like a note
      rest.push(fence || signs ? `${CODE}${line}` : line);
    }
  }
  const numbers = new Map<string, number>();
  const numberOf = (name: string) => numbers.get(name) ?? numbers.set(name, numbers.size + 1).get(name)!;
  const numbered = rest.map((line) =>
    line.startsWith(CODE)
      ? line.slice(CODE.length)
      : line.replace(REFERENCE, (whole, code?: string, name = "") =>
          code || !texts.has(name) ? whole : `\\[${numberOf(name)}\\]`,
        ),
  );
  for (const name of texts.keys()) numberOf(name);
  const notes = [...numbers].map(([name, number]) => `${number}. ${texts.get(name)!.join(" ")}`);
  return { lines: numbered, notes };
}

const NOTE = /^ {0,3}\[\^([^\]\s]+)\]:[ \t]*(.*)$/;
const REFERENCE = /(`[^`]*`)|(?<!\\)\[\^([^\]\s]+)\]/g;
const CODE = "\0";
