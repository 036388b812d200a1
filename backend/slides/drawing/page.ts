/*
 * Serves the page in which decks are drawn, and the pictures that this page asks for. The page's
 * content policy admits pictures only from its own server or as data, so one of another site has
 * to come through the second route. That route learns the deck and the person from the ticket in
 * its path, which openDeck gives out for each drawing.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { z } from "zod";
import { inlineScripts } from "#machine/inlineScripts.ts";
import { SLIDE } from "#protocol/api/slide.ts";
import type { Backend } from "../../core/backend.ts";
import { failure } from "../../core/failure.ts";
import { pathId, readQuery, route } from "../../core/http.ts";
import { findProject } from "../schema.ts";
import { DRAWING_TICKET, type DrawingTicket } from "./openDeck.ts";
import { readPicture } from "./pictures.ts";

const PAGE = "drawing.html";
const query = z.object({ src: z.string() });

/** What the hidden page asks for. */
export function serveDrawingPage(backend: Backend, pagesDir: string | undefined): void {
  const { api, db, tickets } = backend;

  api.get(SLIDE.DRAWING_PAGE, async (c) => {
    // Without a folder, or with a file that can't be read, the answer is the same NOT_FOUND. The
    // file is read for each request, and the policy's script list is worked out from the very text
    // that is sent, so the two can't drift apart.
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

  api.get(route(SLIDE.DRAWING_PICTURE, "ticket"), async (c) => {
    // the page is nobody: its ticket says for whom it draws
    const ticket = tickets.read<DrawingTicket>(DRAWING_TICKET, pathId(c, "ticket"));
    // A ticket doesn't keep its deck alive: one that is gone by now ends here, before any picture
    // is read.
    if (!ticket || !findProject(db, ticket.projectId)) throw failure("NOT_FOUND");
    const { content, type } = await readPicture(backend, ticket, readQuery(c, query).src);
    return c.body(content as Uint8Array<ArrayBuffer>, 200, { "Content-Type": type });
  });
}
