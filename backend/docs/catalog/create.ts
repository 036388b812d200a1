import type { CreateDocumentRequest } from "#protocol/api/document.ts";
import { markdownToDocument } from "#protocol/docs/fromMarkdown.ts";
import type { DocumentNode } from "#protocol/docs/nodes.ts";
import { newId } from "#protocol/ids.ts";
import { requirePlace } from "../../access/roles.ts";
import { requireAllowance } from "../../billing/allowance.ts";
import type { Backend } from "../../core/backend.ts";
import type { Actor } from "../../core/resourceDesk.ts";
import { isoTime } from "../../core/time.ts";
import { noteCreated } from "../../versions/agentSteps.ts";
import { keepVersion } from "../../versions/keep.ts";
import { addImportedThreads } from "../comments.ts";
import { writeBlocks } from "../content/writeBlocks.ts";
import { linesToDocument } from "./linesToDocument.ts";

/** Refuses one more document than an organisation may have. Those in the trash don't count. */
export const requireRoomForDocument = (backend: Backend, organizationId: string) =>
  requireAllowance(backend, organizationId, "documents", () => {
    const { count } = backend.db.get<{ count: number }>`SELECT count(*) AS count FROM documents
      WHERE organization_id = ${organizationId} AND trashed_at IS NULL`!;
    return count + 1;
  });

/** A new document where its person may make one; answers its id. One whose text can't be written doesn't stay. */
export async function createDocument(
  backend: Backend,
  who: Actor,
  request: CreateDocumentRequest,
): Promise<string> {
  const { db, resources, now } = backend;
  const { userId, run } = who;
  const { organization_id, space_id = null, collection_id, parent_id, title } = request;
  const content = contentOf(request);
  requirePlace(backend, userId, { organization_id, space_id });
  requireRoomForDocument(backend, organization_id);

  const [id, time] = [newId(now()), isoTime(now())];
  db.transaction(() => {
    db.run`INSERT INTO documents
        (id, organization_id, space_id, owner_id, title, import_source_key, created_at, updated_at)
      VALUES (${id}, ${organization_id}, ${space_id}, ${userId}, ${title}, ${request.import_source_key ?? null},
        ${time}, ${time})`;
    if (run) noteCreated(db, run, { type: "kivdoc", id, organization_id });
    resources.changed("kivdoc", id, { by: userId, change: "created", run, collection_id, parent_id });
  });
  if (!content) return id;
  try {
    await writeBlocks(backend, id, content, { who, origin: run ? "agent" : "import" });
    const place = { type: "kivdoc" as const, id, organization_id, space_id, owner_id: userId };
    addImportedThreads(backend, who, place, request.comments ?? []);
    // whatever becomes of it, people can go back to what the file said; an agent's work is kept with its turn
    if (!run) keepVersion(backend, { type: "kivdoc", id, organization_id });
  } catch (error) {
    db.transaction(() => {
      resources.kindOf("kivdoc")!.remove(id);
      resources.changed("kivdoc", id, { by: userId, change: "deleted" });
    });
    throw error;
  }
  return id;
}

function contentOf({ pm_json, markdown, plaintext }: CreateDocumentRequest): DocumentNode | undefined {
  if (pm_json) return pm_json;
  if (markdown) return markdownToDocument(markdown);
  return plaintext ? linesToDocument(plaintext) : undefined;
}
