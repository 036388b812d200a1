import { createHash } from "node:crypto";
import { z } from "zod";
import {
  type InstalledNimlet,
  LONGEST_NIMLET_FILE,
  MOST_NIMLET_SITES,
  NIMLET_EVENT,
  type NimletDetail,
  type NimletRecord,
  type NimletTexts,
  readSite,
} from "#protocol/api/nimlet.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import type { InstanceRow, NimletRow } from "./schema.ts";

const text = z.string().max(LONGEST_NIMLET_FILE).default("");

/** What makes up a Nimlet, as a person's agent writes it or a catalog offers it. */
export const nimletFields = {
  name: z.string().trim().min(1).max(100),
  description: z.string().trim().max(500).default(""),
  // a picture from elsewhere would tell its server who looks
  icon_url: z.string().startsWith("data:image/").max(LONGEST_NIMLET_FILE).optional(),
  sites: z.array(z.string().max(300)).max(MOST_NIMLET_SITES).default([]).transform(readSites),
  panel_html: text,
  content_script: text,
  background_script: text,
  agent_instructions: text,
};

export function readSites(typed: readonly string[]): string[] {
  const sites = typed.filter((line) => line.trim()).map(readSite);
  const known = sites.filter((site) => site !== null);
  if (known.length < sites.length || known.length > MOST_NIMLET_SITES)
    throw failure("VALIDATION_ERROR", { data: { problem: "sites" } });
  return [...new Set(known)];
}

export const sitesOf = (row: Pick<NimletRow, "sites">): string[] => JSON.parse(row.sites);

/** A mark of a Nimlet: another one when any of its texts or sites is. */
export const hashOf = (nimlet: NimletTexts & { sites: readonly string[] }): string =>
  createHash("sha256")
    .update(
      JSON.stringify([
        nimlet.sites,
        nimlet.panel_html,
        nimlet.content_script,
        nimlet.background_script,
        nimlet.agent_instructions,
      ]),
    )
    .digest("hex");

/** Drafts, and what was taken back, are their maker's; to others they don't exist. */
export function readNimlet(backend: Backend, userId: string, id: string): NimletRow {
  const row = backend.db.get<NimletRow>`SELECT * FROM nimlets WHERE id = ${id}`;
  const isMember = row && backend.sessions.roleIn(row.organization_id, userId) !== null;
  if (!row || !isMember || (row.status !== "active" && row.maker_id !== userId)) throw failure("NOT_FOUND");
  return row;
}

export function recordOf({ db }: Pick<Backend, "db">, userId: string, row: NimletRow): NimletRecord {
  const maker = db.get<{ nickname: string }>`SELECT nickname FROM users WHERE id = ${row.maker_id}`;
  const { id, organization_id, name, description, icon_url, status, created_at, updated_at } = row;
  return {
    id,
    organization_id,
    name,
    description,
    icon_url,
    status,
    created_at,
    updated_at,
    sites: sitesOf(row),
    maker_name: maker?.nickname ?? "",
    is_own: row.maker_id === userId,
  };
}

export function detailOf(backend: Pick<Backend, "db">, userId: string, row: NimletRow): NimletDetail {
  const { panel_html, content_script, background_script, agent_instructions } = row;
  const texts = { panel_html, content_script, background_script, agent_instructions };
  return {
    ...recordOf(backend, userId, row),
    ...texts,
    texts_hash: hashOf({ ...texts, sites: sitesOf(row) }),
  };
}

const NO_TEXTS = { panel_html: "", content_script: "", background_script: "", agent_instructions: "" };

export function installedOf(backend: Pick<Backend, "db">, row: InstanceRow): InstalledNimlet {
  const found = backend.db.get<NimletRow>`SELECT * FROM nimlets WHERE id = ${row.nimlet_id}`!;
  const detail = detailOf(backend, row.user_id, found);
  // what its maker writes after withdrawing it is their own affair
  const isOpen = found.status === "active" || found.maker_id === row.user_id;
  const nimlet = isOpen ? detail : { ...detail, ...NO_TEXTS, texts_hash: row.accepted_hash };
  return {
    id: row.id,
    space_id: row.workspace_id,
    nimlet,
    pinned: row.pinned === 1,
    is_enabled: row.is_enabled === 1,
    is_changed: row.accepted_hash !== nimlet.texts_hash,
    variables: JSON.parse(row.variables),
    allowed: JSON.parse(row.allowed),
  };
}

export function tellNimlets({ db, events }: Pick<Backend, "db" | "events">, organizationId: string): void {
  db.afterCommit(() =>
    events.publish({
      type: NIMLET_EVENT.CHANGED,
      payload: { organization_id: organizationId },
      audience: { organizationId },
      organizationId,
    }),
  );
}
