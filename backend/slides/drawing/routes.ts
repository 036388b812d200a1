/*
 * Lets people export a deck as a file and look at one page as a picture. An export takes two
 * requests: the POST makes the whole file, keeps it in memory and answers with an address that
 * holds a ticket, and a GET with that ticket fetches it. The picture route draws and answers at
 * once. Registering also sets up the drawing page, and returns a function that stops the timers
 * still running.
 */
import type { Context } from "hono";
import { z } from "zod";
import type { ResourceRole } from "#protocol/api/resource.ts";
import { SLIDE, type SlideExportFormat } from "#protocol/api/slide.ts";
import type { Backend } from "../../core/backend.ts";
import { failure } from "../../core/failure.ts";
import { answer, languageOf, pathId, readBody, readQuery, route } from "../../core/http.ts";
import type { Actor } from "../../core/resourceDesk.ts";
import { MINUTE } from "../../core/time.ts";
import { withSlash } from "../paths.ts";
import type { SlideProjectRow } from "../schema.ts";
import { type ExportedDeck, exportDeck, lookAtPage } from "./exportDeck.ts";
import { serveDrawingPage } from "./page.ts";

const FORMATS = ["pptx", "pdf", "png", "jpeg", "json"] as const satisfies readonly SlideExportFormat[];
/**
 * Query values arrive as text, so the width is coerced to a number. It has no upper bound here
 * because lookAtPage caps it at 4096.
 */
const requests = {
  export: z.object({ format: z.enum(FORMATS), pages: z.array(z.string()).optional() }),
  picture: z.object({
    page: z.string(),
    width: z.coerce.number().int().min(16).optional(),
    marks: z.string().optional(),
  }),
};

const EXPORT_TICKET = "slides.export";
/** Long enough to be fetched after somebody has chosen where it shall go. */
const KEPT_FOR = 10 * MINUTE;

interface Surroundings {
  pagesDir: string | undefined;
  /** The deck that a request names. */
  admit: (c: Context, role: ResourceRole) => { who: Actor; project: SlideProjectRow };
}

/** Decks as files and as pictures. */
export function deckDrawings(backend: Backend, { pagesDir, admit }: Surroundings): () => void {
  const { api, tickets, now } = backend;
  serveDrawingPage(backend, pagesDir);
  // Whole files lie in this process's memory until their timers end. Fetching one doesn't remove
  // it, so a download can be repeated until then, but not after a restart.
  const exported = new Map<string, { file: ExportedDeck; end: NodeJS.Timeout }>();

  api.on("POST", withSlash(route(SLIDE.EXPORT, "id")), async (c) => {
    const { who, project } = admit(c, "viewer");
    const { format, pages } = await readBody(c, requests.export);
    // The ids only select: pages come out in the deck's order, unknown ids are ignored, and
    // NOT_FOUND follows if none is left.
    const view = { projectId: project.id, userId: who.userId, language: languageOf(c), pages };
    const file = await exportDeck(backend, view, format);
    const id = crypto.randomUUID();
    // The timer is unreferenced, so a waiting file doesn't keep the process from ending.
    exported.set(id, { file, end: setTimeout(() => exported.delete(id), KEPT_FOR).unref() });
    const ticket = tickets.give(EXPORT_TICKET, id, now() + KEPT_FOR);
    return answer<typeof SLIDE.EXPORT>(c, {
      download_url: `${backend.url()}/api${SLIDE.EXPORTED(ticket)}`,
      filename: file.fileName,
      warnings: file.warnings,
    });
  });

  api.get(route(SLIDE.EXPORTED, "ticket"), (c) => {
    // A ticket that can't be read and a file whose time is up look the same to the caller. No role
    // is asked for here, since admission took place at the export.
    const file = exported.get(tickets.read<string>(EXPORT_TICKET, pathId(c, "ticket")) ?? "")?.file;
    if (!file) throw failure("NOT_FOUND");
    // Headers can't carry every letter, so the name is percent-encoded as UTF-8: "é.pdf" is sent
    // as "%C3%A9.pdf".
    return c.body(file.content as Uint8Array<ArrayBuffer>, 200, {
      "Content-Type": file.type,
      "Content-Disposition": `attachment; filename*=UTF-8''${encodeURIComponent(file.fileName)}`,
      "X-Content-Type-Options": "nosniff",
    });
  });

  api.get(route(SLIDE.PICTURE, "id"), async (c) => {
    const { who, project } = admit(c, "viewer");
    const { page, width, marks } = readQuery(c, requests.picture);
    const view = { projectId: project.id, userId: who.userId, language: languageOf(c), page };
    // Marks are ids joined by commas, and empty pieces are dropped: "a,,b" gives a and b.
    const { picture } = await lookAtPage(backend, view, {
      width,
      marks: marks?.split(",").filter(Boolean) ?? [],
    });
    return c.body(picture as Uint8Array<ArrayBuffer>, 200, { "Content-Type": "image/png" });
  });

  return () => {
    for (const { end } of exported.values()) clearTimeout(end);
  };
}
