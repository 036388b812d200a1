import type { TableView } from "#protocol/tables/model.ts";
import type { Backend } from "../../core/backend.ts";
import { findView } from "../catalog/viewRows.ts";
import { findTable, type TableRow } from "../schema.ts";

/** What the storage calls the owner of files that a form has taken and no record yet. */
export const FORM_FILE_CONTEXT = "form";

export const FORM_MIGRATIONS = [
  `CREATE TABLE form_shares (
    id TEXT PRIMARY KEY,
    view_id TEXT NOT NULL UNIQUE REFERENCES table_views (id) ON DELETE CASCADE,
    password_hash TEXT,
    created_by TEXT NOT NULL,
    created_at TEXT NOT NULL
  ) STRICT;
  CREATE TABLE form_submissions (
    view_id TEXT NOT NULL REFERENCES table_views (id) ON DELETE CASCADE,
    user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
    record_id TEXT NOT NULL,
    PRIMARY KEY (view_id, user_id)
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX form_submissions_by_user ON form_submissions (user_id);`,
];

export interface FormShareRow {
  /** The form's address. */
  id: string;
  view_id: string;
  password_hash: string | null;
  created_by: string;
  created_at: string;
}

export const findShareOf = ({ db }: Pick<Backend, "db">, viewId: string) =>
  db.get<FormShareRow>`SELECT * FROM form_shares WHERE view_id = ${viewId}`;

export interface OpenForm {
  share: FormShareRow;
  table: TableRow;
  view: TableView;
}

/** The form at this address, which is dead with its view, and while its table is archived or in the trash. */
export function findOpenForm({ db, resources }: Backend, address: string): OpenForm | undefined {
  const share = db.get<FormShareRow>`SELECT * FROM form_shares WHERE id = ${address}`;
  const view = share && findView(db, share.view_id);
  const table = view && findTable(db, view.table_id);
  const isOpen = table && view.view_type === "form" && resources.stateOf("kivdata", table.id) === "active";
  return isOpen ? { share, view, table } : undefined;
}
