/*
 * Sets up storage: it joins the contents on disk, their rows in the database and the rules of
 * ownership, and answers the routes around them. An upload takes three steps: presign checks
 * rights and room and inserts a row, the content goes to the signed address, and confirm makes the
 * row count. Deleted files are noted in `dropped_files`, and a queue of cleanings removes their
 * contents one job at a time. The function returned at the end stops the timer and waits for that
 * queue.
 */
import { join } from "node:path";
import { z } from "zod";
import { STORAGE, UPLOAD_PRESETS } from "#protocol/api/storage.ts";
import type { BackendPart } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, pathId, readBody, route } from "../core/http.ts";
import { DAY, HOUR, SECOND, every, isoTime } from "../core/time.ts";
import { admit, requireRole } from "../organizations/rights.ts";
import { createAddresses } from "./addresses.ts";
import { contentType } from "./contentType.ts";
import { UPLOAD_WINDOW, createFiles } from "./files.ts";
import { type ObjectPlace, createObjects } from "./objects.ts";
import { createOwners } from "./owners.ts";
import { uploads } from "./uploads.ts";
import { STORAGE_MIGRATIONS, type FileRow } from "./schema.ts";
import { serveContents } from "./serve.ts";
import { createStatistics } from "./statistics.ts";

/** A confirmation may be repeated this long after the transfer, as when the network went in between. */
const UNCONFIRMED_LIFE = 7 * DAY;
const CLEANING_INTERVAL = 6 * HOUR;

const context = z.string().max(200).optional();

const requests = {
  presign: z.object({
    file_name: z.string().trim().min(1).max(255),
    file_size: z.number().int().min(0),
    content_type: contentType,
    folder: context,
    module: context,
    context_type: context,
    context_id: context,
    organization_id: z.string().optional(),
    is_public: z.boolean().default(false),
    file_hash: z.string().optional(),
    hash_algorithm: z.string().optional(),
    waiting_id: context,
  }),
  confirm: z.object({ object_key: z.string() }),
  copy: z.object({ organization_id: z.string().optional() }),
};

type Presign = z.infer<typeof requests.presign>;

