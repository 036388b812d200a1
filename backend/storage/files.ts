import { randomUUID } from "node:crypto";
import { statfsSync } from "node:fs";
import { composed } from "#protocol/composed.ts";
import type { StoredFileRecord } from "#protocol/api/storage.ts";
import { withoutHiddenLetters } from "#protocol/hiddenLetters.ts";
import { requireAllowance } from "../billing/allowance.ts";
import type { Backend } from "../core/backend.ts";
import { HOUR, isoTime } from "../core/time.ts";
import type { Addresses } from "./addresses.ts";
import { checkLimits, type Disk, warnOfPlan } from "./limits.ts";
import type { FileRow } from "./schema.ts";

export const UPLOAD_WINDOW = HOUR;

export type NewFileRow = Pick<FileRow, "organization_id" | "user_id" | "name" | "size" | "content_type"> &
  Partial<Pick<FileRow, "is_public" | "context_type" | "context_id" | "claimed_at" | "waiting_id">> & {
    module?: string;
  };

/** The stored files as the database knows them. */
export function createFiles(backend: Backend, addresses: Addresses) {
  const { db, folder, now } = backend;
  return {
    find: (id: string) => db.get<FileRow>`SELECT * FROM files WHERE id = ${id}`,

    /** The file that waited under this id, and its copies. */
    arrived: (waitingId: string) =>
      db.all<FileRow>`SELECT * FROM files WHERE waiting_id = ${waitingId} AND confirmed_at IS NOT NULL
        ORDER BY created_at`,

    /** A place for a content that is still to come. Refuses what finds no room, and may answer a warning. */
    announce(file: NewFileRow) {
      const ofDisk = checkLimits({ contentType: file.content_type, size: file.size }, disk());
      const used = requireAllowance(backend, file.organization_id, "storage", () => {
        const { bytes } = db.get<{ bytes: number }>`SELECT coalesce(sum(size), 0) AS bytes FROM files
          WHERE organization_id = ${file.organization_id}
            AND (confirmed_at IS NOT NULL OR created_at > ${isoTime(now() - UPLOAD_WINDOW)})`!;
        return bytes + file.size;
      });
      const warning = ofDisk?.level === "critical" ? ofDisk : (warnOfPlan(used) ?? ofDisk);
      const {
        module = null,
        is_public = 0,
        context_type = null,
        context_id = null,
        claimed_at = null,
        waiting_id = null,
      } = file;
      const row = db.get<FileRow>`INSERT INTO files (id, organization_id, user_id, name, size, content_type,
          is_public, module, context_type, context_id, claimed_at, waiting_id, created_at)
        VALUES (${randomUUID()}, ${file.organization_id}, ${file.user_id}, ${composed(file.name)}, ${file.size},
          ${file.content_type}, ${is_public}, ${module}, ${context_type}, ${context_id}, ${claimed_at},
          ${waiting_id}, ${isoTime(now())}) RETURNING *`!;
      return { row, warning };
    },

    /** Has a file count from now on. */
    confirm(file: FileRow): StoredFileRecord {
      db.run`UPDATE files SET sha256 = ${file.sha256}, confirmed_at = coalesce(confirmed_at, ${isoTime(now())})
        WHERE id = ${file.id}`;
      return recordOf(file);
    },

    recordOf,
    disk,
  };

  /**
   * How much room the disk has. What is on its way is taken off, so that many uploads at once cannot fill it together;
   * but not what never came, as after many tries on a bad network.
   */
  function disk(): Disk {
    const { bavail, blocks, bsize } = statfsSync(folder);
    const { coming } = db.get<{ coming: number }>`SELECT coalesce(sum(size), 0) AS coming FROM files
      WHERE sha256 IS NULL AND created_at > ${isoTime(now() - UPLOAD_WINDOW)}`!;
    return { free: bavail * bsize - coming, size: blocks * bsize };
  }

  function recordOf(file: FileRow): StoredFileRecord {
    const address = addresses.toRead(file);
    return {
      file_id: file.id,
      // one that turns its letters around could end otherwise than it seems to
      file_name: withoutHiddenLetters(file.name) || "file",
      file_key: file.id,
      file_size: file.size,
      content_type: file.content_type,
      access_url: address,
      cdn_url: address,
    };
  }
}

export type Files = ReturnType<typeof createFiles>;
