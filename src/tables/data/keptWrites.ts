import { cellText } from "#protocol/tables/cellText.ts";
import type { TableField } from "#protocol/tables/model.ts";
import { createAccountRecords } from "#src/services/accountRecords.ts";
import { answerTo } from "#src/services/indexedDb.ts";
import type { Write } from "./session/outbox.ts";

/**
 * What was changed in a table by requests and the server hasn't taken yet, on this computer: the next window that opens the
 * table takes over what one has left that ended without a word. Tables that people edit in a shared document have it in
 * the copy of that.
 */
export interface KeptWrites {
  /** The id of the session. */
  id: string;
  tableId: string;
  name: string;
  fields: readonly TableField[];
  writes: readonly Write[];
}

const { read, change } = createAccountRecords("table-writes", 1, { sessions: "id" });

export const changeKeptWrites = (work: (sessions: IDBObjectStore) => unknown): Promise<void> =>
  change("sessions", work);

export const listKeptWrites = (): Promise<KeptWrites[]> =>
  read("sessions", (sessions) => answerTo<KeptWrites[]>(sessions.getAll()));

export const dropKeptWrites = (id: string): Promise<void> =>
  changeKeptWrites((sessions) => sessions.delete(id));

/** Record by record, by the names of their fields. */
export const wordsInWrites = ({ fields, writes }: KeptWrites): Record<string, string>[] =>
  writes
    .flatMap(({ cells }) => [...cells.values()])
    .map((cells) =>
      Object.fromEntries(
        fields.flatMap((field) => {
          const cell = cells.get(field.id);
          return cell ? [[field.name, cellText(field, cell.value)]] : [];
        }),
      ),
    );
