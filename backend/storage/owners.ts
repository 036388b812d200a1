import type { StoredFileRecord } from "#protocol/api/storage.ts";
import type { Backend } from "../core/backend.ts";
import { isoTime } from "../core/time.ts";
import type { Addresses } from "./addresses.ts";
import { storageFailure } from "./failures.ts";
import type { Files } from "./files.ts";
import type { Objects } from "./objects.ts";
import type { FileRow } from "./schema.ts";

interface Target {
  user_id: string;
  organization_id: string;
  /** What the file belongs to; missing for one that belongs to nothing yet. */
  context?: { type: string; id: string };
}

/** Which resource each file belongs to, and who may read it therefore. */
export function createOwners(
  backend: Backend,
  { files, objects, addresses }: { files: Files; objects: Objects; addresses: Addresses },
  removeDropped: () => void,
) {
  const { db, sessions, storage, now } = backend;

  Object.assign(storage, {
    claim(fileId, userId, context, contextId) {
      const file = files.find(fileId);
      const isTheirs = file?.claimed_at ? belongsTo(file, context, contextId) : file?.user_id === userId;
      if (!file?.confirmed_at || !isTheirs) throw storageFailure("UPLOAD_NOT_FOUND");
      const isPublic = storage.isConfidential(context) ? 0 : file.is_public;
      db.run`UPDATE files SET context_type = ${context}, context_id = ${contextId}, claimed_at = ${isoTime(now())},
          is_public = ${isPublic}
        WHERE id = ${fileId} AND claimed_at IS NULL`;
      return files.recordOf({ ...file, context_type: context, is_public: isPublic });
    },

    copy: (fileId, userId, context, contextId, organizationId) =>
      copy(fileId, userId, organizationId, { type: context, id: contextId }),

    async add({ content, ...file }, context, contextId) {
      const owner = claimed(context ?? null, contextId ?? null);
      const { row } = files.announce({ ...file, size: content.length, ...owner });
      const body = new Blob([content as Uint8Array<ArrayBuffer>]).stream();
      return await fill(row, async () => {
        await objects.write(row, body, row.size, (sha256, keep) => {
          row.sha256 = sha256;
          keep();
        });
      });
    },

    discard(fileIds, userId) {
      const ids = JSON.stringify(fileIds);
      const by = userId ?? null;
      db.transaction(() => {
        db.run`INSERT INTO dropped_files SELECT organization_id, id FROM files
          WHERE id IN (SELECT value FROM json_each(${ids})) AND claimed_at IS NULL AND user_id = coalesce(${by}, user_id)`;
        db.run`DELETE FROM files WHERE id IN (SELECT value FROM json_each(${ids})) AND claimed_at IS NULL
          AND user_id = coalesce(${by}, user_id)`;
      });
      db.afterCommit(removeDropped);
    },

    discardUnclaimed(context, since) {
      const old = db.all<{
        id: string;
      }>`SELECT id FROM files WHERE context_type = ${context} AND claimed_at IS NULL
        AND created_at < ${since}`;
      storage.discard(old.map(({ id }) => id));
    },

    drop(context, contextId) {
      db.transaction(() => {
        db.run`INSERT INTO dropped_files SELECT organization_id, id FROM files
          WHERE context_type = ${context} AND context_id = ${contextId} AND claimed_at IS NOT NULL`;
        db.run`DELETE FROM files
          WHERE context_type = ${context} AND context_id = ${contextId} AND claimed_at IS NOT NULL`;
      });
      db.afterCommit(removeDropped);
    },

    find(fileId, userId, context, contextId) {
      const file = files.find(fileId);
      if (!file?.confirmed_at || !belongsTo(file, context, contextId)) return null;
      return file.claimed_at || file.user_id === userId ? files.recordOf(file) : null;
    },

    ownerOf(fileId) {
      const { context_type, context_id } = files.find(fileId) ?? {};
      return context_type && context_id ? { context: context_type, contextId: context_id } : null;
    },

    addressesOf: addresses.ofAll,

    filesOf: (context, contextId) =>
      db.all<FileRow>`SELECT * FROM files WHERE context_type = ${context} AND context_id = ${contextId}
        AND claimed_at IS NOT NULL AND confirmed_at IS NOT NULL ORDER BY created_at, id`.map(files.recordOf),

    async contentOf(fileId, context, contextId) {
      const file = files.find(fileId);
      if (!file?.confirmed_at || !file.claimed_at || !belongsTo(file, context, contextId)) return null;
      return new Uint8Array(await new Response(objects.read(file)).arrayBuffer());
    },
  } satisfies Partial<typeof storage>);

  return { mayRead, copy };

  function mayRead(userId: string, file: FileRow): boolean {
    if (file.is_public) return true;
    const judge = file.claimed_at ? storage.judgeOf(file.context_type!) : undefined;
    if (judge?.(userId, file.context_id!)) return true;
    return file.user_id === userId && Boolean(sessions.roleIn(file.organization_id, userId));
  }

  async function copy(
    fileId: string,
    userId: string,
    organizationId: string | undefined,
    context?: Target["context"],
  ): Promise<StoredFileRecord> {
    const file = files.find(fileId);
    if (!file?.confirmed_at || !mayRead(userId, file)) throw storageFailure("UPLOAD_NOT_FOUND");
    const { row } = files.announce({
      ...file,
      is_public: 0,
      user_id: userId,
      organization_id: organizationId ?? file.organization_id,
      ...(context ? claimed(context.type, context.id) : claimed(null, null)),
    });
    return await fill({ ...row, sha256: file.sha256 }, () => objects.duplicate(file, row));
  }

  /** Brings a file's content. Without it the file doesn't stay. */
  async function fill(row: FileRow, bring: () => Promise<void>): Promise<StoredFileRecord> {
    try {
      await bring();
      return files.confirm(row);
    } catch (error) {
      db.run`DELETE FROM files WHERE id = ${row.id}`;
      throw error;
    }
  }

  function claimed(context_type: string | null, context_id: string | null) {
    return { context_type, context_id, claimed_at: context_type && isoTime(now()) };
  }
}

const belongsTo = (file: FileRow, context: string, contextId: string) =>
  file.context_type === context && file.context_id === contextId;
