import { z } from "zod";
import { frameHeaders } from "#machine/frameHeaders.ts";
import { DOCUMENT } from "#protocol/api/document.ts";
import type { DocumentNode } from "#protocol/docs/nodes.ts";
import { roleOn } from "../access/roles.ts";
import type { Backend } from "../core/backend.ts";
import { answer, pathId, readQuery, route } from "../core/http.ts";
import { HOUR } from "../core/time.ts";
import { admitToDocument } from "./catalog/admit.ts";
import { placeOf } from "./catalog/records.ts";
import { readContent } from "./content/settle.ts";
import { FILE_CONTEXT, findDocument } from "./schema.ts";

const TICKET_LIFE = HOUR;
const PURPOSE = "html-block";

interface Ticket {
  documentId: string;
  userId: string;
}

/** Pages that stand in a document can be opened by themselves. They run there as in the document, without an origin. */
export function htmlBlocks(backend: Backend, frameOrigins: readonly string[]) {
  const { api, app, db, storage, tickets, now, url } = backend;

  api.get(route(DOCUMENT.HTML_BLOCK_BROWSER_LINK, "id", "blockId"), (c) => {
    const { who, document } = admitToDocument(backend, c, "viewer");
    const { file_id } = readQuery(c, z.object({ file_id: z.string().optional() }));
    const ticket: Ticket = { documentId: document.id, userId: who.userId };
    return answer<typeof DOCUMENT.HTML_BLOCK_BROWSER_LINK>(c, {
      document_id: document.id,
      block_id: pathId(c, "blockId"),
      share_id: tickets.give(PURPOSE, ticket, now() + TICKET_LIFE),
      file_id_hint: file_id ?? null,
    });
  });

  app.get("/shared/docs/:id/html/:blockId", async (c) => {
    const id = pathId(c, "id");
    const ticket = tickets.read<Ticket>(PURPOSE, c.req.query("share_id") ?? "");
    const document = findDocument(db, id);
    const mayRead =
      document && ticket?.documentId === id && roleOn(backend, ticket.userId, placeOf(document)) !== null;
    const html = mayRead && (await readPage(id, pathId(c, "blockId")));
    if (!html) return c.notFound();
    const origin = url();
    return c.body(html, 200, {
      ...frameHeaders({ kind: "web", origin, pagesOrigin: "'none'", frameOrigins, shown: [] }),
      "Cache-Control": "no-store",
    });
  });

  /** The stored file of this block, which has to be the document's own. */
  async function readPage(documentId: string, blockId: string) {
    const block = findBlock(readContent(backend, documentId).json, blockId);
    const fileId = block?.attrs?.fileId;
    if (typeof fileId !== "string" || !fileId) return null;
    return (await storage.contentOf(fileId, FILE_CONTEXT, documentId)) as Uint8Array<ArrayBuffer> | null;
  }
}

function findBlock(node: DocumentNode, blockId: string): DocumentNode | undefined {
  if (node.type === "htmlBlock" && node.attrs?.blockId === blockId) return node;
  for (const child of node.content ?? []) {
    const found = findBlock(child, blockId);
    if (found) return found;
  }
  return undefined;
}
