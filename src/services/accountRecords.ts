import { accounts } from "./accountsPort.ts";
import { answerTo, completed } from "./indexedDb.ts";

interface OpenDatabase {
  name: string;
  database: Promise<IDBDatabase>;
}

/**
 * What only this computer has. Each account has a database of its own: nobody gets the words and pictures of whoever used
 * this computer before them. `keys` names the kinds of records, each with the field that tells them apart; whoever adds
 * one makes `version` higher. `formerKinds` tells into which kinds the records of those that are no more go.
 */
export function createAccountRecords<Kind extends string>(
  prefix: string,
  version: number,
  keys: Readonly<Record<Kind, string>>,
  formerKinds: Readonly<Record<string, NoInfer<Kind>>> = {},
) {
  let opened: OpenDatabase | undefined;

  function openDatabase(): Promise<IDBDatabase> {
    // after a sign-out the last words of its owner still find their way
    const userId = accounts().userId();
    const name = userId ? `${prefix}@${userId}` : opened?.name;
    if (!name) return Promise.reject(new Error("nobody is signed in"));
    if (opened?.name !== name) {
      const next: OpenDatabase = { name, database: open(name, forget) };
      opened = next;
      next.database.catch(forget);
      function forget() {
        if (opened === next) opened = undefined;
      }
    }
    return opened!.database;
  }

  async function open(name: string, onClosed: () => void): Promise<IDBDatabase> {
    const opening = indexedDB.open(name, version);
    opening.addEventListener("upgradeneeded", () => {
      for (const [kind, keyPath] of Object.entries<string>(keys))
        if (!opening.result.objectStoreNames.contains(kind))
          opening.result.createObjectStore(kind, { keyPath });
      for (const [former, kind] of Object.entries(formerKinds))
        if (opening.result.objectStoreNames.contains(former))
          moveRecords(opening.transaction!.objectStore(former), opening.transaction!.objectStore(kind));
    });
    const database = await answerTo(opening);
    database.addEventListener("close", onClosed);
    database.addEventListener("versionchange", () => {
      database.close();
      onClosed();
    });
    return database;
  }

  return {
    async read<Result>(kind: Kind, ask: (records: IDBObjectStore) => Promise<Result>): Promise<Result> {
      return ask((await openDatabase()).transaction(kind).objectStore(kind));
    },
    async change(kind: Kind, change: (records: IDBObjectStore) => unknown): Promise<void> {
      const transaction = (await openDatabase()).transaction(kind, "readwrite");
      const done = completed(transaction);
      change(transaction.objectStore(kind));
      await done;
    },
  };
}

function moveRecords(from: IDBObjectStore, to: IDBObjectStore): void {
  const reading = from.getAll();
  reading.addEventListener("success", () => {
    for (const record of reading.result)
      to.put({ ...record, [to.keyPath as string]: record[from.keyPath as string] });
    to.transaction.db.deleteObjectStore(from.name);
  });
}
