/*
 * Checks, for the routes by which people reach each other's things, which role is the first to get
 * in and what the roles before it are answered. The table holds the expectations, and the list of
 * routes comes from a running test backend, so a route added there fails the test until the table
 * has it. The test unfolds the table into a map from method and path to row, then asks each route
 * as the roles that should stay outside and compares their statuses. Mismatches are gathered as
 * sentences and shown together at the end.
 */
import { expect, it, onTestFinished } from "vitest";
import { startTestBackend } from "../testing.ts";
import { type Role, ROLES, type Route, shareEverything } from "../../tests/sharedThings.ts";

/** Where people work with each other's things. A route that is new there needs a row below. */
const SHARED =
  /^\/(kivdoc|kivdata|kivslide|collab|context\/(resources|items|collections|workspaces|projects)|im\/(conversations|projects))\b/;

/**
 * One expectation, shared by the routes that behave alike. The first two fields depend on each
 * other: refused has one status for each role that stands before first in ROLES, in that order, so
 * moving first up or down also changes how many statuses are due.
 */
interface Row {
  /** The first of the roles that gets in; null where this world lacks what the route is about, such as a job. */
  first: Role | null;
  /**
   * What people are answered who can't do as much as those before them. Whoever may read a thing learns that they may
   * not do more: 403.
   */
  refused: string;
  /**
   * One path to a line, after its methods, with single spaces between them: "GET POST
   * /im/conversations" stands for two routes. Parameters are written as the backend names them,
   * because the text is compared and not matched as a pattern, so :id and :field are different
   * paths here.
   */
  routes: string;
}

/**
 * Read refused from the left. With first "editor" and "401 404 403 403", nobody gets 401, a
 * stranger 404, a colleague 403 and a viewer 403, and the editor gets in. The position counts, as
 * the statuses needn't follow a pattern: "401 403 404 403" answers the stranger and the colleague
 * the other way round. That is why several rows can have the same first. Rows with null are not
 * asked at all, but they keep their routes from being reported as unknown.
 */
