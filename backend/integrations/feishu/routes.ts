/*
 * Registers the HTTP routes for connecting an organisation to Feishu, browsing there, and starting
 * and steering imports. The handlers find out who asks, check the input against a schema and leave
 * the work to the accounts, the browse functions or the imports, all of which share one accounts
 * object. Routes with the organisation in their path go through admit. The others take the person
 * from the session, and those that name an organisation in the body check it once that is read.
 * The return page is the exception, as it works without a session.
 */
import { html } from "hono/html";
import { z } from "zod";
import {
  FEISHU,
  FEISHU_EVENT,
  FEISHU_RETURN_PATH,
  type FeishuSignedInPayload,
} from "#protocol/api/feishu.ts";
import { languageFrom } from "#protocol/language.ts";
import { requirePlace } from "../../access/roles.ts";
import type { Backend } from "../../core/backend.ts";
import { ApiFailure } from "../../core/failure.ts";
import { answer, languageOf, localized, pathId, readBody, readQuery, route } from "../../core/http.ts";
import { drawPage, PAGE_HEADERS } from "../../core/quietPage.ts";
import { admit, requireRole } from "../../organizations/rights.ts";
import { createFeishuAccounts } from "./accounts.ts";
import { FEISHU_SCOPES, type FeishuAddresses } from "./addresses.ts";
import { bitableTables, driveFolder, driveRoot, wikiNodes, wikiSpaces } from "./browse.ts";
import { createFeishuImports } from "./imports.ts";
import { scanRelations } from "./relations.ts";
import { RETURN_TEXTS } from "./returnTexts.ts";

/**
 * Holds for tables and documents separately, so one import can name up to 500 of each.
 */
const MOST_CHOSEN = 500;

/**
 * Tokens can't be empty. They end up in the paths of requests to Feishu.
 */
const token = z.string().min(1).max(200);
const name = z.string().max(1000).optional();
const table = z.object({ app_token: token, table_id: token, name });
const document = z.object({ doc_token: token, name });

/**
 * An import has to name at least one table or document; two empty lists are refused. In choice the
 * document is tried first, so a body with a valid doc_token is read as a document, and
 * imports.cancel tells the two apart by that same key.
 */
const requests = {
  app: z.object({
    region: z.enum(["feishu", "lark"]),
    app_id: z.string().trim().min(1).max(200),
    app_secret: z.string().trim().min(1).max(500),
  }),
  nodes: z.object({ parent_node_token: token.optional() }),
  relations: z.object({ organization_id: z.string(), tables: z.array(table).min(1).max(MOST_CHOSEN) }),
  import: z
    .object({
      organization_id: z.string(),
      space_id: z.string().nullable(),
      collection_id: z.string().nullable(),
      tables: z.array(table).max(MOST_CHOSEN),
      documents: z.array(document).max(MOST_CHOSEN),
      include_attachments: z.boolean(),
    })
    .refine(({ tables, documents }) => tables.length + documents.length > 0),
  choice: z.union([document, table]),
};

