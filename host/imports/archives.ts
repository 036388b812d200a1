import { createHash } from "node:crypto";
import { mkdir, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import type {
  ArchiveName,
  ExternalArchiveMessage,
  ExternalArchiveRef,
  ImportSource,
} from "#protocol/host/import.ts";
import { atOnce } from "../core/atOnce.ts";
import { readJson, writeAtomically, writePrivately } from "../core/files.ts";
import { createQueues } from "../core/queue.ts";
import { safeName } from "../core/safeName.ts";
import { withFile } from "../files/inside.ts";
import { recordsIn } from "./records.ts";

export interface Place {
  accountId: string;
  organizationId: string;
}

export type Archives = ReturnType<typeof createArchives>;

/**
 * Conversations from other programs. They lie apart from what Norvane can load anew, since the other program may have
 * deleted its own: signing out leaves them, and only their person finds them.
 */
export function createArchives(people: string) {
  const enqueue = createQueues();
  const known = new Map<string, Promise<ExternalArchiveRef[]>>();

  const list = ({ accountId, organizationId }: Place): Promise<ExternalArchiveRef[]> => {
    const index = indexOf({ accountId, organizationId });
    const reading = known.get(index) ?? readJson<ExternalArchiveRef[]>(index).then((refs) => refs ?? []);
    known.set(index, reading);
    reading.catch(() => known.delete(index));
    return reading;
  };

  /** Changes what is stored, one change after the other; what can't be stored doesn't count. */
  const change = (place: Place, apply: (refs: ExternalArchiveRef[]) => ExternalArchiveRef[]) =>
    enqueue(indexOf(place), async () => {
      const next = apply(await list(place));
      await writePrivately(indexOf(place), next);
      known.set(indexOf(place), Promise.resolve(next));
    });

  const archives = {
    list,

    find: async (accountId: string, name: ArchiveName): Promise<ExternalArchiveRef | undefined> =>
      (await list({ ...name, accountId })).find(isNamed(name)),

    /** Takes the place of what stood there of the same conversations, but for what goes on from them. */
    async add(place: Place, added: readonly Omit<ExternalArchiveRef, "openedSessionIds">[]) {
      const moved: ExternalArchiveRef[] = [];
      await change(place, (refs) => {
        const next = new Map(refs.map((ref) => [keyOf(ref), ref]));
        for (const ref of added) {
          const before = next.get(keyOf(ref));
          if (before && before.workspaceId !== ref.workspaceId) moved.push(before);
          next.set(keyOf(ref), { ...ref, openedSessionIds: before?.openedSessionIds ?? [] });
        }
        return [...next.values()];
      });
      for (const ref of moved) await rm(archives.fileOf(place, ref), { force: true });
    },

    bind: (accountId: string, { sessionId, ...name }: ArchiveName & { sessionId: string }) =>
      change({ ...name, accountId }, (refs) =>
        refs.map((ref) =>
          isNamed(name)(ref)
            ? {
                ...ref,
                openedSessionIds: [...ref.openedSessionIds.filter((id) => id !== sessionId), sessionId],
              }
            : ref,
        ),
      ),

    /** The archive from which this conversation goes on. */
    ofSession: async (place: Place, sessionId: string): Promise<ExternalArchiveRef | undefined> =>
      (await list(place)).find(({ openedSessionIds }) => openedSessionIds.includes(sessionId)),

    /** Answers how many have gone. */
    async remove(place: Place, isUnwanted: (ref: ExternalArchiveRef) => boolean): Promise<number> {
      const gone = (await list(place)).filter(isUnwanted);
      if (gone.length === 0) return 0;
      await change(place, (refs) => refs.filter((ref) => !isUnwanted(ref)));
      await atOnce(8, gone, (ref) => rm(archives.fileOf(place, ref), { force: true }));
      return gone.length;
    },

    fileOf(place: Place, { source, sourceSessionId, workspaceId }: ArchivePlace): string {
      const mark = createHash("sha256").update(sourceSessionId).digest("hex").slice(0, 32);
      return join(folderOf(place), safeName(workspaceId), `${source}-${mark}.jsonl`);
    },

    /** Writes an archive's words, in the place of those that stood there. */
    async write(place: Place, ref: ArchivePlace, messages: readonly ExternalArchiveMessage[]) {
      const path = archives.fileOf(place, ref);
      await mkdir(dirname(path), { recursive: true, mode: 0o700 });
      await writeAtomically(path, messages.map((message) => `${JSON.stringify(message)}\n`).join(""), 0o600);
    },

    /** The newest messages that lie in the last `maxBytes` of it, oldest first. */
    async readNewest(place: Place, ref: ArchivePlace, maxBytes: number): Promise<ExternalArchiveMessage[]> {
      const path = archives.fileOf(place, ref);
      return withFile(folderOf(place), path, async (file, size) => {
        const messages: ExternalArchiveMessage[] = [];
        const start = Math.max(0, size - maxBytes);
        // the first line may lack its beginning: then it is no JSON, and left out
        for await (const record of recordsIn(file.createReadStream({ start, autoClose: false })))
          messages.push(record as unknown as ExternalArchiveMessage);
        return messages;
      });
    },
  };
  return archives;

  function folderOf({ accountId, organizationId }: Place): string {
    return join(people, safeName(accountId), "archives", safeName(organizationId));
  }
  function indexOf(place: Place): string {
    return join(folderOf(place), "index.json");
  }
}

interface ArchivePlace {
  source: ImportSource;
  sourceSessionId: string;
  workspaceId: string;
}

type Named = Pick<ArchiveName, "source" | "sourceSessionId">;
export const keyOf = ({ source, sourceSessionId }: Named) => `${source}:${sourceSessionId}`;
export const isNamed = (name: Named) => (ref: Named) => keyOf(ref) === keyOf(name);