const TABLE: Row[] = [
  {
    first: "nobody",
    refused: "",
    routes: `
    GET /kivdata/forms/:share
    GET /kivdata/forms/:share/collaborators
    GET /kivdata/forms/:share/link-records/:field
    POST /kivdata/forms/:share/submit
    POST /kivdata/forms/:share/verify
    GET /kivslide/drawing/page`,
  },
  {
    first: "stranger",
    refused: "401",
    routes: `
    POST /context/items/move
    POST /context/items/restore
    POST /context/items/trash
    GET /context/projects/invitations/pending
    PUT /im/conversations/:id/agent-replies/:ref
    POST /kivdata/import/file-preview
    GET /kivdata/shared-with-me
    POST /kivdata/sql
    GET /kivdata/tables
    POST /kivdoc/import/files
    POST /kivdoc/import/text
    GET /kivdoc/imported
    GET /kivdoc/shared-with-me
    POST /kivslide/parse-pptx
    POST /kivslide/projects/import-pptx
    GET /kivslide/shared-with-me`,
  },
  {
    first: "colleague",
    refused: "401 403",
    routes: `
    GET /context/projects
    GET /context/workspaces
    GET POST /im/conversations
    POST /kivdoc/import/jobs
    POST /kivdoc/import/markdown`,
  },
  {
    first: "viewer",
    refused: "401 404 403",
    routes: `
    GET /collab/v1/versions
    POST /context/items/:id/visit
    GET /context/projects/:id/files/:itemId/download-url
    GET /context/resources/:type/:id/collaborators
    GET /context/resources/:type/:id/readers
    GET /context/workspaces/:id/files/:itemId/download-url
    POST /kivdata/export/csv
    POST /kivdata/export/excel
    POST /kivdata/export/json
    POST /kivdata/export/pdf
    GET /kivdata/fields/:id
    GET /kivdata/fields/:id/explain
    GET /kivdata/fields/:id/references
    GET /kivdata/records/:id
    GET /kivdata/records/:record/attachments
    GET /kivdata/tables/:id
    GET POST /kivdata/tables/:id/export/stats
    GET /kivdata/tables/:id/fields
    GET /kivdata/tables/:id/import/template
    GET /kivdata/tables/:id/link-fields/:field/fields
    GET /kivdata/tables/:id/link-fields/:field/records
    POST /kivdata/tables/:id/link-fields/:field/records/named
    GET /kivdata/tables/:id/record-comment-counts
    GET /kivdata/tables/:id/records
    GET /kivdata/tables/:id/records/:record/comment-mention-candidates
    GET POST /kivdata/tables/:id/records/:record/comments
    POST /kivdata/tables/:id/records/search
    POST /kivdata/tables/:id/records/search-count
    GET /kivdata/tables/:id/stats
    GET /kivdata/tables/:id/undo-stacks
    GET /kivdata/tables/:id/views
    POST /kivdata/views/:id/records
    POST /kivdata/views/:id/statistics
    GET /kivdoc/documents/:id
    POST /kivdoc/documents/:id/comment-attachments/presign-upload
    GET /kivdoc/documents/:id/comment-mention-candidates
    GET POST /kivdoc/documents/:id/comment-threads
    PATCH /kivdoc/documents/:id/comment-threads/:thread
    POST /kivdoc/documents/:id/comment-threads/:thread/messages
    GET POST /kivdoc/documents/:id/comments
    GET /kivdoc/documents/:id/export
    GET /kivdoc/documents/:id/html-blocks/:blockId/browser-link
    GET /kivdoc/documents/:id/markdown
    POST /kivdoc/documents/:id/recovery-drafts
    GET /kivdoc/documents/:id/text-export
    GET /kivslide/projects/:id
    POST /kivslide/projects/:id/export
    GET /kivslide/projects/:id/faults
    POST /kivslide/projects/:id/recovery-drafts`,
  },
  {
    first: "viewer",
    refused: "401 404 404",
    routes: `
    GET /context/collections
    GET /context/projects/:id
    GET /context/projects/:id/activities
    GET /context/projects/:id/deliverables
    GET /context/projects/:id/memberships
    GET /context/projects/:id/tasks
    GET /context/projects/:id/tasks/:task
    GET POST /context/projects/:id/tasks/:task/comments
    GET /context/projects/:id/tasks/:task/events
    GET /context/workspaces/:id/app-settings
    GET /context/workspaces/:id/items
    GET /context/workspaces/:id/search
    GET /im/conversations/:id
    GET /im/conversations/:id/agent-replies
    POST /im/conversations/:id/members
    GET POST /im/conversations/:id/messages
    DELETE PUT /im/conversations/:id/messages/:seq/pin
    DELETE PUT /im/conversations/:id/messages/:seq/reactions/:emoji
    GET /im/conversations/:id/messages/:seq/thread
    PATCH /im/conversations/:id/mine
    GET /im/conversations/:id/pins
    POST /im/conversations/:id/read
    POST /im/conversations/:id/typing
    POST /im/projects/:id`,
  },
  {
    first: "editor",
    refused: "401 403 404 403",
    routes: `
    POST /kivdata/tables
    POST /kivdoc/documents
    POST /kivslide/projects`,
  },
  {
    first: "editor",
    refused: "401 404 403 403",
    routes: `
    POST /collab/v1/versions
    PATCH /context/items/:id
    POST /kivdata/attachments/reuse
    POST /kivdata/attachments/uploads
    POST /kivdata/fields
    PUT /kivdata/fields/:field/convert-to-attachment
    DELETE PUT /kivdata/fields/:id
    PUT /kivdata/fields/:id/convert
    PUT /kivdata/fields/:id/convert-to-attachment
    POST /kivdata/fields/:id/convert/check
    POST /kivdata/fields/:id/convert/preview
    POST /kivdata/import/csv
    POST /kivdata/import/excel
    POST /kivdata/import/json
    POST /kivdata/import/preview
    POST /kivdata/records
    DELETE /kivdata/records/:id
    GET /kivdata/records/:id/history
    POST /kivdata/records/bulk-create
    POST /kivdata/records/bulk-delete
    POST /kivdata/records/bulk-update
    POST /kivdata/records/move
    POST /kivdata/records/sub-record
    PATCH /kivdata/tables/:id
    POST /kivdata/tables/:id/fields/bulk-create
    POST /kivdata/tables/:id/fields/reorder
    GET /kivdata/tables/:id/history
    POST /kivdata/tables/:id/import/file
    POST /kivdata/tables/:id/records/update-by-filter
    POST /kivdata/tables/:id/redo
    POST /kivdata/tables/:id/undo
    GET /kivdata/tables/:id/versions
    DELETE /kivdata/tables/:id/versions/:version
    POST /kivdata/tables/:id/views/reorder
    POST /kivdata/views
    DELETE PATCH /kivdata/views/:id
    PATCH /kivdata/views/:id/column-meta
    GET /kivdata/views/:view/form-share
    PATCH /kivdoc/documents/:id
    POST /kivdoc/documents/:id/content
    POST /kivdoc/documents/:id/edits
    PATCH PUT /kivslide/projects/:id
    POST /kivslide/projects/:id/edits
    POST /kivslide/projects/:id/save-pages
    POST /kivslide/projects/:id/save-pages-v2`,
  },
  {
    first: "editor",
    refused: "401 404 403 404",
    routes: `
    PATCH /collab/v1/versions/:id
    GET /collab/v1/versions/:id/preview
    POST /collab/v1/versions/:id/restore`,
  },
  {
    first: "editor",
    refused: "401 404 404 403",
    routes: `
    POST /context/projects/:id/tasks
    PATCH /context/projects/:id/tasks/:task
    POST /context/projects/:id/tasks/all`,
  },
  {
    first: "editor",
    refused: "401 404 404 404",
    routes: `
    POST /context/collections
    DELETE PATCH /context/collections/:id
    POST /context/collections/:id/restore
    PUT /context/workspaces/:id/app-settings
    GET /context/workspaces/:id/trash
    POST /context/workspaces/:id/trash/empty`,
  },
  {
    first: "manager",
    refused: "401 404 403 403 403",
    routes: `
    POST /context/items/:id/archive
    POST /context/items/:id/restore
    POST /context/resources/:type/:id/collaborators
    DELETE PATCH /context/resources/:type/:id/collaborators/:userId
    DELETE GET POST /context/resources/:type/:id/share
    DELETE /kivdata/tables/:id
    POST /kivdata/tables/:id/archive
    DELETE /kivdata/tables/:id/permanent
    DELETE /kivdata/tables/:id/records/:record/comments/:comment
    POST /kivdata/tables/:id/restore
    POST /kivdata/tables/:id/restore-from-trash
    POST /kivdata/tables/:id/trash
    DELETE POST /kivdata/views/:view/form-share
    POST /kivdata/views/:view/form-share/refresh
    DELETE /kivdoc/documents/:id/comment-threads/:thread
    DELETE /kivdoc/documents/:id/comment-threads/:thread/messages/:message
    DELETE /kivdoc/documents/:id/comments/:comment
    DELETE /kivdoc/documents/:id/permanent
    POST /kivdoc/documents/:id/restore-from-trash
    POST /kivdoc/documents/:id/trash
    DELETE /kivslide/projects/:id/permanent
    POST /kivslide/projects/:id/restore-from-trash
    POST /kivslide/projects/:id/trash`,
  },
  {
    first: "manager",
    refused: "401 404 404 403 403",
    routes: `
    PATCH /context/projects/:id
    GET POST /context/projects/:id/invitations
    DELETE /context/projects/:id/invitations/:invitation
    DELETE /context/projects/:id/memberships/:member
    DELETE /context/projects/:id/tasks/:task/comments/:comment`,
  },
  {
    first: "owner",
    refused: "401 404 403 403 403 403",
    routes: `
    PATCH /kivdoc/documents/:id/comment-threads/:thread/messages/:message`,
  },
  {
    first: "owner",
    refused: "401 404 404 403 403 403",
    routes: `
    POST /context/projects/:id/archive
    PATCH /context/projects/:id/memberships/:member
    POST /context/projects/:id/restore
    POST /context/projects/:id/tasks/:task/complete
    POST /context/projects/:id/tasks/:task/respond
    POST /context/projects/:id/tasks/:task/runs
    POST /context/projects/:id/tasks/:task/visibility
    POST /context/projects/:id/trash
    PATCH /im/conversations/:id
    DELETE /im/conversations/:id/members/:memberId
    DELETE PATCH /im/conversations/:id/messages/:seq
    GET /im/conversations/:id/messages/:seq/receipts`,
  },
  {
    first: "owner",
    refused: "401 404 404 404 404 404",
    routes: `
    POST /context/projects/:id/memberships
    POST /context/projects/:id/workspace`,
  },
  {
    first: null,
    refused: "",
    routes: `
    POST /collab/v1/space-checkpoint
    GET /collab/v1/space-checkpoint/:id/list
    GET /collab/v1/space-checkpoint/detail/:id
    GET /collab/v1/table/:id/auth
    POST /context/projects
    POST /context/projects/:id/files
    DELETE /context/projects/:id/permanent
    POST /context/projects/:id/restore-from-trash
    POST /context/projects/invitations/:id/respond
    POST /context/resources/:type/:id/share/refresh
    POST /context/workspaces
    DELETE PATCH /context/workspaces/:id
    PATCH /context/workspaces/:id/approval-grant
    POST /context/workspaces/:id/files
    GET POST /context/workspaces/:id/subagents
    DELETE PATCH /context/workspaces/:id/subagents/:subagentId
    POST /context/workspaces/ensure-home
    POST /im/conversations/:id/agent-replies/:ref/retry
    GET /im/conversations/:id/files/:fileId
    PATCH /im/conversations/:id/members/:memberId
    POST /im/conversations/:id/messages/:seq/agent-task
    PUT /im/conversations/:id/owner
    POST /kivdata/attachments/access-url
    DELETE /kivdata/attachments/references/:reference
    POST /kivdata/attachments/uploads/:task/items/:item/abort
    POST /kivdata/attachments/uploads/:task/items/:item/complete
    POST /kivdata/attachments/uploads/:task/items/:item/part
    POST /kivdata/attachments/uploads/:task/items/:item/report-part
    POST /kivdata/forms/:share/files
    GET /kivdata/records/:id/history/:history/snapshot
    POST /kivdata/records/:id/restore
    GET POST /kivdata/spaces/:space/tables
    GET /kivdata/tables/:id/history/:history/snapshot
    PATCH /kivdata/tables/:id/records/:record/comment-threads/:thread/status
    POST /kivdata/tables/:id/restore-version
    POST /kivdata/tables/:id/versions
    PATCH /kivdata/tables/:id/versions/:version
    POST /kivdata/tables/:table/views/:view/form-submit
    GET /kivdoc/documents/:id/comment-attachments/:file
    POST /kivdoc/documents/:id/comment-attachments/confirm-upload
    GET /kivdoc/documents/:id/html-artifacts/:fileId
    GET /kivdoc/documents/:id/image-assets/:fileId
    GET /kivdoc/import/jobs/:id
    GET /kivdoc/import/jobs/:id/result
    GET /kivslide/drawing/:ticket/file
    GET /kivslide/drawing/:ticket/picture
    GET /kivslide/import-pptx-status/:id
    GET /kivslide/projects/:id/picture`,
  },
];

