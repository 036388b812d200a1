import { z } from "zod";
import { frameHeaders } from "#machine/frameHeaders.ts";
import { DOCUMENT } from "#protocol/api/document.ts";
import type { ShareLink } from "#protocol/api/resource.ts";
import type { DocumentNode } from "#protocol/docs/nodes.ts";
import { linkOn, roleOn } from "../access/roles.ts";
import type { Backend } from "../core/backend.ts";
import { answer, pathId, readQuery, route } from "../core/http.ts";
import { hashOfToken } from "../core/secrets.ts";
import { HOUR } from "../core/time.ts";
import { admitToDocument } from "./catalog/admit.ts";
import { placeOf } from "./catalog/records.ts";
import { readContent } from "./content/settle.ts";
import { FILE_CONTEXT, findDocument } from "./schema.ts";

const TICKET_LIFE = HOUR;
const PURPOSE = "html-block";

interface Ticket {
  documentId: string;
  /** Who may open the page: a person, or whoever has the public link. */
  userId?: string;
  linkId?: string;
}

const pathOf = (documentId: string, blockId: string) =>
  `/shared/docs/${encodeURIComponent(documentId)}/html/${encodeURIComponent(blockId)}`;

/**
 * The address of a page for the public page of a document. It doesn't carry the link itself, which the page's scripts
 * could read.
 */
export function addressForLink(
  { tickets, now, url }: Backend,
  documentId: string,
  blockId: string,
  { share_id: linkId }: ShareLink,
): string {
  const ticket: Ticket = { documentId, linkId: hashOfToken(linkId) };
  return `${url()}${pathOf(documentId, blockId)}?share_id=${tickets.give(PURPOSE, ticket, now() + TICKET_LIFE)}`;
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
    const html = ticket?.documentId === id && mayRead(ticket) && (await readPage(id, pathId(c, "blockId")));
    if (!html) return c.notFound();
    const [origin, pagesOrigin] = [url(), ticket.linkId ? "'self'" : "'none'"];
    return c.body(html, 200, {
      ...frameHeaders({ kind: "web", origin, pagesOrigin, frameOrigins, shown: [] }),
      "Cache-Control": "no-store",
    });
  });

  /** The right is asked anew, whenever the ticket was given. */
  function mayRead({ documentId, userId, linkId }: Ticket): boolean {
    const document = findDocument(db, documentId);
    if (!document) return false;
    if (userId) return roleOn(backend, userId, placeOf(document)) !== null;
    const link = linkOn(backend, placeOf(document));
    return link !== undefined && hashOfToken(link.id) === linkId;
  }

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
