import { z } from "zod";
import { type ImportPptxQuery, SLIDE } from "#protocol/api/slide.ts";
import { newId } from "#protocol/ids.ts";
import type { Language } from "#protocol/language.ts";
import { requirePlace } from "../../access/roles.ts";
import type { Backend } from "../../core/backend.ts";
import { ApiFailure, failure } from "../../core/failure.ts";
import { answer, languageOf, localized, pathId, readQuery, route } from "../../core/http.ts";
import { inOwnFolder } from "../../core/ownFolder.ts";
import { isoTime } from "../../core/time.ts";
import { withSlash } from "../paths.ts";
import { type ImportedDeck, importPptx, parsePptx, receivePptx } from "./importPptx.ts";

const MEGABYTE = 1024 * 1024;
/** A form is a little longer than its file, and bytes as text a third. */
const MOST_BYTES = { form: 51 * MEGABYTE, text: 135 * MEGABYTE };
const DAY = 24 * 60 * 60_000;
const JOB = "slides.import";
/** What the storage calls the owner of files that somebody only looks at. */
const PREVIEW_CONTEXT = "slide.preview";

const place = z.object({
  organization_id: z.string(),
  space_id: z.string().optional(),
  collection_id: z.string().optional(),
});

/** What a deck is called whose file has no name. */
const UNTITLED: Record<Language, string> = {
  "zh-CN": "未命名演示文稿",
  "zh-TW": "未命名簡報",
  en: "Untitled Presentation",
  ja: "無題のプレゼンテーション",
  ko: "제목 없는 프레젠테이션",
  de: "Präsentation ohne Titel",
  fr: "Présentation sans titre",
  es: "Presentación sin título",
};

/** Presentations of other programs: as decks, and to look at. */
export function importRoutes(backend: Backend) {
  const { api, db, jobs, sessions, storage, now } = backend;

  api.on("POST", withSlash(SLIDE.IMPORT_PPTX), async (c) => {
    const who = sessions.actor(c.req);
    const query = readQuery(c, place) as ImportPptxQuery;
    const named = { ...query, untitled: localized(c, UNTITLED) };
    const { organization_id, space_id = null } = query;
    requirePlace(backend, who.userId, { organization_id, space_id });
    const started = Promise.withResolvers<string>();
    // its folder stays until the work is done, for which nobody waits here
    inOwnFolder(async (folder) => {
      const file = await receivePptx(c, folder, MOST_BYTES.form);
      const done = Promise.withResolvers<void>();
      const work = (job: { signal: AbortSignal }) =>
        importPptx(backend, who, file, named, job.signal).finally(done.resolve);
      started.resolve(jobs.start(JOB, who, work));
      await done.promise;
    }).catch(started.reject);
    const task_id = await started.promise;
    return answer<typeof SLIDE.IMPORT_PPTX>(c, { task_id });
  });

  api.on("GET", withSlash(route(SLIDE.IMPORT_STATUS, "id")), (c) => {
    const { userId } = sessions.signedIn(c.req);
    const job = jobs.find<ImportedDeck>(JOB, pathId(c, "id"), userId);
    if (!job) throw failure("NOT_FOUND");
    if (job.state === "running") return answer<typeof SLIDE.IMPORT_STATUS>(c, { status: "processing" });
    if (job.result) return answer<typeof SLIDE.IMPORT_STATUS>(c, { status: "completed", result: job.result });
    const refusal = job.failure instanceof ApiFailure ? job.failure : failure("INTERNAL_ERROR");
    return answer<typeof SLIDE.IMPORT_STATUS>(c, {
      status: "failed",
      error: refusal.messageIn(languageOf(c)),
      ...refusal.reason,
    });
  });

  // ---- Only to look at

  storage.judge(PREVIEW_CONTEXT, (userId, id) => previewOf(id)?.user_id === userId);
  const previewOf = (id: string) =>
    db.get<{ user_id: string }>`SELECT user_id FROM slide_previews WHERE id = ${id}`;

  /** Nobody looks at a file for longer than a day without opening it anew. */
  const forgetOld = () => {
    const before = isoTime(now() - DAY);
    for (const { id } of db.all<{ id: string }>`SELECT id FROM slide_previews WHERE created_at < ${before}`) {
      storage.drop(PREVIEW_CONTEXT, id);
      db.run`DELETE FROM slide_previews WHERE id = ${id}`;
    }
  };

  forgetOld();
  jobs.forget(JOB, now() - DAY);

  api.on("POST", withSlash(SLIDE.PARSE_PPTX), async (c) => {
    const who = sessions.actor(c.req);
    const [organization_id] = sessions.organizationsOf(who.userId);
    if (!organization_id) throw failure("PERMISSION_DENIED");
    forgetOld();
    const id = newId(now());
    db.run`INSERT INTO slide_previews (id, user_id, created_at) VALUES (${id}, ${who.userId}, ${isoTime(now())})`;
    const read = await inOwnFolder(async (folder) =>
      parsePptx(backend, who, await receivePptx(c, folder, MOST_BYTES.text), {
        context: PREVIEW_CONTEXT,
        id,
        organization_id,
      }),
    );
    return answer<typeof SLIDE.PARSE_PPTX>(c, read);
  });
}
