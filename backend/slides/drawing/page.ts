import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { z } from "zod";
import { inlineScripts } from "#machine/inlineScripts.ts";
import { SLIDE } from "#protocol/api/slide.ts";
import type { Backend } from "../../core/backend.ts";
import { failure } from "../../core/failure.ts";
import { answer, pathId, readQuery, route } from "../../core/http.ts";
import { recordFor } from "../catalog/records.ts";
import { findProject, type SlideProjectRow } from "../schema.ts";
import { DRAWING_TICKET, type DrawingTicket } from "./openDeck.ts";
import { readPicture } from "./pictures.ts";

const PAGE = "drawing.html";
const query = z.object({ src: z.string() });

/** What the hidden page asks for. It is nobody: its ticket says for whom it draws. */
export function serveDrawingPage(backend: Backend, pagesDir: string | undefined): void {
  const { api, db, tickets } = backend;

  const admit = (text: string): DrawingTicket & { project: SlideProjectRow } => {
    const ticket = tickets.read<DrawingTicket>(DRAWING_TICKET, text);
    const project = ticket && findProject(db, ticket.projectId);
    if (!project) throw failure("NOT_FOUND");
    return { ...ticket, project };
  };

  api.get(route(SLIDE.DRAWING_PAGE, "ticket"), async (c) => {
    admit(pathId(c, "ticket"));
    const page = pagesDir && (await readFile(join(pagesDir, PAGE), "utf8").catch(() => undefined));
    if (!page) throw failure("NOT_FOUND");
    return c.html(page, 200, {
      "Content-Security-Policy": [
        "default-src 'none'",
        `script-src 'self' ${inlineScripts(page).join(" ")}`,
        "style-src 'self' 'unsafe-inline'",
        "connect-src 'self' data: blob:",
        "img-src 'self' data: blob:",
        "font-src 'self' data:",
        "base-uri 'none'",
        "form-action 'none'",
        "frame-ancestors 'none'",
      ].join("; "),
      "Referrer-Policy": "no-referrer",
      "Cache-Control": "no-store",
    });
  });

  api.get(route(SLIDE.DRAWING, "ticket"), (c) => {
    const { userId, pages, project } = admit(pathId(c, "ticket"));
    const record = recordFor(backend, userId, project.id);
    const wanted = new Set(pages ?? record.pages?.map(({ id }) => id));
    const numbered = (record.pages ?? []).map((page, at) => ({ page, number: at + 1 }));
    const drawn = numbered.filter(({ page }) => wanted.has(page.id));
    return answer<typeof SLIDE.DRAWING>(c, {
      ...record,
      pages: drawn.map(({ page }) => page),
      page_numbers: drawn.map(({ number }) => number),
    });
  });

  api.get(route(SLIDE.DRAWING_PICTURE, "ticket"), async (c) => {
    const ticket = admit(pathId(c, "ticket"));
    const { content, type } = await readPicture(backend, ticket, readQuery(c, query).src);
    return c.body(content as Uint8Array<ArrayBuffer>, 200, { "Content-Type": type });
  });
}
