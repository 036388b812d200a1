/*
 * Lets people with rights to a table give its form an address, look it up, replace it or take it
 * back, and fill the form in without one. Each route passes `admitToForm` first: an editor may
 * look and fill in, while changing the address takes a manager. A view has at most one row in
 * `form_shares`; sharing again keeps its address, and only refreshing gives a new one. Public
 * visitors are served by that row, so what is written here takes effect with their next request.
 */
import type { Context } from "hono";
import { z } from "zod";
import { FORM, FORM_PAGE, FORM_SHARE, type FormShareRecord } from "#protocol/api/form.ts";
import type { ResourceRole } from "#protocol/api/resource.ts";
import { TABLE_EVENT } from "#protocol/api/table.ts";
import { newAddress } from "../../access/links.ts";
import type { createPasswords } from "../../accounts/passwords.ts";
import type { Backend } from "../../core/backend.ts";
import { failure } from "../../core/failure.ts";
import { answer, languageOf, pathId, readBody, route } from "../../core/http.ts";
import { isoTime } from "../../core/time.ts";
import { findProject } from "../../projects/rights.ts";
import { findView, writeSettings } from "../catalog/viewRows.ts";
import { tellTable } from "../events.ts";
import { admitToTable } from "../rights.ts";
import { formFields } from "./formMeta.ts";
import { findShareOf, type FormShareRow } from "./schema.ts";
import { submitForm } from "./submitForm.ts";

const requests = {
  share: z.object({ password: z.string().max(200).optional() }),
  submit: z.object({ fields: z.record(z.string(), z.unknown()) }),
};

/** Forms for those who have the table: their addresses, and filling them in without one. */
export function formShareRoutes(backend: Backend, passwords: ReturnType<typeof createPasswords>) {
  const { api, db, hooks, now, url } = backend;
  // as for links: closed in the trash, it doesn't open again elsewhere
  hooks.on("spaceGone", ({ spaceId }) => {
    // Acts only where the space is a project; for others the shares stay.
    if (findProject(backend, spaceId))
      db.run`DELETE FROM form_shares WHERE view_id IN (
        SELECT table_views.id FROM table_views JOIN tables ON tables.id = table_id WHERE space_id = ${spaceId})`;
  });

  api.post(route(FORM.SUBMIT_VIEW, "table", "view"), async (c) => {
    const { fields } = await readBody(c, requests.submit);
    const { view, who, table } = admitToForm(c, "editor");
    // Rights are checked for the view's own table, so a path that pairs the view with another
    // table is refused.
    if (table.id !== pathId(c, "table")) throw failure("NOT_FOUND");
    const form = { table, view, who, values: fields, language: languageOf(c) };
    return answer<typeof FORM.SUBMIT_VIEW>(c, submitForm(backend, form));
  });

  api.get(route(FORM_SHARE.DETAIL, "view"), (c) => {
    const { view } = admitToForm(c, "editor");
    const share = findShareOf(backend, view.id);
    return answer<typeof FORM_SHARE.DETAIL>(c, { share: share ? recordOf(share) : null });
  });

  api.post(route(FORM_SHARE.CREATE, "view"), async (c) => {
    const { password } = await readBody(c, requests.share);
    // Asked before hashing as well, so that nobody without the right can make the server do that
    // slow work.
    admitToForm(c, "manager");
    const hash = password ? await passwords.hash(password) : null;
    // the right may have gone while the password was worked on
    const { view, who, table } = admitToForm(c, "manager");
    // From here to the insert nothing is awaited, so no other request can change the share between
    // reading and replacing it.
    const kept = findShareOf(backend, view.id);
    // strangers are asked what is on the form now, and not for whatever colleagues add to the table later
    if (view.visible_fields.length === 0) {
      writeSettings(backend, view.id, { visible_fields: formFields(backend, view).map(({ id }) => id) });
      tellTable(backend, table, TABLE_EVENT.VIEW, { table_id: table.id });
    }
    // `view_id` is unique, so the new row pushes out the old one, and address and creation time
    // are carried over by hand. Without a password in the request the old hash stays, an empty one
    // removes it, and any other sets a new one. `created_by` becomes whoever shared last, whose
    // rights decide which linked records strangers see.
    db.run`INSERT OR REPLACE INTO form_shares (id, view_id, password_hash, created_by, created_at)
      VALUES (${kept?.id ?? newAddress()}, ${view.id},
        ${password === undefined ? (kept?.password_hash ?? null) : hash}, ${who.userId},
        ${kept?.created_at ?? isoTime(now())})`;
    return answer<typeof FORM_SHARE.CREATE>(c, { share: recordOf(findShareOf(backend, view.id)!) });
  });

  api.post(route(FORM_SHARE.REFRESH, "view"), (c) => {
    const { view } = admitToForm(c, "manager");
    // Password and creation time stay. Where the form was never shared this changes no row, and
    // the lookup below ends in NOT_FOUND.
    db.run`UPDATE form_shares SET id = ${newAddress()} WHERE view_id = ${view.id}`;
    const share = findShareOf(backend, view.id);
    if (!share) throw failure("NOT_FOUND");
    return answer<typeof FORM_SHARE.REFRESH>(c, { share: recordOf(share) });
  });

  api.delete(route(FORM_SHARE.DELETE, "view"), (c) => {
    const { view } = admitToForm(c, "manager");
    // Deleting a share that isn't there changes nothing and gets the same answer.
    db.run`DELETE FROM form_shares WHERE view_id = ${view.id}`;
    return answer<typeof FORM_SHARE.DELETE>(c);
  });

  function admitToForm(c: Context, atLeast: ResourceRole) {
    const view = findView(db, pathId(c, "view"));
    const admitted = admitToTable(backend, c, view?.table_id, atLeast);
    // Comes after the check of rights, and also catches a view that doesn't exist, so callers can
    // count on a form.
    if (view?.view_type !== "form") throw failure("NOT_FOUND");
    return { ...admitted, view };
  }

  // Tells only whether there is a password, never its hash. Being a `const`, it may be used by the
  // handlers above, which run later, but not while the routes are being set up.
  const recordOf = ({ id, password_hash, created_at }: FormShareRow): FormShareRecord => ({
    share_id: id,
    url: url() + FORM_PAGE(id),
    has_password: password_hash !== null,
    created_at,
  });
}
