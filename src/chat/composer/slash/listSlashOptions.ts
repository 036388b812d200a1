import type { SlashOption } from "#src/chat/runtime/slashCommands.ts";

export interface Typed {
  /** Where the command's "/" stands in the text. */
  at: number;
  /** What stands behind that, up to the caret. */
  query: string;
}

/** The command that somebody is typing at the caret. A path has more than one "/". */
export function slashAt(text: string, caret: number): Typed | null {
  const [whole, query] = /(?<!\S)\/([^\s/]*)$/.exec(text.slice(0, caret)) ?? [];
  return whole === undefined ? null : { at: caret - whole.length, query: query! };
}

/** The commands that fit what was typed, the best first; all by their names for no query. */
export function listSlashOptions(commands: readonly SlashOption[], query: string): SlashOption[] {
  const sought = query.trim().toLowerCase();
  return commands
    .flatMap((command) => {
      const score = command.isOff ? null : scoreSlashOption(command, sought);
      return score === null ? [] : [{ command, score }];
    })
    .sort((one, other) => one.score - other.score || one.command.token.localeCompare(other.command.token))
    .map(({ command }) => command);
}

/** From how many letters on a command is also found within a name: fewer stand in half of all names. */
const SHORTEST_WITHIN = 3;

function scoreSlashOption({ token, label, terms = [] }: SlashOption, sought: string): number | null {
  const [slug, name] = [token.slice(1).toLowerCase(), label.trim().toLowerCase()];
  if (!sought || slug === sought) return 0;
  if (slug.startsWith(sought)) return 1;
  if (name.startsWith(sought) || slug.split("-").some((part) => part.startsWith(sought))) return 2;
  if (sought.length < SHORTEST_WITHIN) return null;
  if (slug.includes(sought) || name.includes(sought)) return 3;
  return terms.some((term) => term.toLowerCase().includes(sought)) ? 4 : null;
}

export interface Span {
  start: number;
  end: number;
}

/** Where commands stand in a text. */
export function tokensIn(text: string, commands: readonly SlashOption[]): Span[] {
  const tokens = new Set(commands.flatMap(({ token, isOff }) => (isOff ? [] : token)));
  return [...text.matchAll(/(?<!\S)\/\S+/g)]
    .filter(([token]) => tokens.has(token))
    .map(({ 0: token, index }) => ({ start: index, end: index + token.length }));
}

/** What a key takes away that would leave half a command; null where it does what it always does. */
export function tokenToRemove(
  spans: readonly Span[],
  { start, end }: Span,
  key: "Backspace" | "Delete",
): Span | null {
  if (start !== end) {
    const cut = spans.filter((span) => span.end > start && span.start < end);
    if (cut.length === 0) return null;
    return {
      start: Math.min(start, ...cut.map((span) => span.start)),
      end: Math.max(end, ...cut.map((span) => span.end)),
    };
  }
  const isAt = (span: Span) =>
    key === "Backspace" ? span.start < start && span.end >= start : span.start <= start && span.end > start;
  return spans.find(isAt) ?? null;
}
