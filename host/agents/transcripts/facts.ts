import type { StoredMessage } from "#protocol/agent/messages.ts";
import type { RunState } from "#protocol/api/chat.ts";

/** A line of a session's file. Later ones hold over earlier ones. */
export type Line =
  /** A message of this computer, for the backend to hear of. */
  | { message: StoredMessage }
  | { removed: string }
  | { run: RunState }
  /** A message as the backend has it. */
  | { known: StoredMessage }
  /** The backend has taken this in. Null: it has changed otherwise, too. */
  | { sent: string; revision: number | null };

/** Stands for the state of the run among what waits to be sent. */
export const RUN = "run";

/** What the lines of a session's file come to. */
export interface Facts {
  messages: Map<string, StoredMessage>;
  /**
   * What the backend lacks, by what it concerns. Each new change is a new object, so that a late answer to the last one
   * isn't taken for it.
   */
  unsent: Map<string, object>;
  run: RunState | null;
  /** The revision of the backend, with everything that came from here; null when something else has changed there. */
  revision: number | null;
}

export function factsOf(lines: Iterable<Line>): Facts {
  const facts: Facts = { messages: new Map(), unsent: new Map(), run: null, revision: 0 };
  for (const line of lines) apply(facts, line);
  return facts;
}

/** Changes `facts` themselves: a long conversation has thousands of lines. */
export function apply(facts: Facts, line: Line): void {
  const { messages, unsent } = facts;
  if ("message" in line) {
    messages.set(line.message.id, line.message);
    unsent.set(line.message.id, {});
  } else if ("known" in line) messages.set(line.known.id, line.known);
  else if ("removed" in line) {
    messages.delete(line.removed);
    unsent.set(line.removed, {});
  } else if ("run" in line) {
    facts.run = line.run;
    unsent.set(RUN, {});
  } else {
    unsent.delete(line.sent);
    facts.revision = line.revision;
  }
}

/** The backend's state of a session as lines, and what it lacks from here, at its place or the end. */
export function linesAnew(
  { messages, unsent, run }: Facts,
  known: StoredMessage[],
  revision: number,
): Line[] {
  const changed = [...unsent.keys()].filter((id) => id !== RUN);
  return [
    ...known.map((message) => ({ known: message })),
    { sent: "", revision },
    ...(run ? [{ run }, ...(unsent.has(RUN) ? [] : [{ sent: RUN, revision }])] : []),
    ...changed.flatMap((id) => messages.get(id) ?? []).map((message) => ({ message })),
    ...changed.filter((id) => !messages.has(id)).map((id) => ({ removed: id })),
  ];
}