/** Files go to their address first and count once they are confirmed. */
export const storage: BackendPart = (backend) => {
  const { api, db, sessions, now } = backend;
  db.migrate("storage", STORAGE_MIGRATIONS);
  const objects = createObjects(join(backend.folder, "objects"));
  const addresses = createAddresses(backend);
  const files = createFiles(backend, addresses);
  // The callback may run only once the setup has passed the declaration of `cleaning` further
  // down, which `clean` reads and sets.
  const owners = createOwners(backend, { files, objects, addresses }, () => clean(removeDropped));
  const statisticsOf = createStatistics(backend, files.disk, owners.mayRead);
  uploads(backend, files, addresses, objects);
  serveContents(backend, objects, addresses);

  api.get(STORAGE.UPLOAD_CONFIG, (c) => answer<typeof STORAGE.UPLOAD_CONFIG>(c, { presets: UPLOAD_PRESETS }));

  api.post(STORAGE.PRESIGN, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const request = await readBody(c, requests.presign);
    const organizationId = request.organization_id ?? sessions.organizationsOf(userId)[0]!;
    requireRole(backend, organizationId, userId);
    // The schema strips keys it doesn't know, so the spread can't bring in a `claimed_at`: a
    // request may name a context, but the file stays unclaimed. The row also holds the room
    // against other uploads while its content is on the way.
    const { row: file, warning } = files.announce({
      ...request,
      organization_id: organizationId,
      user_id: userId,
      name: request.file_name,
      size: request.file_size,
      is_public: Number(request.is_public),
    });
    const known = findSameContent(file, request);
    // The content has to be in place before `confirm` in the answer below makes the file count. If
    // this fails, the row stays unconfirmed and is left to the cleaning.
    if (known) await objects.duplicate(known, file);
    // The address ends with the same window for which an unconfirmed size counts against plan and
    // disk; `expires_in` gives it in seconds, 3600 for the hour.
    return answer<typeof STORAGE.PRESIGN>(c, {
      presigned_url: addresses.toUpload(file, now() + UPLOAD_WINDOW),
      object_key: file.id,
      content_type: file.content_type,
      expires_in: UPLOAD_WINDOW / SECOND,
      ...(known && { instant: files.confirm({ ...file, sha256: known.sha256 }) }),
      ...(warning && { quota_warning: warning }),
    });
  });

  api.post(STORAGE.CONFIRM, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { object_key } = await readBody(c, requests.confirm);
    return answer<typeof STORAGE.CONFIRM>(c, backend.storage.confirm(object_key, userId));
  });

  api.get(route(STORAGE.FILE, "id"), (c) => {
    const { userId } = sessions.signedIn(c.req);
    const file = files.find(pathId(c, "id"));
    if (!file?.confirmed_at) throw failure("NOT_FOUND");
    if (!owners.mayRead(userId, file)) throw failure("PERMISSION_DENIED");
    return answer<typeof STORAGE.FILE>(c, files.recordOf(file));
  });

  api.get(route(STORAGE.ARRIVED, "id"), (c) => {
    const { userId } = sessions.signedIn(c.req);
    // The oldest file that this person may read wins, so someone who can't read the original may
    // still get the id of a copy.
    const file = files.arrived(pathId(c, "id")).find((one) => owners.mayRead(userId, one));
    return answer<typeof STORAGE.ARRIVED>(c, { file_id: file?.id ?? null });
  });

  api.post(route(STORAGE.COPY, "id"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { organization_id } = await readBody(c, requests.copy);
    // The copy takes room from the plan of the organisation named here, so a role in it is needed.
    if (organization_id) requireRole(backend, organization_id, userId);
    return answer<typeof STORAGE.COPY>(c, await owners.copy(pathId(c, "id"), userId, organization_id));
  });

  api.get(route(STORAGE.STATISTICS, "id"), (c) => {
    const { id, ...viewer } = admit(backend, c);
    return answer<typeof STORAGE.STATISTICS>(c, statisticsOf(id, viewer));
  });

  let cleaning = Promise.resolve();
  // The cleaning at the start also finishes removals that an earlier run left in `dropped_files`.
  clean(removeAbandoned);
  const endCleaning = every(CLEANING_INTERVAL, () => clean(removeAbandoned));
  return async () => {
    endCleaning();
    await cleaning;
  };

  /**
   * A file of the same person with this very content. Other people's don't count: knowing a hash must not open
   * the file behind it. Hashes of samples don't either: two files can share them.
   */
  function findSameContent({ user_id, size }: FileRow, { hash_algorithm, file_hash }: Presign) {
    if (hash_algorithm !== "sha256" || !file_hash) return undefined;
    return db.get<FileRow>`SELECT * FROM files WHERE user_id = ${user_id} AND sha256 = ${file_hash}
      AND size = ${size} AND confirmed_at IS NOT NULL`;
  }

  // Queues the work behind whatever is running, so that two cleanings don't overlap. Without the
  // `catch`, one failure would leave `cleaning` rejected, and the jobs chained after it would be
  // skipped.
  function clean(work: () => Promise<void>) {
    cleaning = cleaning
      .then(work)
      .catch((error) => console.error("[backend] files that nobody needs could not be removed:", error));
  }

  async function removeAbandoned() {
    // Both statements take effect or neither does: a row deleted without its note would leave a
    // content that no entry in `dropped_files` points to.
    db.transaction(() => {
      db.run`INSERT INTO dropped_files SELECT organization_id, id FROM files
        WHERE confirmed_at IS NULL AND created_at < ${isoTime(now() - UNCONFIRMED_LIFE)}`;
      db.run`DELETE FROM files WHERE id IN (SELECT id FROM dropped_files)`;
    });
    await removeDropped();
    await objects.removeUnless((id) => db.get`SELECT 1 FROM organizations WHERE id = ${id}` !== undefined);
  }

  /** Removes dropped files. Their contents go last, so that what a crash interrupts is done at the next start. */
  async function removeDropped() {
    for (const place of db.all<ObjectPlace>`SELECT organization_id, id FROM dropped_files`) {
      // Removing what is already gone does no harm, so a crash between these two steps costs only
      // a repeat. If the removal throws, the entry stays for a later cleaning.
      await objects.remove(place);
      db.run`DELETE FROM dropped_files WHERE id = ${place.id}`;
    }
  }
};
