import { createHash } from "node:crypto";
import type { LeftReason } from "#protocol/agent/timeline.ts";
import type { ResourceType } from "#protocol/api/resource.ts";
import { planTakeBack, standingSteps } from "#protocol/takeBack.ts";
import { isAtLeast, roleOn, standingOn } from "../access/roles.ts";
import type { Backend } from "../core/backend.ts";
import type { Database } from "../core/database.ts";
import type {
  Actor,
  AgentRun,
  RecordImpact,
  ResourceFacts,
  ResourceKind,
  ResourcePlace,
} from "../core/resourceDesk.ts";

/** What an agent did to one piece of a document or deck: a block, a slide. Null where there was or is none. */
export interface AgentStep {
  piece: string;
  before: string | null;
  after: string | null;
  /** The piece behind which it stood before; null at the top. */
  behind?: string | null;
}

/** A piece that goes back to what it was; null: it goes. */
export interface PieceBack {
  piece: string;
  /** The piece as it is now. */
  from: string | null;
  to: string | null;
  behind: string | null;
}

/** How the documents or decks of an area are read and written piece by piece. */
export interface Pieces {
  read(id: string): ReadonlyMap<string, string>;
  /** All at once. Those that are no longer as they were stay so: somebody may be writing in them. */
  write(who: Actor, id: string, pieces: readonly PieceBack[]): Promise<void>;
  /**
   * A piece as it is now, without what made `after` of `before`; undefined where somebody else has changed the same part
   * of it since.
   */
  without?(before: string, after: string, now: string): string | undefined;
}

/** The resource itself, as a piece: an agent that makes one adds it. */
const WHOLE = "";
const THERE = "there";

export const AGENT_STEP_MIGRATIONS = [
  `CREATE TABLE agent_steps (
    id INTEGER PRIMARY KEY,
    organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    resource_type TEXT NOT NULL,
    resource_id TEXT NOT NULL,
    run_id TEXT NOT NULL,
    piece TEXT NOT NULL,
    before TEXT,
    after_hash TEXT,
    behind TEXT
  ) STRICT;
  CREATE INDEX agent_steps_by_run ON agent_steps (run_id);
  CREATE INDEX agent_steps_by_organization ON agent_steps (organization_id);
  CREATE INDEX agent_steps_by_resource ON agent_steps (resource_type, resource_id);`,
  // unknown of older steps
  "ALTER TABLE agent_steps ADD COLUMN after TEXT;",
];

interface StepRow {
  id: number;
  resource_id: string;
  piece: string;
  before: string | null;
  after: string | null;
  after_hash: string | null;
  behind: string | null;
}

type Resource = Pick<ResourcePlace, "type" | "id" | "organization_id">;

/** Notes an agent's steps. To be called within the transaction that stores what it did. */
export function noteSteps(
  db: Database,
  run: AgentRun,
  { type, id, organization_id }: Resource,
  steps: readonly AgentStep[],
) {
  for (const { piece, before, after, behind = null } of steps)
    db.run`INSERT INTO agent_steps
        (organization_id, resource_type, resource_id, run_id, piece, before, after, after_hash, behind)
      VALUES (${organization_id}, ${type}, ${id}, ${run.id}, ${piece}, ${before}, ${after}, ${hashOf(after)},
        ${behind})`;
}

/** The agent has made the resource: it goes when all of this is taken back. */
export const noteCreated = (db: Database, run: AgentRun, resource: Resource) =>
  noteSteps(db, run, resource, [{ piece: WHOLE, before: null, after: THERE }]);

/** What this run has changed so far. */
export const changedIn = (db: Database, type: ResourceType, runId: string): string[] =>
  db.all<{ id: string }>`SELECT DISTINCT resource_id AS id FROM agent_steps
    WHERE run_id = ${runId} AND resource_type = ${type}`.map(({ id }) => id);

