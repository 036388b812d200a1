import { COLLECTION, RESOURCE_SHARING, type ItemPage } from "#protocol/api/resource.ts";
import { DOCUMENT, DOCUMENT_COMMENT } from "#protocol/api/document.ts";
import { FORM_SHARE } from "#protocol/api/form.ts";
import { IM } from "#protocol/api/im.ts";
import { ORGANIZATION } from "#protocol/api/organization.ts";
import type { Endpoint } from "#protocol/api/path.ts";
import { PROJECT } from "#protocol/api/project.ts";
import { PROJECT_TASK } from "#protocol/api/projectTask.ts";
import { SLIDE } from "#protocol/api/slide.ts";
import { RECORD_COMMENT, VIEW } from "#protocol/api/table.ts";
import { VERSION } from "#protocol/api/version.ts";
import { newId } from "#protocol/ids.ts";
import { projectsIn } from "../backend/projects/testing.ts";
import { createTableClient } from "../backend/tables/testing.ts";
import type { TestBackend, TestPerson } from "../backend/testing.ts";

export interface Route {
  method: string;
  path: string;
}

/** Who asks, from those who have nothing to do with a thing to whoever owns it. */
export const ROLES = ["nobody", "stranger", "colleague", "viewer", "editor", "manager", "owner"] as const;
export type Role = (typeof ROLES)[number];

/** A project with one of everything that people share, and somebody in each role. Answers what asks a route in one of them. */
export async function shareEverything(backend: TestBackend) {
  const { team, owner, people, project } = await projectsIn(backend).found("viewer", "editor", "admin");
  const [colleague, other, stranger] = [
    await team.add("editor"),
    await team.add("editor"),
    await backend.signUp(),
  ];
  const need = async <Method extends string, Answer, Input>(
    method: Method,
    path: Endpoint<Method, Answer, Input>,
    body?: Input,
    { token } = owner,
  ): Promise<Answer> => {
    const { data, status, message } = await backend.request<Answer>(method, path, { token, body });
    if (status >= 300) throw new Error(`${method} ${path}: ${status} ${message}`);
    return data as Answer;
  };
  const place = { organization_id: team.id, space_id: project.id };
  const client = createTableClient(backend, team.id);

  const invite = (user_id: string) => need("POST", PROJECT.INVITE(project.id), { user_id, role: "editor" });
  await need("POST", PROJECT.RESPOND((await invite(other.id)).id), { accept: true }, other);
  const { document } = await need("POST", DOCUMENT.CREATE, { ...place, title: "Plan", markdown: "Text" });
  const { thread } = await need("POST", DOCUMENT_COMMENT.CREATE_THREAD(document.id), { body: "?" });
  const about = { resource_type: "kivdoc", resource_id: document.id } as const;
  const { version } = await need("POST", VERSION.KEEP, { ...about, name: "First" });
  const table = await client.createTable(owner, { name: "Clients", space_id: project.id });
  const [record] = await client.fill(owner, table, {});
  const field = (await client.createField(owner, table, { name: "Note" })).data!;
  const options = { foreignTableId: table.id };
  const link = (await client.createField(owner, table, { name: "Of", field_type: "link", options })).data!;
  const remark = await need("POST", RECORD_COMMENT.CREATE(table.id, record!.id), { body: "?" });
  const view = await need("POST", VIEW.CREATE, { table_id: table.id, name: "Form", view_type: "form" });
  const form = (await need("POST", FORM_SHARE.CREATE(view.id), {})).share.share_id;
  const deck = await need("POST", SLIDE.CREATE, { ...place, name: "Pitch" });
  const upload = await client.upload(owner, "file");
  const file = await need("POST", PROJECT.FILE_UPLOAD(project.id), { file_record_id: upload });
  const folder = await need("POST", COLLECTION.CREATE, { space_id: project.id, name: "Contracts" });
  const { items }: ItemPage = await need("GET", ORGANIZATION.CONTEXT_ITEMS(team.id));
  const item = items.find(({ resource_id }) => resource_id === document.id)!;
  const outsider = await team.add("editor");
  await need("POST", RESOURCE_SHARING.INVITE("kivdoc", document.id), {
    user_ids: [outsider.id],
    permission: "viewer",
  });
  const task = await need("POST", PROJECT_TASK.CREATE(project.id), { title: "Call" });
  const note = await need("POST", PROJECT_TASK.COMMENT(project.id, task.id), { body: "?" });
  const offered = await invite(outsider.id);
  const { memberships } = await need("GET", PROJECT.MEMBERSHIPS(project.id));
  const member_ids = [people.viewer, people.editor, people.admin, other].map(({ id }) => id);
  const group = { organization_id: team.id, name: "Group", member_ids, client_request_id: newId() };
  const { conversation_id: conversation } = await need("POST", IM.CREATE, group);
  const words = { content: "Hello", client_request_id: newId() };
  const { message } = await need("POST", IM.SEND(conversation), words);

  const member = memberships.find(({ user_id }) => user_id === other.id)!.id;
  /** What stands for the ids of a path, by its beginning. */
  const ids: Record<string, Record<string, string>> = {
    "/kivdoc": { id: document.id, thread: thread.id, message: thread.id, comment: thread.id },
    "/kivslide": { id: deck.id },
    "/kivdata": { id: table.id, table: table.id, field: link.id, record: record!.id, comment: remark.id },
    "/kivdata/records": { id: record!.id },
    "/kivdata/fields": { id: field.id, field: field.id },
    "/kivdata/views": { id: view.id, view: view.id },
    "/kivdata/forms": { share: form },
    "/collab/v1/versions": { id: version!.id },
    "/context/resources": { type: "kivdoc", id: document.id, userId: outsider.id },
    "/context/items": { id: item.id },
    "/context/collections": { id: folder.id },
    "/context/workspaces": { id: project.id, itemId: file.id },
    "/context/projects": { id: project.id, itemId: file.id, task: task.id, comment: note.id, member },
    "/context/projects/:id/invitations": { invitation: offered.id },
    "/im/conversations": { id: conversation, seq: String(message.id), memberId: other.id, emoji: "👍" },
    "/im/projects": { id: project.id },
  };
  const known: Record<string, unknown> = {
    ...place,
    ...about,
    table_id: table.id,
    record_id: record!.id,
    record_ids: [record!.id],
    parent_record_id: record!.id,
    field_id: field.id,
    view_id: view.id,
    document_id: document.id,
    item_ids: [item.id],
    user_id: outsider.id,
    client_request_id: newId(),
    content_type: "text/plain",
    file_size: 1,
    history_id: "1",
    updates: [{ record_id: record!.id, fields: {} }],
    // of documents, and of decks
    edits: [{ old_text: "Text", new_text: "Text", op: "delete_page", page: "" }],
  };

  /**
   * Asks a route, and answers the status. What a route takes it says itself: the body is mended until nothing is wrong
   * with it.
   */
  async function ask(role: Role, { method, path }: Route): Promise<number> {
    const own = Object.keys(ids).filter((begin) => path.startsWith(begin));
    const all = Object.assign({}, ...own.map((begin) => ids[begin])) as Record<string, string>;
    const filled = path.replace(/:(\w+)/g, (_, name: string) => encodeURIComponent(all[name] ?? newId()));
    const body = { ...known };
    for (let tries = 0; ; tries++) {
      const texts = Object.entries(body).filter(([, value]) => typeof value === "string");
      const query = method === "GET" ? `?${new URLSearchParams(texts as [string, string][])}` : "";
      const response = await fetch(`${backend.url}/api${filled}${query}`, {
        method,
        headers: { "Content-Type": "application/json", ...backend.headersOf(persons[role]?.token) },
        ...(method !== "GET" && { body: JSON.stringify(body) }),
      });
      const { status } = response;
      const text = await response.text();
      const problems: Problem[] = status === 400 ? (JSON.parse(text).data?.problems ?? []) : [];
      if (problems.length === 0 || tries === 10) return status;
      for (const problem of problems) mend(body, problem, known);
    }
  }
  const persons: Record<Role, TestPerson | undefined> = {
    nobody: undefined,
    stranger,
    colleague,
    viewer: people.viewer,
    editor: people.editor,
    manager: people.admin,
    owner,
  };
  return ask;
}

