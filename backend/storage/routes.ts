import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { z } from "zod";
import { STORAGE, type StoredFileRecord, UPLOAD_PRESETS } from "#protocol/api/storage.ts";
import type { BackendPart } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, pathId, readBody, route } from "../core/http.ts";
import { DAY, HOUR, SECOND, isoTime } from "../core/time.ts";
import { requireRole } from "../organizations/rights.ts";
import { createAddresses } from "./addresses.ts";
import { storageFailure } from "./failures.ts";
import { checkLimits } from "./limits.ts";
import { createObjects } from "./objects.ts";
import { STORAGE_MIGRATIONS, type FileRow } from "./schema.ts";
import { serveContents } from "./serve.ts";

const UPLOAD_WINDOW = HOUR;
/** A confirmation may be repeated this long after the transfer, as when the network went in between. */
const UNCONFIRMED_LIFE = 7 * DAY;
const CLEANING_INTERVAL = 6 * HOUR;

const context = z.string().max(200).optional();

const requests = {
  presign: z.object({
    file_name: z.string().trim().min(1).max(255),
    file_size: z.number().int().min(0),
    content_type: z
      .string()
      .toLowerCase()
      .max(200)
      .regex(/^[\w.+-]+\/[\w.+-]+(;[ -~]*)?$/),
    folder: context,
    module: context,
    context_type: context,
    context_id: context,
    organization_id: z.string().optional(),
    is_public: z.boolean().default(false),
    file_hash: z.string().optional(),
    hash_algorithm: z.string().optional(),
  }),
  confirm: z.object({ object_key: z.string() }),
};

type Presign = z.infer<typeof requests.presign>;

/** Files go to their address first and count once they are confirmed. */
export const storage: BackendPart = (backend) => {
  const { api, db, sessions, now } = backend;
  db.migrate("storage", STORAGE_MIGRATIONS);
  const objects = createObjects(join(backend.folder, "objects"));
  const addresses = createAddresses(backend);
  serveContents(backend, objects, addresses);

  api.get(STORAGE.UPLOAD_CONFIG, (c) => answer<typeof STORAGE.UPLOAD_CONFIG>(c, { presets: UPLOAD_PRESETS }));

  api.post(STORAGE.PRESIGN, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const request = await readBody(c, requests.presign);
    const organizationId = request.organization_id ?? sessions.organizationsOf(userId)[0]!;
    requireRole(backend, organizationId, userId);
    const warning = checkLimits(
      { contentType: request.content_type, size: request.file_size },
      spaceUsedBy(organizationId),
    );
    const file = insert(userId, organizationId, request);
    const known = findSameContent(file, request);
    if (known) await objects.duplicate(known, file);
    return answer<typeof STORAGE.PRESIGN>(c, {
      presigned_url: addresses.toUpload(file, now() + UPLOAD_WINDOW),
      object_key: file.id,
      content_type: file.content_type,
      expires_in: UPLOAD_WINDOW / SECOND,
      ...(known && { instant: confirm({ ...file, sha256: known.sha256 }) }),
      ...(warning && { quota_warning: warning }),
    });
  });

  api.post(STORAGE.CONFIRM, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { object_key } = await readBody(c, requests.confirm);
    const file = find(object_key);
    if (file?.user_id !== userId) throw storageFailure("UPLOAD_NOT_FOUND");
    if (!file.sha256) throw storageFailure("UPLOAD_INCOMPLETE");
    return answer<typeof STORAGE.CONFIRM>(c, confirm(file));
  });

  api.get(route(STORAGE.FILE, "id"), (c) => {
    const { userId } = sessions.signedIn(c.req);
    const file = find(pathId(c, "id"));
    if (!file?.confirmed_at) throw failure("NOT_FOUND");
    if (!file.is_public) requireRole(backend, file.organization_id, userId);
    return answer<typeof STORAGE.FILE>(c, recordOf(file));
  });

  let cleaning = clean();
  const timer = setInterval(() => (cleaning = clean()), CLEANING_INTERVAL);
  return async () => {
    clearInterval(timer);
    await cleaning;
  };

  function find(id: string) {
    return db.get<FileRow>`SELECT * FROM files WHERE id = ${id}`;
  }

  /**
   * With what is on its way, so that many uploads at once cannot pass the quota together; but not with what never
   * came, as after many tries on a bad network.
   */
  function spaceUsedBy(organizationId: string): number {
    return db.get<{ used: number }>`SELECT coalesce(sum(size), 0) AS used FROM files
      WHERE organization_id = ${organizationId}
        AND (sha256 IS NOT NULL OR created_at > ${isoTime(now() - UPLOAD_WINDOW)})`!.used;
  }

  function insert(userId: string, organizationId: string, request: Presign): FileRow {
    const id = randomUUID();
    db.run`INSERT INTO files (id, organization_id, user_id, name, size, content_type, is_public, module,
        context_type, context_id, created_at)
      VALUES (${id}, ${organizationId}, ${userId}, ${request.file_name}, ${request.file_size},
        ${request.content_type}, ${Number(request.is_public)}, ${request.module ?? null},
        ${request.context_type ?? null}, ${request.context_id ?? null}, ${isoTime(now())})`;
    return find(id)!;
  }

  /**
   * A file of the same person with this very content. Other people's don't count: knowing a hash must not open
   * the file behind it. Hashes of samples don't either: two files can share them.
   */
  function findSameContent({ user_id, size }: FileRow, { hash_algorithm, file_hash }: Presign) {
    if (hash_algorithm !== "sha256" || !file_hash) return undefined;
    return db.get<FileRow>`SELECT * FROM files WHERE user_id = ${user_id} AND sha256 = ${file_hash}
      AND size = ${size} AND confirmed_at IS NOT NULL`;
  }

  function confirm(file: FileRow): StoredFileRecord {
    db.run`UPDATE files SET sha256 = ${file.sha256}, confirmed_at = coalesce(confirmed_at, ${isoTime(now())})
      WHERE id = ${file.id}`;
    return recordOf(file);
  }

  function recordOf(file: FileRow): StoredFileRecord {
    const address = addresses.toRead(file);
    return {
      file_id: file.id,
      file_name: file.name,
      file_key: file.id,
      file_size: file.size,
      access_url: address,
      cdn_url: address,
    };
  }

  async function clean() {
    try {
      const abandoned = db.all<FileRow>`DELETE FROM files WHERE confirmed_at IS NULL
        AND created_at < ${isoTime(now() - UNCONFIRMED_LIFE)} RETURNING *`;
      for (const file of abandoned) await objects.remove(file);
      await objects.removeUnless((id) => db.get`SELECT 1 FROM organizations WHERE id = ${id}` !== undefined);
    } catch (error) {
      console.error("[backend] files that nobody needs could not be removed:", error);
    }
  }
};
