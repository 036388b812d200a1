import { SLIDE, type SlideProject } from "#protocol/api/slide.ts";
import type { DrawingCommands, DrawnProject } from "#protocol/slides/drawing.ts";
import type { Backend } from "../../core/backend.ts";
import { failure } from "../../core/failure.ts";
import type { HiddenPage } from "../../core/hiddenPages.ts";
import { MINUTE } from "../../core/time.ts";

/** The purpose of the tickets by which the hidden page gets the pictures of a deck. */
export const DRAWING_TICKET = "slides.drawing";
export interface DrawingTicket {
  projectId: string;
  /** The person for whom the deck is drawn, who must still be allowed to read it. */
  userId: string;
  /** Whether pictures of other sites are fetched: by their addresses an agent could send out what it has read. */
  loadsFromSites?: boolean;
}

const GOOD_FOR = MINUTE;

/** What is drawn, and for whom. */
export interface Drawing extends Omit<DrawingTicket, "projectId"> {
  project: SlideProject;
  language: string;
  /** The ids of those that are drawn; all unless given. */
  pages?: readonly string[] | undefined;
}

export interface DrawnDeck extends HiddenPage {
  /** Has the page do one of the things that it can. */
  run<Name extends keyof DrawingCommands>(
    name: Name,
    ...input: Parameters<DrawingCommands[Name]>
  ): Promise<Awaited<ReturnType<DrawingCommands[Name]>>>;
}

/** Draws a deck where nobody sees it, for files, pictures and agents. */
export function openDeck<Result>(
  { hiddenPages, tickets, url, now }: Backend,
  { project, pages, language, userId, loadsFromSites = false }: Drawing,
  work: (deck: DrawnDeck) => Promise<Result>,
): Promise<Result> {
  const address = `${url()}/api${SLIDE.DRAWING_PAGE}`;
  return hiddenPages.open({ address, language }, async (page) => {
    const allowed: DrawingTicket = { projectId: project.id, userId, loadsFromSites };
    const ticket = tickets.give(DRAWING_TICKET, allowed, now() + GOOD_FOR);
    const deck = JSON.stringify({ ...onlyPages(project, pages), ticket } satisfies DrawnProject);
    // without our scripts it isn't our page
    if (!(await page.evaluate<boolean>(`window.drawDeck?.(${JSON.stringify(deck)}) ?? false`)))
      throw failure("DRAWING_UNAVAILABLE");
    return work({
      ...page,
      run: (name, ...input) =>
        page.evaluate(`window.drawing.${name}(${input.map((each) => JSON.stringify(each)).join()})`),
    });
  });
}

function onlyPages(project: SlideProject, ids: readonly string[] | undefined): Omit<DrawnProject, "ticket"> {
  const wanted = new Set(ids);
  const numbered = (project.pages ?? []).map((page, at) => ({ page, number: at + 1 }));
  const drawn = numbered.filter(({ page }) => !ids || wanted.has(page.id));
  return {
    ...project,
    pages: drawn.map(({ page }) => page),
    page_numbers: drawn.map(({ number }) => number),
  };
}
