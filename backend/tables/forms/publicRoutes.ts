/*
 * Answers whoever has a form's address: shows the form, checks its password, takes files and
 * answers, and lists people or linked records to choose from. Requests find the open form through
 * `find`, and submitting, listing and uploading also pass `admit`, which asks for the password
 * and, where the form wants it, for signing in. Uploaded files wait in the storage under the
 * form's own context until `submitForm` claims them for the table. An hourly job discards those
 * that nobody claimed within a day.
 */
import type { Context } from "hono";
import { z } from "zod";
import { FORM, FORM_FILE_BYTES, FORM_PASSWORD_HEADER, type SharedForm } from "#protocol/api/form.ts";
import { createLinkLock } from "../../access/linkLock.ts";
import type { createPasswords } from "../../accounts/passwords.ts";
import type { Backend } from "../../core/backend.ts";
import { ApiFailure, failure, invalid } from "../../core/failure.ts";
import { answer, languageOf, limitBody, pathId, readBody, readQuery, route } from "../../core/http.ts";
import { createLimiter } from "../../core/limiter.ts";
import type { Actor } from "../../core/resourceDesk.ts";
import { DAY, every, HOUR, isoTime, MINUTE } from "../../core/time.ts";
import { profilesIn } from "../../organizations/profiles.ts";
import { contentType } from "../../storage/contentType.ts";
import type { LinkableQuestion } from "../catalog/linkable.ts";
import { passOn } from "../query/passOn.ts";
import { roleFor } from "../rights.ts";
import { findTable } from "../schema.ts";
import { formFailure } from "./failures.ts";
import { configOf, formFields, formMeta } from "./formMeta.ts";
import { findOpenForm, FORM_FILE_CONTEXT, type OpenForm } from "./schema.ts";
import { submitForm } from "./submitForm.ts";

const SUBMISSIONS_A_MINUTE = 30;
/** How much stands around the file in its form. */
const ENVELOPE_BYTES = 10_000;

/**
 * Query values arrive as text, so numbers are coerced before their range is checked: "50" becomes
 * 50, and a missing one takes the default. Values in `fields` stay unknown here, because only
 * `submitForm` knows the form's fields.
 */
const requests = {
  verify: z.object({ password: z.string().max(200) }),
  submit: z.object({ fields: z.record(z.string(), z.unknown()) }),
  people: z.object({ page_size: z.coerce.number().int().min(1).max(200).default(200) }),
  records: z.object({
    search: z.string().trim().default(""),
    page: z.coerce.number().int().min(1).default(1),
    page_size: z.coerce.number().int().min(1).max(100).default(50),
  }),
};