interface Problem {
  field: string;
  message: string;
}

/** Changes what a refusal names into what it wants. */
function mend(body: Record<string, unknown>, { field, message }: Problem, known: Record<string, unknown>) {
  const steps = field.split(".").filter(Boolean);
  const last = steps.pop();
  const within = steps.reduce((place, step) => (place[step] ??= {}) as Record<string, unknown>, body);
  if (message.startsWith("Unrecognized")) {
    const named = (last === undefined ? body : within[last]) as Record<string, unknown>;
    for (const [, name] of message.matchAll(/"([^"]+)"/g)) delete named[name!];
  } else if (last !== undefined) within[last] = wanted(last, message, known);
}

function wanted(name: string, message: string, known: Record<string, unknown>): unknown {
  const choice = /expected (?:one of )?"([^"]+)"/.exec(message)?.[1];
  if (choice !== undefined) return choice;
  const wants = (word: RegExp) => word.test(message);
  if (wants(/Too small.*array/)) return [known[name.replace(/s$/, "")] ?? {}];
  if (wants(/expected array/)) return known[name] ?? [];
  if (wants(/expected (object|record)/)) return {};
  if (wants(/expected (number|int)/)) return 1;
  if (wants(/expected boolean/)) return true;
  if (wants(/expected null/)) return null;
  if (wants(/UUID/i)) return newId();
  if (wants(/date/i)) return new Date(0).toISOString();
  if (wants(/URL/i)) return "https://example.com/";
  return known[name] ?? "x";
}