// A GET is also asked as the first role itself, which must not get 401, 403 or 404; another
// status, even 400, counts as being let in. For the other methods the first role isn't asked, so
// their rows show who is refused and no write is made in that role's name.
it("each route lets in who should be, and refuses everybody else", async () => {
  const backend = await startTestBackend();
  // Registered before anything is shared, so that the backend is closed even if the set-up throws
  // or the expectation fails.
  onTestFinished(() => backend.close());
  // Called once for the whole test: the routes are asked one after another about the same shared
  // things. What it returns sends a route's request in the name of a role and resolves to the
  // status of the answer.
  const ask = await shareEverything(backend);
  const rows = new Map<string, Row>(
    TABLE.flatMap((row) =>
      row.routes.split("\n").flatMap((line) => {
        // Reversing puts the path first and leaves the methods as the rest: "DELETE PUT /a"
        // becomes "/a", "PUT", "DELETE". The empty line after each opening backtick becomes a
        // single empty string, so it has a path of "" and no methods, and adds nothing to the map.
        const [path = "", ...methods] = line.trim().split(" ").toReversed();
        // The key must be built just like the name in the loop below, or the lookup finds no row.
        // If a route stood in two rows, the later one would count, since a Map keeps the last
        // value for a key.
        return methods.map((method) => [`${method} ${path}`, row] as const);
      }),
    ),
  );
  // Gathered instead of thrown at the first mismatch, so that one run shows each route that needs
  // attention.
  const wrong = new Array<string>();
  for (const route of routesOf(backend.routes)) {
    // The table writes paths without a slash at the end, so "/kivdata/tables/" is looked up as
    // "/kivdata/tables". The lookbehind wants a character before the slash, which would leave a
    // lone "/" as it is. The request itself still uses the route as it was listed.
    const name = `${route.method} ${route.path.replace(/(?<=.)\/$/, "")}`;
    const row = rows.get(name);
    if (!row) wrong.push(`${name} has no row: who may ask it?`);
    // Skips two cases: a route without a row, which has just been reported, and a row whose first
    // is null.
    if (!row?.first) continue;
    // The roles before the first, without it: for "viewer" these are nobody, stranger and
    // colleague. For "nobody" the slice is empty, its answers join to "", and that equals the
    // empty refused of that row.
    const outside = ROLES.slice(0, ROLES.indexOf(row.first));
    // The answers come back in the order of the roles, whichever request ends first, so they can
    // be compared with refused by position.
    const answers = await Promise.all(outside.map((role) => ask(role, route)));
    // The comparison is exact. A role that gets in too early fails it, and so does one that is
    // refused with another status, such as 403 where 404 would hide that the thing exists.
    if (answers.join(" ") !== row.refused)
      wrong.push(`${name} answers ${answers.join(" ")}, not ${row.refused}`);
    // or the path would lead nowhere, and refuse everybody
    if (route.method === "GET" && [401, 403, 404].includes(await ask(row.first, route)))
      wrong.push(`${name} refuses the ${row.first}, too`);
  }
  // An empty list is the only success; otherwise the difference prints the gathered sentences.
  expect(wrong).toEqual([]);
});

/**
 * Picks the routes to be asked. It is declared after the test that uses it, which works because
 * the test's body runs only once the module has been loaded.
 */
const routesOf = (all: readonly Route[]): Route[] => {
  // Keyed by method and path, so that a route which is listed several times is asked once.
  const known = new Map(all.map((route) => [`${route.method} ${route.path}`, route]));
  // "ALL" is no method that a request could have, so such entries are left out. The pattern is
  // anchored at the start and ends at a word boundary: "/im/projects/:id" passes,
  // "/im/projectsettings" doesn't.
  return [...known.values()].filter(({ method, path }) => method !== "ALL" && SHARED.test(path));
};
