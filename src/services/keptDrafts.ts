import type { Unsubscribe } from "#protocol/host/envelope.ts";
import { accounts } from "./accountsPort.ts";
import { createLogger } from "./log.ts";
import { noteFullStorage } from "./persist.ts";

export interface KeptDrafts<Draft> {
  /** Keeps a draft at each letter. Null when nothing is left of it. */
  keep(id: string, draft: Draft | null): void;
  /** Reads a draft: the same object as long as it is the same. */
  read(id: string): Draft | null;
  /** Tells what this person writes in another window. */
  watch(onChange: (id: string, draft: Draft | null) => void): Unsubscribe;
}

/**
 * What people have written and not sent, kept on this computer. Each draft has a key of its own: windows that write
 * in different places don't get in each other's way. Every key belongs to one account: its words wait there while
 * somebody else uses this computer, or while the person can't reach the place that they were written for.
 */
export function keptDrafts<Draft extends object>(kind: string): KeptDrafts<Draft> {
  const lastRead = new Map<string, { record: string; draft: Draft | null }>();
  const keyOf = (id: string) => `${PREFIX}${kind}:${person()}:${id}`;
  return {
    keep(id, draft) {
      try {
        if (draft) localStorage.setItem(keyOf(id), JSON.stringify(draft));
        else localStorage.removeItem(keyOf(id));
      } catch (error) {
        log.error("a draft lives only as long as this window:", error);
        noteFullStorage();
      }
    },
    read(id) {
      const key = keyOf(id);
      const record = localStorage.getItem(key);
      if (!record) return null;
      const known = lastRead.get(key);
      if (known?.record === record) return known.draft;
      const draft = parse<Draft>(record);
      lastRead.set(key, { record, draft });
      return draft;
    },
    watch(onChange) {
      const listen = ({ key, newValue }: StorageEvent) => {
        const own = keyOf("");
        if (key?.startsWith(own)) onChange(key.slice(own.length), newValue ? parse<Draft>(newValue) : null);
      };
      window.addEventListener("storage", listen);
      return () => window.removeEventListener("storage", listen);
    },
  };
}

export interface KeptRecord {
  kind: string;
  id: string;
  /** The draft as JSON. */
  record: string;
}

/** All drafts of this person, of every kind. */
export function listKeptDrafts(): KeptRecord[] {
  return Object.entries<string>(localStorage).flatMap(([key, record]) => {
    if (!key.startsWith(PREFIX)) return [];
    const [kind = "", owner, ...id] = key.slice(PREFIX.length).split(":");
    return owner === person() ? [{ kind, id: id.join(":"), record }] : [];
  });
}

const PREFIX = "norvane:drafts:";

const log = createLogger("KeptDrafts");

/** Stays known while the account is being left, when its drafts are still written. */
let lastPerson = "";
const person = () => (lastPerson = accounts().userId() ?? lastPerson);

function parse<Draft>(record: string): Draft | null {
  try {
    return JSON.parse(record) as Draft;
  } catch (error) {
    log.error("a draft can't be read:", error);
    return null;
  }
}