/** What a kind that is made of pieces registers as its `agents`. */
export function agentChanges(
  backend: Backend,
  type: ResourceType,
  pieces: Pieces,
): NonNullable<ResourceKind["agents"]> {
  const { db, resources } = backend;

  return {
    impactOf: (who, runIds) =>
      plansOf(who, runIds).map(({ facts: { id, title }, back, reason, count }): RecordImpact => {
        const changes = back.length > 0 ? back.length : count;
        const isRemoved = back.some(({ piece, to }) => piece === WHOLE && to === null);
        return {
          id,
          title,
          changes,
          ...(isRemoved && { isRemoved }),
          ...(reason && (back.length > 0 ? { isPartly: true } : { reason })),
        };
      }),

    async takeBack(who, runIds, leave = []) {
      for (const { facts, back } of plansOf(who, runIds)) {
        const { id } = facts;
        if (leave.includes(id) || back.length === 0) continue;
        if (back.some(({ piece }) => piece === WHOLE)) putAway(who, facts, back);
        else await pieces.write(who, id, back);
      }
    },
  };

  function plansOf({ userId }: Actor, runIds: readonly string[]) {
    const rows = db.all<StepRow>`SELECT id, resource_id, piece, before, after, after_hash, behind FROM agent_steps
      WHERE resource_type = ${type} AND run_id IN (SELECT value FROM json_each(${JSON.stringify(runIds)}))
      ORDER BY id`;
    return [...Map.groupBy(rows, ({ resource_id }) => resource_id)].flatMap(([id, steps]) => {
      const facts = resources.facts(type, id);
      if (!facts) return [];
      const isWhole = steps.some(({ piece }) => piece === WHOLE);
      const mayWrite = isWhole
        ? standingOn(backend, userId, facts) === "manager"
        : isAtLeast(roleOn(backend, userId, facts), "editor");
      if (!mayWrite) return [];
      const now = new Map(pieces.read(id));
      if (!facts.trashed_at) now.set(WHOLE, THERE);
      const plan = planPieces(steps, now, lastNoted(id), pieces.without);
      return plan ? [{ facts, ...plan }] : [];
    });
  }

  /** How agents' work, or its taking back, has left each piece, of whichever runs: else it is somebody's own. */
  function lastNoted(id: string): ReadonlyMap<string, string | null> {
    const rows = db.all<Pick<StepRow, "id" | "piece" | "after_hash">>`
      SELECT piece, after_hash, max(id) AS id FROM agent_steps
      WHERE resource_type = ${type} AND resource_id = ${id} GROUP BY piece`;
    return new Map(rows.map(({ piece, after_hash }) => [piece, after_hash]));
  }

  /** Puts away what an agent has made: it goes to the trash, and comes out of it again. */
  function putAway(who: Actor, facts: ResourceFacts, back: readonly PieceBack[]) {
    const isGoing = back.find(({ piece }) => piece === WHOLE)!.to === null;
    const [before, after] = isGoing ? [THERE, null] : [null, THERE];
    db.transaction(() => {
      if (who.run) noteSteps(db, who.run, facts, [{ piece: WHOLE, before, after }]);
      if (isGoing) resources.trash(who, type, facts.id);
      else resources.restore(who, type, facts.id);
    });
  }
}

/**
 * Which pieces go back; nothing where all is as it was. A resource that was made in these steps goes as a whole or stays
 * as a whole: nobody wants what they wrote in it to be left standing among holes.
 */
function planPieces(
  steps: readonly Omit<StepRow, "id" | "resource_id">[],
  now: ReadonlyMap<string, string>,
  noted: ReadonlyMap<string, string | null>,
  without: Pieces["without"],
): { back: PieceBack[]; count: number; reason?: LeftReason } | undefined {
  const byPiece = Map.groupBy(steps, ({ piece }) => piece);
  const back: PieceBack[] = [];
  let reason: LeftReason | undefined;
  for (const [piece, own] of byPiece) {
    const from = now.get(piece) ?? null;
    const { before: to, behind } = own[0]!;
    if (to === from) continue;
    const hash = hashOf(from);
    const hashed = own.map(({ before, after_hash }) => ({ before: hashOf(before), after: after_hash }));
    const plan = planTakeBack(noted.get(piece) === hash ? standingSteps(hashed, hash) : hashed, hash);
    if (!("reason" in plan)) {
      back.push({ piece, from, to, behind });
      continue;
    }
    const { after } = own.at(-1)!;
    const isUnbroken = own.every((step, index) => index === 0 || own[index - 1]!.after === step.before);
    const canPart = isUnbroken && to !== null && after !== null && from !== null;
    const left = canPart ? without?.(to, after, from) : undefined;
    if (left === undefined) reason = plan.reason;
    else if (left !== from) back.push({ piece, from, to: left, behind });
  }
  const count = byPiece.size;
  if (!byPiece.has(WHOLE))
    return back.length > 0 || reason ? { back, count, ...(reason && { reason }) } : undefined;
  const whole = back.find(({ piece }) => piece === WHOLE);
  // it lies in the trash already, or has come out of it
  if (!whole) return undefined;
  const isOthers = (piece: string) => (now.has(piece) ? !byPiece.has(piece) : noted.get(piece) !== null);
  if (whole.to === null && [...now.keys(), ...byPiece.keys()].some(isOthers)) reason ??= "changed_since";
  return reason ? { back: [], count, reason } : { back, count };
}

/** What a piece became is only ever compared. */
const hashOf = (text: string | null) =>
  text === null ? null : createHash("sha256").update(text).digest("base64");
