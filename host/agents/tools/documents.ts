/*
 * Gives agents their tools for finding, reading, making, changing, importing and exporting what
 * Norvane keeps. Each tool says in access what it touches; several also have a check that tries
 * the call beforehand, and run then does the work through the backend as the run's user. Texts on
 * their way into a document first get their pictures stored and their math normalized. Decks go
 * through the functions for presentations, everything else through the document API. No state is
 * kept between calls, so check and run each look up what they need.
 */
import { lstat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { z } from "zod";
import { DOCUMENT, DOCUMENT_IMPORT, type ImportFileQuery } from "#protocol/api/document.ts";
import { ORGANIZATION } from "#protocol/api/organization.ts";
import { withQuery } from "#protocol/api/path.ts";
import { RESOURCE_TYPES, type ResourceType } from "#protocol/api/resource.ts";
import { FTS } from "#protocol/api/search.ts";
import { SLIDE, type SlideExportFormat } from "#protocol/api/slide.ts";
import { normalizeMarkdownMath } from "#protocol/docs/math.ts";
import { picturesNamed, takePicturesBeside } from "#protocol/docs/picturesBeside.ts";
import { timeIn } from "../../core/localTime.ts";
import { readInside, writeInside } from "../../files/inside.ts";
import type { OwnRequests } from "../../requests/ownRequests.ts";
import { exportDeck, importDeck, isPresentation } from "./deckFiles.ts";
import type { Access, RunRef, Tool, ToolJob } from "../contracts.ts";
import { ToolFailure } from "./failure.ts";
import { storePictures } from "./documentPictures.ts";
import { cutLines } from "./readFile.ts";
import { explainAs, linkTo, placeForNew, placeOf } from "./resources.ts";
import { roomFor } from "./room.ts";
import { describeChange } from "./textFile.ts";

/** The kinds of resources as agents call them. */
const KINDS = { document: "kivdoc", table: "kivdata", presentation: "kivslide", file: "file" } as const;
type Kind = keyof typeof KINDS;
/**
 * Turns a stored type back into the agents' word, "kivdata" into "table". A type that isn't listed
 * is returned as it is.
 */
const kindOf = (type: string) => (Object.keys(KINDS) as Kind[]).find((kind) => KINDS[kind] === type) ?? type;

/**
 * The keys are what an agent asks for, the values what the text export expects: "md" is sent as
 * "markdown". Word and PDF files are downloaded by another request, which takes the key.
 */
const FORMATS = { docx: "docx", pdf: "pdf", md: "markdown", html: "html", txt: "txt" } as const;
/** A PDF is made of both. */
const OF_PRESENTATIONS = ["pptx", "png"] as const;
/**
 * Limits each request for resources and, once more, the joined list.
 */
const MAX_FOUND = 20;

const id = z.string().min(1);
/**
 * The tools' argument types are inferred from these schemas, so a change here changes what run and
 * check receive.
 */
const inputs = {
  find: z.object({
    query: z.string().optional().describe("Words of the title or text; without them, what changed last"),
    types: z.array(z.enum(Object.keys(KINDS) as [Kind, ...Kind[]])).optional(),
  }),
  read: z.object({
    document_id: id,
    offset: z.number().int().min(1).optional().describe("First line to read, from 1"),
    limit: z.number().int().min(1).optional().describe("Number of lines"),
  }),
  create: z.object({
    title: z.string().min(1).max(255),
    markdown: z
      .string()
      .describe(
        "The text, without the title. Pictures may be files of the opened folders: ![Sales](chart.png)",
      ),
    parent_id: z.string().optional().describe("The document below which it shall stand"),
  }),
  edit: z.object({
    document_id: id,
    edits: z
      .array(
        z.object({
          old_text: z.string().min(1).describe("Exactly as read_document shows it"),
          new_text: z.string(),
          replace_all: z.boolean().optional().describe("Everywhere; else it must stand there once"),
        }),
      )
      .optional(),
    append: z.string().optional().describe("Markdown to add at the end"),
  }),
  import: z.object({ path: z.string().min(1) }),
  export: z.object({
    id,
    path: z.string().min(1),
    format: z
      .enum([...(Object.keys(FORMATS) as (keyof typeof FORMATS)[]), ...OF_PRESENTATIONS])
      .describe("pptx, pdf or png (a zip of them) for presentations, the others and pdf for documents"),
  }),
};

/**
 * Names no single document, and serves for presentations too.
 */
const reading: Access = { kind: "object", name: "documents", writes: false };
/**
 * Without an id for documents that are yet to be made, since there is nothing to point to.
 */
const writing = (documentId?: string): Access => ({
  kind: "object",
  name: "documents",
  writes: true,
  ...(documentId && { resource: { type: "kivdoc", id: documentId } }),
});

/**
 * Each picture named in a text is a file that will be read. Listing them here makes the access
 * cover them, and not only the document.
 */
const readingPictures = (markdown: string): Access[] =>
  picturesNamed(markdown).map((path) => ({ kind: "read", path }));

/** What agents do with people's documents, and how they find everything that Norvane keeps. */
export function documentTools(requests: Pick<OwnRequests, "call" | "download">): Tool[] {
  // Requests that make or change a document carry the run as well as the signal; those that only
  // read one send the signal alone.
  const askAs = (run: RunRef, signal: AbortSignal) => ({ run, signal });

  const find: Tool<z.infer<typeof inputs.find>> = {
    name: "find_resources",
    description: "Finds documents, tables, presentations and files that are kept in Norvane, by their words.",
    input: inputs.find,
    access: () => [reading],
    async run({ query = "", types = Object.keys(KINDS) as Kind[] }, { run, signal }) {
      const { userId, organizationId } = run.session;
      const wanted = types.map((kind) => KINDS[kind]) as ResourceType[];
      const isAll = wanted.length === RESOURCE_TYPES.length;
      // If all kinds are wanted, one request without a filter does; else there is one request for
      // each kind.
      const narrow = isAll ? [undefined] : wanted;
      const found = await Promise.all(
        narrow.map(async (item_type) => {
          // For undefined this spreads into nothing, so the query has no item_type at all.
          const of = item_type && { item_type };
          // Without words there is nothing to search for, so the organization's items are listed
          // by their last update instead.
          if (!query.trim()) {
            const { items } = await requests.call(userId, ORGANIZATION.CONTEXT_ITEMS(organizationId), {
              method: "GET",
              query: {
                page_size: MAX_FOUND,
                sort: "updated",
                direction: "desc",
                scope: "organization",
                ...of,
              },
              signal,
            });
            return items.map(({ resource_id, item_type: type, title, updated_at }) => ({
              id: resource_id,
              type: kindOf(type),
              title,
              changed: timeIn(undefined, new Date(updated_at)),
            }));
          }
          const { results } = await requests.call(userId, FTS.SEARCH, {
            method: "GET",
            query: { q: query, organization_id: organizationId, types: "resource", limit: MAX_FOUND, ...of },
            signal,
          });
          // Place, snippet and block id are added only where the search gives them, which keeps
          // the answer short for the model.
          return results.map(({ resource_id, title, snippet, space_name, created_at, metadata }) => ({
            id: resource_id,
            type: kindOf(metadata.item_type ?? ""),
            title,
            changed: created_at && timeIn(undefined, new Date(created_at)),
            ...(space_name && { place: space_name }),
            ...(snippet && { snippet }),
            ...(metadata.block_id && { block_id: metadata.block_id }),
          }));
        }),
      );
      return { success: true, data: { resources: found.flat().slice(0, MAX_FOUND) } };
    },
  };

  const read: Tool<z.infer<typeof inputs.read>> = {
    name: "read_document",
    description: "Reads a document of Norvane as Markdown. Ask for more of a long one with offset and limit.",
    input: inputs.read,
    access: () => [reading],
    async run({ document_id, offset, limit }, { run, signal }) {
      const { title, markdown } = await requests
        .call(run.session.userId, DOCUMENT.MARKDOWN(document_id), { method: "GET", signal })
        .catch(explain);
      // How much is shown depends on the run's room as well as on offset and limit, so a long
      // document may come in parts even if the agent sets no limit.
      const lines = cutLines(markdown, roomFor(run), offset, limit);
      return { success: true, data: { document_id, title, ...lines } };
    },
  };

  const create: Tool<z.infer<typeof inputs.create>> = {
    name: "create_document",
    description:
      "Makes a document that people read and edit in Norvane; prefer it to a file for texts that they will go on with. " +
      "Answers its link, for your answer.",
    input: inputs.create,
    // A new document is written and the files of its pictures are read, so one call can name
    // several accesses.
    access: ({ markdown }) => [writing(), ...readingPictures(markdown)],
    // Finds out early whether there is a place for a new document. The result isn't handed on, so
    // run looks the place up again.
    check: (_input, job) => placeForNew(requests, "kivdoc", job),
    async run({ title, markdown, parent_id }, job) {
      const { run, signal } = job;
      // The pictures must be stored before the document is made, as its text needs their
      // addresses.
      const pictures = await storePictures(requests, [markdown], job);
      const text = pictures.placedIn(markdown);
      // The title goes into a field of its own and is cut from the text if it stands there as the
      // first heading. An empty parent_id is left out.
      const body = {
        ...(await placeForNew(requests, "kivdoc", { run, signal })),
        title,
        markdown: withoutTitle(normalizeMarkdownMath(text), title),
        ...(parent_id && { parent_id }),
      };
      const { document } = await requests
        .call(run.session.userId, DOCUMENT.CREATE, { method: "POST", body, ...askAs(run, signal) })
        .catch(explain);
      // Pictures that couldn't be stored don't undo the document; their names go back with its
      // link.
      return { success: true, data: { ...describe(document), missing_pictures: pictures.missing } };
    },
  };

  const edit: Tool<z.infer<typeof inputs.edit>> = {
    name: "edit_document",
    description:
      "Replaces text in a document, or adds to its end. People may be writing in it: only what you name changes.",
    input: inputs.edit,
    // Only texts that go into the document can bring in pictures, so old_text isn't searched for
    // them.
    access: ({ document_id, edits = [], append = "" }) => [
      writing(document_id),
      ...readingPictures([...edits.map(({ new_text }) => new_text), append].join("\n\n")),
    ],
    // Sends the change as a trial, so that text which can't be replaced is reported before
    // anything is written. The texts go as the agent gave them, without storing pictures.
    async check({ document_id, edits = [], append = "" }, { run, signal }) {
      if (edits.length === 0 && !append) throw NOTHING_TO_WRITE;
      // If both are given, the trial sends the edits, whose old_text may not be found.
      const body = { ...(edits.length > 0 ? { edits } : { append }), is_trial: true };
      await requests
        .call(run.session.userId, DOCUMENT.EDIT(document_id), { method: "POST", body, run, signal })
        .catch(explain);
    },
    async run({ document_id, edits = [], append }, job) {
      const { run, signal } = job;
      // Also makes sure below that there is at least one answer to describe.
      if (edits.length === 0 && !append) throw NOTHING_TO_WRITE;
      // May name sendEdit before its declaration, because it is called only after that line has
      // run.
      const change = (body: Parameters<typeof sendEdit>[0]) => sendEdit(body).catch(explain);
      const sendEdit = (body: { edits: typeof edits } | { append: string }) =>
        requests.call(run.session.userId, DOCUMENT.EDIT(document_id), {
          method: "POST",
          body,
          ...askAs(run, signal),
        });
      const given = [...edits.map(({ new_text }) => new_text), append ?? ""];
      // Stores the pictures of all new texts together, which gives one list of missing ones for
      // the whole call.
      const pictures = await storePictures(requests, given, job);
      const toWrite = (text: string) => normalizeMarkdownMath(pictures.placedIn(text));
      // The old_text stays untouched. It has to match the document exactly, and any normalizing
      // could make it miss.
      const read = edits.map((each) => ({ ...each, new_text: toWrite(each.new_text) }));
      // The edits go first and the addition second, as two requests. If the edits are refused,
      // nothing is appended.
      const first = read.length > 0 ? await change({ edits: read }) : undefined;
      // Without an append there must have been edits, so first is set here. The later answer
      // describes the document in its last state.
      const last = append ? await change({ append: toWrite(append) }) : first!;
      // The shown change is built from the agent's own texts, not from those with stored
      // addresses. Replacing "- two" by "- 2" and appending "End" compares "- two" with "- 2", a
      // blank line and "End".
      const before = edits.map(({ old_text }) => old_text).join("\n\n");
      const after = [...edits.map(({ new_text }) => new_text), append].filter(Boolean).join("\n\n");
      const { title } = last.document;
      // The changes are listed under the title, or under the id if the title is empty.
      const changes = { [title || document_id]: describeChange(before, after) };
      const missing_pictures = pictures.missing;
      return { success: true, data: { ...describe(last.document), changes, missing_pictures } };
    },
  };

  const bringIn: Tool<z.infer<typeof inputs.import>> = {
    name: "import_resource",
    description:
      "Makes a document of Norvane from a Word, OpenDocument, PDF, Markdown, HTML or text file, or a presentation from a PPTX file.",
    input: inputs.import,
    access: ({ path }) => [{ kind: "read", path }, writing()],
    // Rejects if the file doesn't exist, so a wrong path shows before the import runs.
    check: async ({ path }, { find }) => lstat((await find(path, "read")).path),
    async run({ path: named }, { find, run, signal }) {
      const { root, path } = await find(named, "read");
      const found = await readInside(root, path);
      // Markdown names its pictures by path, which would mean nothing once the text has left its
      // folder. Other files are sent as they are.
      const file = /\.(md|markdown)$/i.test(path) ? await withPicturesBeside(found, root, path) : found;
      // The ending alone decides, in capitals or not. Presentations go their own way and return
      // here, before the document import.
      if (/\.pptx$/i.test(path)) {
        const data = await importDeck(requests, basename(path), file, { run, signal }).catch(explain);
        return { success: true, data };
      }
      // The file itself is the body of the request, so its place and name travel in the query.
      const query: ImportFileQuery = { ...placeOf(run), name: basename(path) };
      const { document, skipped_images, skipped_margins } = await requests
        .call(run.session.userId, withQuery(DOCUMENT_IMPORT.FILE, query), {
          method: "POST",
          file,
          ...askAs(run, signal),
        })
        .catch(explain);
      // What the import had to leave out is passed on, so that the agent can tell the person.
      return { success: true, data: { ...describe(document), skipped_images, skipped_margins } };
    },
  };

  const bringOut: Tool<z.infer<typeof inputs.export>> = {
    name: "export_resource",
    description: "Writes a document or presentation of Norvane into a file, for other programs.",
    input: inputs.export,
    // The file is what gets written; the document or deck is only read.
    access: ({ path }) => [{ kind: "write", path }, reading],
    // Asks for the resource without its content, just to learn whether it exists for this user. It
    // must choose between deck and document as run does.
    async check({ id: resource, format }, job) {
      const { userId } = job.run.session;
      const about = { method: "GET", query: { content: 0 }, signal: job.signal } as const;
      const found = (await isDeckFor(format, resource, job))
        ? requests.call(userId, SLIDE.DETAIL(resource), about)
        : requests.call(userId, DOCUMENT.DETAIL(resource), about);
      await found.catch(explain);
    },
    async run({ id: documentId, path: named, format }, { find, run, signal }) {
      const { root, path } = await find(named, "write");
      const { userId } = run.session;
      const isDeck = await isDeckFor(format, documentId, { run, signal });
      // Three ways: decks through exportDeck, Word and PDF as a download, the rest as text.
      // Comparing with "pptx" and "png" again adds nothing to isDeck, but narrows the type so that
      // FORMATS can be indexed by what remains.
      const content = await (
        isDeck || format === "pptx" || format === "png"
          ? exportDeck(requests, documentId, format as SlideExportFormat, { run, signal })
          : format === "docx" || format === "pdf"
            ? requests.download(userId, withQuery(DOCUMENT.EXPORT(documentId), { format }), { signal })
            : requests
                .call(userId, DOCUMENT.TEXT_EXPORT(documentId), {
                  method: "GET",
                  query: { format: FORMATS[format] },
                  signal,
                })
                .then((text) => text.content)
      ).catch(explain);
      // Written only once the whole content has arrived, so a failed export leaves the path
      // untouched. Content is text or bytes; byteLength counts bytes for both, which differs from
      // the length of a text with umlauts.
      await writeInside(root, path, content);
      return { success: true, data: { path, bytes: Buffer.byteLength(content) } };
    },
  };

  return [find, read, create, edit, bringIn, bringOut] as Tool[];

  // Only "pdf" costs a request, as both sorts of resource can become one. "pptx" and "png" always
  // mean a deck, and the other formats always a document.
  async function isDeckFor(
    format: z.infer<typeof inputs.export>["format"],
    resource: string,
    job: Pick<ToolJob, "run" | "signal">,
  ): Promise<boolean> {
    if (format === "pptx" || format === "png") return true;
    return format === "pdf" && isPresentation(requests, resource, job);
  }
}

/**
 * Thrown by both check and run of edit_document.
 */
const NOTHING_TO_WRITE = new ToolFailure("missing_required_param", 'Either "edits" or "append" is needed.');

/** Adds the pictures beside a file, as far as they lie in the opened folder, too. */
async function withPicturesBeside(file: Buffer, root: string, path: string): Promise<Buffer> {
  // Decoding puts U+FFFD where bytes aren't valid UTF-8. Turning such a text back into bytes would
  // lose the original ones, so the file is returned unchanged.
  const text = file.toString();
  // not in UTF-8: whoever reads it finds that out
  if (text.includes("\uFFFD")) return file;
  // Paths count from the file's own folder: for "docs/report.md", "img/a.png" is read from
  // "docs/img/a.png". A picture that can't be read gives undefined and doesn't stop the import.
  const whole = await takePicturesBeside(text, (picture) =>
    readInside(root, join(dirname(path), picture)).then(
      (bytes) => bytes.toString("base64"),
      () => undefined,
    ),
  );
  return Buffer.from(whole);
}

/**
 * The common answer for a made, changed or imported document. Its document_id is what the other
 * tools take.
 */
const describe = ({ id, title }: { id: string; title: string }) => ({
  document_id: id,
  title,
  link: linkTo("kivdoc", id),
});

/** Many models begin a text with its title, which stands above it already. */
function withoutTitle(markdown: string, title: string): string {
  // With the title "Plan", the text "# Plan", a blank line and "It costs 5." becomes "It costs
  // 5.". Only a first-level heading at the very start can match; "## Plan" stays.
  const [, heading, rest = ""] = /^\s*#[ \t]+([^\n]+)\n?([\s\S]*)$/.exec(markdown) ?? [];
  // Both sides are trimmed, but capitals count. If there is no heading, or another one, the text
  // is returned as it was.
  return heading?.trim() === title.trim() ? rest.trimStart() : markdown;
}

/**
 * Handles rejected requests for all tools here except find_resources, with failures worded for a
 * document. That it is declared last does no harm, since it is used only when a tool is called.
 */
const explain = explainAs("document");
