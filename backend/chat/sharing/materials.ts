import { isAbsolute, relative, sep } from "node:path";
import { isBlock, type StoredMessage } from "#protocol/agent/messages.ts";
import { resourceAddress, RESOURCE_TYPES, type ResourceType } from "#protocol/api/resource.ts";
import type { ClosedResource, SharedResource, SharedResourcesPage } from "#protocol/api/sessionShare.ts";
import { mediaTypeOf } from "#protocol/mediaTypes.ts";
import { isRecord } from "#protocol/values.ts";
import { isAtLeast, roleOn, standingOn } from "../../access/roles.ts";
import type { Backend } from "../../core/backend.ts";
import { writtenIn } from "../messages.ts";

/** Something that a task has made, or that its owner has given it. */
export interface Material {
  id: string;
  title: string;
  /** The path from the working folder, for a file on the computer where the agent works. */
  href: string;
  created_at: string;
  path?: string;
  fileId?: string;
  size?: number;
  mime?: string;
  resource?: { type: ResourceType; id: string };
}

/** The latest first, each once. Files outside of the working folder are nobody else's business. */
export function materialsOf({ db }: Pick<Backend, "db">, sessionId: string): Material[] {
  const folder = db.get<{ working_dir: string | null }>`SELECT working_dir FROM chat_sessions
    JOIN workspaces ON workspaces.id = workspace_id WHERE chat_sessions.id = ${sessionId}`?.working_dir;
  const rows = db.all<{ message: string }>`SELECT message FROM chat_messages
    WHERE session_id = ${sessionId} AND rewind_id IS NULL AND (message LIKE '%"diff_summary"%'
      OR message LIKE '%"norvane_rich_content"%' OR message LIKE '%"attachments_json"%' OR message LIKE '%](http%')
    ORDER BY position`;
  const found = new Map<string, Material>();
  const deleted = new Set<string>();
  for (const { message } of rows)
    for (const material of materialsIn(JSON.parse(message), folder ?? "", deleted)) {
      found.delete(material.id);
      found.set(material.id, material);
    }
  return [...found.values()].filter(({ path }) => !path || !deleted.has(path)).toReversed();
}

function materialsIn(message: StoredMessage, folder: string, deleted: Set<string>): Material[] {
  const { created_at, attachments_json = [], diff_summary, content_blocks_json = [], role } = message;
  const inFolder = (named: string) => {
    const path = isAbsolute(named) ? relative(folder, named) : named;
    return folder && path && !path.startsWith("..") && !isAbsolute(path) ? path.split(sep).join("/") : "";
  };
  const fileAt = (named: string): Material[] => {
    const path = inFolder(named);
    if (!path) return [];
    deleted.delete(path);
    return [{ id: `file:${path}`, title: path.split("/").at(-1)!, href: path, path, created_at }];
  };
  const attached = attachments_json.flatMap((attachment): Material[] => {
    const { file_id: fileId, filename: title, size, mime_type: mime } = attachment;
    return fileId ? [{ id: `stored:${fileId}`, title, href: fileId, fileId, size, mime, created_at }] : [];
  });
  const made = content_blocks_json.flatMap((block) => {
    if (!isBlock(block, "norvane_rich_content") || !isRecord(block.payload)) return [];
    const { resource_type, resource_id, relative_path } = block.payload;
    if (typeof relative_path === "string") return fileAt(relative_path);
    const type = RESOURCE_TYPES.find((known) => known === resource_type);
    if (!type || typeof resource_id !== "string") return [];
    const href = resourceAddress(type, resource_id);
    return [{ id: href, title: block.summary, href, created_at, resource: { type, id: resource_id } }];
  });
  const written = (diff_summary?.files ?? []).flatMap(({ file, status }) => {
    if (status !== "deleted") return fileAt(file);
    deleted.add(inFolder(file));
    return [];
  });
  const links = role === "assistant" ? [...writtenIn(message).matchAll(LINK)] : [];
  return [
    ...attached,
    ...links.map(([, title, href]) => ({
      id: href!,
      title: title!.trim() || href!,
      href: href!,
      created_at,
    })),
    ...written,
    ...made,
  ];
}

const LINK = /\[([^\]\n]{0,300})\]\((https?:\/\/[^\s)]{1,2000})\)/g;

interface Query {
  q?: string | undefined;
  cursor?: string | undefined;
  limit: number;
}

/** What a shared task has made, as this person may open it: documents and tables have rights of their own. */
export function sharedResources(
  backend: Backend,
  userId: string,
  session: { id: string; organization_id: string },
  { mayRefer, ...query }: Query & { mayRefer: boolean },
): SharedResourcesPage {
  const words = query.q?.trim().toLowerCase() ?? "";
  const all = materialsOf(backend, session.id).filter(({ title }) => title.toLowerCase().includes(words));
  const start = query.cursor ? all.findIndex(({ id }) => id === query.cursor) + 1 : 0;
  const page = all.slice(start, start + query.limit);
  return {
    items: page.map((material) => recordOf(backend, userId, session.organization_id, material, mayRefer)),
    next_cursor: start + page.length < all.length ? page.at(-1)!.id : null,
    revoked: false,
  };
}

/** What a task has made and somebody can't open, as far as its owner may change that. */
export const closedTo = (backend: Backend, ownerId: string, sessionId: string, userId: string) =>
  materialsOf(backend, sessionId).flatMap(({ resource }): ClosedResource[] => {
    const facts = resource && backend.resources.facts(resource.type, resource.id);
    const isClosed =
      facts && !roleOn(backend, userId, facts) && standingOn(backend, ownerId, facts) === "manager";
    return isClosed ? [{ ...resource, title: facts.title }] : [];
  });

function recordOf(
  backend: Backend,
  userId: string,
  organization_id: string,
  material: Material,
  reference: boolean,
): SharedResource {
  const { id, title, href, resource, path, fileId, size = 0, mime, created_at } = material;
  const facts = resource && backend.resources.facts(resource.type, resource.id);
  const role = facts ? roleOn(backend, userId, facts) : null;
  return {
    id,
    kind: resource
      ? resource.type === "kivdata"
        ? "table"
        : "document"
      : path
        ? "local_file"
        : fileId
          ? "file"
          : "link",
    title: (role && facts?.title) || title,
    href,
    mime_type: mime ?? (path ? mediaTypeOf(title) : ""),
    file_size: size,
    resource_space_id: facts?.space_id ?? "",
    organization_id,
    source_created_at: created_at,
    capabilities: {
      preview: !resource || role !== null,
      edit: isAtLeast(role, "editor"),
      reference,
    },
  };
}