/** Forms for everybody who has their address. They learn what is on one, and nothing else of the table. */
export function publicFormRoutes(backend: Backend, passwords: ReturnType<typeof createPasswords>) {
  const { api, db, reader, sessions, storage, now } = backend;
  // One lock serves both `admit` and the verify route, so a password is checked the same way
  // whether it comes in the header or in the body.
  const opens = createLinkLock(backend, passwords);
  // Both limiters count by the share's id, so all visitors of one form share its 30 a minute.
  // Files are counted apart, so that uploads don't use up the submissions.
  const submissions = createLimiter(SUBMISSIONS_A_MINUTE, MINUTE, now);
  const files = createLimiter(SUBMISSIONS_A_MINUTE, MINUTE, now);

  api.get(route(FORM.DETAIL, "share"), async (c) => {
    const { share, view } = find(c);
    const needs_password = share.password_hash !== null;
    const needs_login = configOf(view).login_required === true;
    // Only a lacking password or sign-in means "closed"; any other failure, such as too many
    // guesses, goes on to the caller. The answer then has the title and what is needed, without
    // `form_meta`.
    const isOpen = await admit(c).then(
      () => true,
      (error: unknown) => {
        if (error instanceof ApiFailure && ["FORM_PASSWORD_REQUIRED", "UNAUTHORIZED"].includes(error.code))
          return false;
        throw error;
      },
    );
    const form: SharedForm = { title: configOf(view).title || view.name, needs_password, needs_login };
    return answer<typeof FORM.DETAIL>(c, { ...form, ...(isOpen && { form_meta: formMeta(backend, view) }) });
  });

  api.post(route(FORM.VERIFY, "share"), async (c) => {
    const { password } = await readBody(c, requests.verify);
    const { share, view } = find(c);
    const ok = await opens(share, password);
    return answer<typeof FORM.VERIFY>(c, ok ? { ok, form_meta: formMeta(backend, view) } : { ok });
  });

  api.post(route(FORM.SUBMIT, "share"), async (c) => {
    const { fields } = await readBody(c, requests.submit);
    const { share, ...form } = await admit(c);
    // Counted after admission, so that tries without the password don't use up the form's
    // submissions, and before the work, so that refused answers count as well.
    submissions.take(share.id);
    const done = submitForm(backend, { ...form, share, values: fields, language: languageOf(c) });
    return answer<typeof FORM.SUBMIT>(c, done);
  });

  api.get(route(FORM.COLLABORATORS, "share"), async (c) => {
    const { page_size } = readQuery(c, requests.people);
    const { table, view } = await admit(c);
    // The organization's people are told only where the form has a field to choose them in.
    // Otherwise the list is empty, which is no failure.
    const asksForPeople = formFields(backend, view).some(({ field_type }) => field_type === "user");
    const members = asksForPeople ? sessions.membersOf(table.organization_id).slice(0, page_size) : [];
    const collaborators = profilesIn(db, table.organization_id, members).map(({ id, nickname, avatar }) => ({
      id,
      name: nickname,
      avatar_url: avatar,
    }));
    return answer<typeof FORM.COLLABORATORS>(c, { collaborators });
  });

  api.get(route(FORM.LINK_RECORDS, "share", "field"), async (c) => {
    const { search, page, page_size } = readQuery(c, requests.records);
    const { share, view } = await admit(c);
    // Looked up among the form's fields and not the table's, so the id of a field that isn't asked
    // for ends in NOT_FOUND.
    const field = formFields(backend, view).find(({ id }) => id === pathId(c, "field"));
    const other = findTable(db, field?.options.foreignTableId ?? "");
    // a form shows no titles that whoever gave its address may not read
    if (!field || !other || !roleFor(backend, { userId: share.created_by }, other))
      throw failure("NOT_FOUND");
    const question: LinkableQuestion = {
      table: other,
      field,
      shown: [],
      search,
      searched: [],
      excluded: undefined,
      selected: [],
      onlySelected: false,
      page,
      pageSize: page_size,
    };
    return passOn(c, await reader("tables").ask("linkable", question));
  });

  api.post(route(FORM.FILES, "share"), async (c) => {
    const { share, table, view } = await admit(c);
    if (!formFields(backend, view).some(({ field_type }) => field_type === "attachment"))
      throw failure("NOT_FOUND");
    files.take(share.id);
    // Has to stand before `parseBody`, which reads the whole body. The allowance on top is for the
    // multipart text around a file of full size.
    await limitBody(c, FORM_FILE_BYTES + ENVELOPE_BYTES);
    const { file } = await c.req.parseBody();
    if (!(file instanceof File)) throw invalid("file", "there is no file");
    // Strangers have no id, so the file is put down to the table's owner, and `submitForm` claims
    // it under the same id. The share's id as `contextId` ties it to this address. Of a long name
    // the last 255 characters stay, which keeps its extension, and an unfit content type becomes
    // plain bytes.
    const { file_id, piece_size, pieces } = storage.expect({
      name: file.name.slice(-255) || "file",
      size: file.size,
      content_type: contentType.catch("application/octet-stream").parse(file.type),
      organization_id: table.organization_id,
      user_id: table.owner_id,
      context: FORM_FILE_CONTEXT,
      contextId: share.id,
    });
    // Slices count from 0 and the storage's pieces from 1. With pieces of 5 bytes, a file of 12
    // would go as 0–5, 5–10 and 10–12, numbered 1, 2 and 3; `slice` stops at the end by itself.
    for (const index of pieces.keys()) {
      const piece = file.slice(index * piece_size, (index + 1) * piece_size);
      await storage.takePiece(file_id, table.owner_id, index + 1, piece.stream());
    }
    const stored = await storage.putTogether(file_id, table.owner_id);
    return answer<typeof FORM.FILES>(c, {
      file_id,
      name: stored.file_name,
      size: stored.file_size,
      mime_type: stored.content_type,
    });
  });

  // Claimed files have the table's context by then, so this can't reach them. It runs once at the
  // start too, for what grew old while the backend was down.
  const clean = () => storage.discardUnclaimed(FORM_FILE_CONTEXT, isoTime(now() - DAY));
  clean();
  return every(HOUR, clean);

  function find(c: Context): OpenForm {
    const form = findOpenForm(backend, pathId(c, "share"));
    // An unknown address, a deleted view and an archived table all get the same answer.
    if (!form) throw failure("NOT_FOUND");
    return form;
  }

  /** `who` has no id where somebody isn't signed in. */
  async function admit(c: Context): Promise<OpenForm & { who: Actor }> {
    const form = find(c);
    // The password comes before signing in, so whoever lacks both is asked for the password first.
    if (!(await opens(form.share, passwordOf(c)))) throw formFailure("FORM_PASSWORD_REQUIRED");
    const userId = sessions.identify(c.req)?.userId ?? "";
    if (configOf(form.view).login_required && !userId) throw failure("UNAUTHORIZED");
    return { ...form, who: { userId } };
  }
}

/** The password in a request: headers take no Chinese, so it comes percent-encoded. */
function passwordOf(c: Context): string {
  // "%E8%8A%9D" becomes "芝". Something like "100%" isn't valid encoding and makes
  // `decodeURIComponent` throw, so it is tried as it was sent. No header counts as an empty
  // password.
  const sent = c.req.header(FORM_PASSWORD_HEADER) ?? "";
  try {
    return decodeURIComponent(sent);
  } catch {
    return sent;
  }
}