/** Feishu, for the organisations that have an app there: only its server may know the app's secret. */
export function feishuRoutes(backend: Backend, addresses?: FeishuAddresses) {
  const { api, app, events, sessions } = backend;
  // Made once and handed to the imports as well, so that the routes and the background work use
  // the same accounts.
  const accounts = createFeishuAccounts(backend, addresses);
  const imports = createFeishuImports(backend, accounts);

  // Answered both when the state is asked for and after the app is set, so the window needs no
  // second request to be up to date.
  const stateOf = (organizationId: string, userId: string) => ({
    app: accounts.appOf(organizationId),
    is_signed_in: accounts.isSignedIn(organizationId, userId),
    return_address: accounts.returnAddress(),
    scopes: FEISHU_SCOPES,
  });

  api.get(route(FEISHU.STATE, "id"), (c) => {
    const { id, userId } = admit(backend, c);
    return answer<typeof FEISHU.STATE>(c, stateOf(id, userId));
  });

  api.put(route(FEISHU.SET_APP, "id"), async (c) => {
    // Setting or removing the app concerns the whole organisation and asks for an admin. Signing
    // in and out below concerns one's own account and doesn't.
    const { id, userId } = admit(backend, c, "admin");
    accounts.setApp(id, userId, await readBody(c, requests.app));
    return answer<typeof FEISHU.SET_APP>(c, stateOf(id, userId));
  });

  api.delete(route(FEISHU.REMOVE_APP, "id"), (c) => {
    const { id, userId } = admit(backend, c, "admin");
    // null is how setApp is told to remove the app.
    accounts.setApp(id, userId, null);
    return answer<typeof FEISHU.REMOVE_APP>(c);
  });

  api.post(route(FEISHU.SIGN_IN, "id"), (c) => {
    const { id, userId } = admit(backend, c);
    // Only answers the address to open. The sign-in is completed later by the return route below,
    // in another request.
    return answer<typeof FEISHU.SIGN_IN>(c, { authorize_url: accounts.beginSignIn(id, userId) });
  });

  api.delete(route(FEISHU.SIGN_OUT, "id"), (c) => {
    const { id, userId } = admit(backend, c);
    accounts.signOut(id, userId);
    return answer<typeof FEISHU.SIGN_OUT>(c);
  });

  // in the person's browser, which isn't signed in here: the state says who began
  app.get(FEISHU_RETURN_PATH, async (c) => {
    // A missing parameter becomes an empty string, so endSignIn is the one place that decides
    // whether the two are valid.
    const { state = "", code = "" } = c.req.query();
    const texts = localized(c, RETURN_TEXTS);
    let problem: string | undefined;
    try {
      const { userId, organizationId } = await accounts.endSignIn(state, code);
      // The window that began the sign-in isn't the one showing this page, so it learns of the
      // success through this event. The audience is that one person.
      events.publish({
        type: FEISHU_EVENT.SIGNED_IN,
        payload: { organization_id: organizationId } satisfies FeishuSignedInPayload,
        audience: { userId },
        organizationId,
      });
    } catch (error) {
      // Only an ApiFailure has a message for people and is shown on the page. Other errors go on
      // to the general handling.
      if (!(error instanceof ApiFailure)) throw error;
      problem = error.messageIn(languageOf(c));
    }
    const title = problem ? texts.failed : texts.done;
    // The html tag escapes what is inserted, so neither the texts nor the message can bring markup
    // into the page.
    const body = html`<h1>${title}</h1>
      <p>${problem ?? texts.goBack}</p>`;
    const language = languageFrom(c.req.header("Accept-Language"));
    // The status follows the outcome too: 400 with a problem, 200 without.
    return c.html(drawPage({ language, title, body }), problem ? 400 : 200, PAGE_HEADERS);
  });

  api.get(route(FEISHU.DRIVE_ROOT, "id"), async (c) => {
    const { id, userId } = admit(backend, c);
    // The clients for browsing are made per request and without a signal of their own, unlike
    // those of an import.
    const folder_token = await driveRoot(accounts.clientFor(id, userId));
    return answer<typeof FEISHU.DRIVE_ROOT>(c, { folder_token });
  });

  api.get(route(FEISHU.DRIVE_FOLDER, "id", "folder"), async (c) => {
    const { id, userId } = admit(backend, c);
    const items = await driveFolder(accounts.clientFor(id, userId), pathId(c, "folder"));
    return answer<typeof FEISHU.DRIVE_FOLDER>(c, { items });
  });

  api.get(route(FEISHU.WIKI_SPACES, "id"), async (c) => {
    const { id, userId } = admit(backend, c);
    return answer<typeof FEISHU.WIKI_SPACES>(c, { items: await wikiSpaces(accounts.clientFor(id, userId)) });
  });

  api.get(route(FEISHU.WIKI_NODES, "id", "space"), async (c) => {
    const { id, userId } = admit(backend, c);
    // The parent is optional; without it wikiNodes gets undefined.
    const { parent_node_token } = readQuery(c, requests.nodes);
    const items = await wikiNodes(accounts.clientFor(id, userId), pathId(c, "space"), parent_node_token);
    return answer<typeof FEISHU.WIKI_NODES>(c, { items });
  });

  api.get(route(FEISHU.TABLES, "id", "bitable"), async (c) => {
    const { id, userId } = admit(backend, c);
    const tables = await bitableTables(accounts.clientFor(id, userId), pathId(c, "bitable"));
    return answer<typeof FEISHU.TABLES>(c, { tables });
  });

  api.post(FEISHU.SCAN_RELATIONS, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { organization_id, tables } = await readBody(c, requests.relations);
    // The organisation comes from the body here, so the path gives admit nothing to check. This
    // has to stand before the client is made for that organisation.
    requireRole(backend, organization_id, userId);
    const preview = await scanRelations(accounts.clientFor(organization_id, userId), tables);
    return answer<typeof FEISHU.SCAN_RELATIONS>(c, preview);
  });

  api.get(FEISHU.TASKS, (c) => {
    const { userId } = sessions.signedIn(c.req);
    return answer<typeof FEISHU.TASKS>(c, { tasks: imports.tasksOf(userId) });
  });

  api.post(FEISHU.IMPORT, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const request = await readBody(c, requests.import);
    // Checked before the start, while the answer can still be a refusal. Once the import runs, a
    // place that has gone only leads to another one and sets is_misplaced.
    requirePlace(backend, userId, request);
    // Fixed at the start, because the background work has no request to read it from. The notes in
    // documents and the messages about failures use it. The answer carries only the id, with which
    // the window asks for the progress.
    const task_id = imports.start(userId, request, languageFrom(c.req.header("Accept-Language")));
    return answer<typeof FEISHU.IMPORT>(c, { task_id }, 201);
  });

  api.get(route(FEISHU.TASK, "task"), (c) => {
    const { userId } = sessions.signedIn(c.req);
    // The language of this request applies to the error of a finished import, which can differ
    // from the one it was started with.
    return answer<typeof FEISHU.TASK>(c, imports.find(userId, pathId(c, "task"), languageOf(c)));
  });

  api.post(route(FEISHU.SKIP_TABLE, "task"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    // The body has the same shape as a table in an import. Only its two tokens are compared, so a
    // missing or changed name does no harm.
    imports.skip(userId, pathId(c, "task"), await readBody(c, table));
    return answer<typeof FEISHU.SKIP_TABLE>(c);
  });

  api.post(route(FEISHU.CANCEL, "task"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    // Takes a table or a document. What has already been created or has failed can't be cancelled
    // and gives NOT_FOUND.
    imports.cancel(userId, pathId(c, "task"), await readBody(c, requests.choice));
    return answer<typeof FEISHU.CANCEL>(c);
  });
}
