import { isRecord, text } from "#src/bridge/values.ts";
import { isAgentSessionId } from "./sessionIds.ts";

/** A terminal that a person or an agent opened. */
export interface TerminalSessionEntry {
  id: string;
  /** The scope of the terminal's tab, which only older records call a space. */
  spaceId: string;
  title: string;
  createdAt: number;
  source: "user" | "agent";
  status: "active" | "closed";
  closedAt?: number;
  cwd?: string;
  /** The workspace for which the terminal works. */
  executionSpaceId?: string;
}

export type SessionsBySpace = Readonly<Record<string, readonly TerminalSessionEntry[]>>;

const KEPT_CLOSED_MS = 24 * 60 * 60_000;
const KEPT_CLOSED = 50;

/** What storage holds, also from before terminals had a scope; nothing where that can't be read. */
export function readSessions(stored: unknown): SessionsBySpace | undefined {
  const byScope = isRecord(stored) ? (stored["sessionsBySpace"] ?? stored["sessions"]) : undefined;
  if (!isRecord(byScope)) return undefined;
  const scopes = Object.entries(byScope).filter(([, list]) => Array.isArray(list)) as [string, unknown[]][];
  return Object.fromEntries(
    scopes.map(([scope, list]) => [
      scope,
      pruneClosedTerminalSessions(list.filter(isRecord).map((entry) => readEntry(scope, entry))),
    ]),
  );
}

function readEntry(scope: string, entry: Record<string, unknown>): TerminalSessionEntry {
  const { createdAt, closedAt, cwd, executionSpaceId } = entry;
  const id = String(entry["id"] ?? "");
  const began = Number(createdAt) || 0;
  const isClosed = entry["status"] === "closed";
  return {
    id,
    spaceId: text(entry["spaceId"]) ?? text(entry["projectId"]) ?? scope,
    title: text(entry["title"]) ?? "",
    createdAt: began,
    source: entry["source"] === "agent" || isAgentSessionId(id) ? "agent" : "user",
    status: isClosed ? "closed" : "active",
    ...(isClosed && { closedAt: Number(closedAt) || began }),
    ...(typeof cwd === "string" && { cwd }),
    ...(typeof executionSpaceId === "string" && { executionSpaceId }),
  };
}

type Closable = Pick<TerminalSessionEntry, "status" | "closedAt" | "createdAt">;

const endOf = ({ closedAt, createdAt }: Closable) => closedAt ?? createdAt;

/** Open sessions stay; of the closed ones those of the last day, and not too many. */
function pruneClosedTerminalSessions<Session extends Closable>(
  sessions: readonly Session[],
  now = Date.now(),
): readonly Session[] {
  const kept = sessions.filter((one) => one.status !== "closed" || now - endOf(one) < KEPT_CLOSED_MS);
  const closed = kept.filter(({ status }) => status === "closed");
  if (closed.length <= KEPT_CLOSED) return kept;
  const newest = closed.toSorted((one, other) => endOf(other) - endOf(one)).slice(0, KEPT_CLOSED);
  return [...kept.filter(({ status }) => status !== "closed"), ...newest];
}
