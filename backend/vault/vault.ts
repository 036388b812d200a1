/*
 * Stores, lists, reads and deletes vault entries in the database. On the way in, the values become
 * two JSON texts, one masked and one encrypted; listing parses the first, reading decrypts the
 * second. Every query is tied to the user id, so somebody else's entry is treated like one that
 * does not exist.
 */
import { randomUUID } from "node:crypto";
import type { AddVaultEntryRequest, VaultEntry } from "#protocol/api/vault.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { isoTime } from "../core/time.ts";

type Storage = Pick<Backend, "db" | "now" | "secrets">;

const PURPOSE = "vault";

/**
 * Both columns hold JSON objects with the same keys; `encrypted` must be decrypted before parsing.
 */
interface EntryRow extends Omit<VaultEntry, "masked_data"> {
  masked: string;
  encrypted: string;
}

/** Keeps a person's keys; with the id of one of their entries in its place. */
export function putInVault(
  { db, now, secrets }: Storage,
  userId: string,
  { id = randomUUID(), category, display_name, service_name, values }: AddVaultEntryRequest,
): VaultEntry {
  const masked_data = Object.fromEntries(Object.entries(values).map(([name, value]) => [name, mask(value)]));
  const created_at = isoTime(now());
  // The insert and the replacement are one statement. Where the id is taken, the `WHERE` lets only
  // the owner's row change; for another user no row changes, `changed` is 0 and NOT_FOUND is
  // thrown.
  const changed = db.run`INSERT INTO vault_entries
      (id, user_id, category, display_name, service_name, masked, encrypted, created_at)
    VALUES (${id}, ${userId}, ${category}, ${display_name}, ${service_name}, ${JSON.stringify(masked_data)},
      ${secrets.encrypt(PURPOSE, JSON.stringify(values))}, ${created_at})
    ON CONFLICT (id) DO UPDATE SET category = excluded.category, display_name = excluded.display_name,
      service_name = excluded.service_name, masked = excluded.masked, encrypted = excluded.encrypted
      WHERE user_id = excluded.user_id`;
  if (!changed) throw failure("NOT_FOUND");
  return { id, category, display_name, service_name, masked_data, created_at };
}

/**
 * Without a category the parameter is null, so `IS NULL` holds and all of the user's entries come
 * back.
 */
export function listVault({ db }: Pick<Backend, "db">, userId: string, category?: string): VaultEntry[] {
  return db.all<EntryRow>`SELECT * FROM vault_entries
    WHERE user_id = ${userId} AND (${category ?? null} IS NULL OR category = ${category ?? null})
    ORDER BY created_at, id`.map(({ id, category, display_name, service_name, masked, created_at }) => ({
    id,
    category,
    display_name,
    service_name,
    masked_data: JSON.parse(masked),
    created_at,
  }));
}

/** The keys themselves, which go to no page. */
export function readVault(
  { db, secrets }: Pick<Backend, "db" | "secrets">,
  userId: string,
  id: string,
): Record<string, string> {
  const row = db.get<Pick<EntryRow, "encrypted">>`SELECT encrypted FROM vault_entries
    WHERE id = ${id} AND user_id = ${userId}`;
  const values = row && secrets.decrypt(PURPOSE, row.encrypted);
  if (!values) throw failure("NOT_FOUND");
  return JSON.parse(values);
}

/**
 * Does nothing, and reports nothing, when no row matches both id and user.
 */
export function dropFromVault({ db }: Pick<Backend, "db">, userId: string, id: string): void {
  db.run`DELETE FROM vault_entries WHERE id = ${id} AND user_id = ${userId}`;
}

/**
 * Shows the last four characters only from a length of 12: "sk-0123456789abcdef" gives "••••cdef",
 * "renewed" just "••••".
 */
const mask = (secret: string) => (secret.length < 12 ? "••••" : `••••${secret.slice(-4)}`);
