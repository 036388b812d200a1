/*
 * Sets up all that the backend does for documents: tables, the resource kind, the rules for who
 * may read files and follow topics, and the routes to create, read, change and save. Routes for an
 * existing document admit the caller with the role the action needs, do the work, and mostly
 * answer with a record read afterwards. Text sent by an editor passes through one function that
 * settles whether its JSON or its Markdown counts.
 */
import { z } from "zod";
import { DOCUMENT, DOCUMENT_TOPIC_PREFIX } from "#protocol/api/document.ts";
import { markdownToDocument } from "#protocol/docs/fromMarkdown.ts";
import type { DocumentNode } from "#protocol/docs/nodes.ts";
import { documentToMarkdown } from "#protocol/docs/toMarkdown.ts";
import { roleOn } from "../access/roles.ts";
import { keepDraft } from "../versions/drafts.ts";
import type { BackendPart } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, readBody, readQuery, route } from "../core/http.ts";
import { admitToDocument } from "./catalog/admit.ts";
import { createDocument } from "./catalog/create.ts";
import { documentKind } from "./catalog/kind.ts";
import { assetsOf, placeOf, recordFor } from "./catalog/records.ts";
import { documentTitle as title, updateDocument, updateRequest } from "./catalog/update.ts";
import { documentComments, importedThread } from "./comments.ts";
import { followEdits } from "./content/follow.ts";
import { readContent } from "./content/settle.ts";
import { writeBlocks } from "./content/writeBlocks.ts";
import { files } from "./files.ts";
import { htmlBlocks } from "./htmlBlocks.ts";
import { transfer } from "./transfer/transfer.ts";
import { DOCUMENT_MIGRATIONS, FILE_CONTEXT, findDocument } from "./schema.ts";

/**
 * 20 MiB, for the requests that carry a document's text: create, save and draft.
 */
const MAX_CONTENT_BYTES = 20 * 1024 * 1024;

const id = z.string().nullable().optional();
/**
 * Looks only at the type of the root node; null fails like any other value that isn't a "doc".
 */
const json = z.custom<DocumentNode>((value) => (value as DocumentNode | null)?.type === "doc");

/**
 * The JSON is left unknown on purpose of the fallback: a strict type would refuse the request
 * before sentText could turn to the Markdown.
 */
const sentContent = z.object({
  base_version: z.number().nullable(),
  content_pm_json: z.unknown(),
  content_markdown: z.string().default(""),
});

const requests = {
  create: z.object({
    organization_id: z.string(),
    space_id: id,
    collection_id: id,
    parent_id: id,
    title,
    pm_json: json.optional(),
    markdown: z.string().optional(),
    plaintext: z.string().optional(),
    import_source_key: z.string().max(1000).optional(),
    comments: z.array(importedThread).max(10_000).optional(),
  }),
  detail: z.object({ content: z.literal("0").optional() }),
  save: sentContent.extend({ title: title.optional() }),
  draft: sentContent,
};

