import { SLIDE } from "#protocol/api/slide.ts";
import type { DrawingCommands } from "#protocol/slides/drawing.ts";
import type { Backend } from "../../core/backend.ts";
import { failure } from "../../core/failure.ts";
import type { HiddenPage } from "../../core/hiddenPages.ts";
import { MINUTE } from "../../core/time.ts";

/** What a ticket of the hidden page stands for. */
export const DRAWING_TICKET = "slides.drawing";
export interface DrawingTicket {
  projectId: string;
  /** For whom it is drawn, who must still be allowed to read the deck. */
  userId: string;
  /** Their ids, in the deck's order; all unless given. */
  pages?: string[] | undefined;
  /** Pictures of other sites are fetched: by their addresses an agent could send out what it has read. */
  loadsFromSites?: boolean;
}

const GOOD_FOR = MINUTE;

/** Whether all is drawn, once that is known. Without a place for the deck it isn't our page. */
const DRAWN = `new Promise((resolve) => {
  const root = document.documentElement;
  const look = () => {
    if (root.dataset.state) resolve(root.dataset.state === "ready");
  };
  new MutationObserver(look).observe(root, { attributes: true });
  look();
  if (!document.getElementById("root")) resolve(false);
})`;

export interface DrawnDeck extends HiddenPage {
  /** Has the page do one of the things that it can. */
  run<Name extends keyof DrawingCommands>(
    name: Name,
    ...input: Parameters<DrawingCommands[Name]>
  ): Promise<Awaited<ReturnType<DrawingCommands[Name]>>>;
}

/** Draws a deck where nobody sees it, for files, pictures and agents. */
export async function openDeck<Result>(
  { hiddenPages, tickets, url, now }: Backend,
  language: string,
  ticket: DrawingTicket,
  work: (deck: DrawnDeck) => Promise<Result>,
): Promise<Result> {
  const address = () => {
    const text = tickets.give(DRAWING_TICKET, ticket, now() + GOOD_FOR);
    return `${url()}/api${SLIDE.DRAWING_PAGE(text)}#${text}`;
  };
  return hiddenPages.open(address, language, async (page) => {
    if (!(await page.evaluate<boolean>(DRAWN))) throw failure("DRAWING_UNAVAILABLE");
    return work({
      ...page,
      run: (name, ...input) =>
        page.evaluate(`window.drawing.${name}(${input.map((each) => JSON.stringify(each)).join()})`),
    });
  });
}