/** Written documents: what they are called and where they lie, and their text, which people edit together. */
export const documents =
  ({ frameOrigins = [] }: { frameOrigins?: readonly string[] | undefined }): BackendPart =>
  (backend) => {
    const { api, db, gateway, resources, sessions, storage } = backend;
    db.migrate("documents", DOCUMENT_MIGRATIONS);
    resources.add("kivdoc", documentKind(backend));
    // One rule for stored files and live topics alike: any role on the document is enough, and a
    // document that isn't found is readable by nobody.
    const mayRead = (userId: string, documentId: string) => {
      const facts = resources.facts("kivdoc", documentId);
      return facts !== undefined && roleOn(backend, userId, facts) !== null;
    };
    storage.judge(FILE_CONTEXT, mayRead);
    gateway.judgeTopics(DOCUMENT_TOPIC_PREFIX, ({ userId }, documentId) => mayRead(userId, documentId));
    followEdits(backend);
    files(backend);
    documentComments(backend);
    htmlBlocks(backend, frameOrigins);
    // What transfer returns is handed on at the end as the result of this whole part.
    const endTransfer = transfer(backend);

    api.post(DOCUMENT.CREATE, async (c) => {
      // There is no document yet to be admitted to, so only the actor is asked for here.
      const who = sessions.actor(c.req);
      const request = await readBody(c, requests.create, MAX_CONTENT_BYTES);
      const created = await createDocument(backend, who, request);
      return answer<typeof DOCUMENT.CREATE>(c, { document: recordFor(backend, who.userId, created) });
    });

    api.get(route(DOCUMENT.DETAIL, "id"), (c) => {
      const { who, document } = admitToDocument(backend, c, "viewer");
      // With content=0 the answer has no "content" key at all, and the text isn't read; the record
      // and the assets come regardless.
      const isWithoutText = readQuery(c, requests.detail).content === "0";
      const content = isWithoutText ? undefined : readContent(backend, document.id);
      return answer<typeof DOCUMENT.DETAIL>(c, {
        document: recordFor(backend, who.userId, document.id),
        assets: assetsOf(backend, document.id),
        ...(content && {
          content: {
            description_json: content.json,
            description_markdown: documentToMarkdown(content.json),
            description_plaintext: content.plaintext,
          },
        }),
      });
    });

    api.patch(route(DOCUMENT.UPDATE, "id"), async (c) => {
      // The body is read before admission because it decides the role: setting a status takes a
      // manager, other changes an editor.
      const request = await readBody(c, updateRequest);
      const { who, document } = admitToDocument(backend, c, request.status ? "manager" : "editor");
      updateDocument(backend, who, document, request);
      return answer<typeof DOCUMENT.UPDATE>(c, { document: recordFor(backend, who.userId, document.id) });
    });

    api.post(route(DOCUMENT.SAVE_CONTENT, "id"), async (c) => {
      const { base_version, title, ...content } = await readBody(c, requests.save, MAX_CONTENT_BYTES);
      const { who, document } = admitToDocument(backend, c, "editor");
      // Settled before writing starts, so a request without usable text fails before writeBlocks
      // is called.
      const text = sentText(content);
      // If the sender began at version 7 and the document is at 8 by now, the save is refused. So
      // it is when base_version is null or the document has gone, as neither can equal a stored
      // version.
      const write = () => {
        // asked at the moment of writing: whoever has edited until then isn't overwritten
        if (findDocument(db, document.id)?.version !== base_version) throw failure("VERSION_CONFLICT");
        return text;
      };
      await writeBlocks(backend, document.id, write, { who, origin: who.run ? "agent" : "save" });
      // The title follows the text, so if writeBlocks rejects, for instance over a conflict, the
      // old title stays too.
      if (title !== undefined) updateDocument(backend, who, document, { title });
      return answer<typeof DOCUMENT.SAVE_CONTENT>(c, {
        document: recordFor(backend, who.userId, document.id),
      });
    });

    // also for those who may no longer write: what they wrote until then is theirs
    api.post(route(DOCUMENT.CREATE_RECOVERY_DRAFT, "id"), async (c) => {
      const request = await readBody(c, requests.draft, MAX_CONTENT_BYTES);
      const { who, document } = admitToDocument(backend, c, "viewer");
      // No version is compared here; the one the writer started from is kept with the draft
      // instead.
      const draft = { base_version: request.base_version, content: sentText(request) };
      const id = keepDraft(backend, who, placeOf(document), draft);
      return answer<typeof DOCUMENT.CREATE_RECOVERY_DRAFT>(c, { id });
    });
    return endTransfer;
  };

/** A window that could not read its editor sends empty fields, which must not empty the document. */
function sentText(content: { content_pm_json?: unknown; content_markdown: string }): DocumentNode {
  // A valid "doc" wins even if it is empty, so a document can still be cleared deliberately.
  // Without one, "# Plan" is parsed as Markdown, while blank text is refused with
  // VALIDATION_ERROR.
  const sent = json.safeParse(content.content_pm_json);
  if (sent.success) return sent.data;
  if (!content.content_markdown.trim()) throw failure("VALIDATION_ERROR");
  return markdownToDocument(content.content_markdown);
}
