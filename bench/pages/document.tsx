import { useRef } from "react";
import { createRoot } from "react-dom/client";
import { Doc } from "yjs";
import { markdownToDocument } from "#protocol/docs/fromMarkdown.ts";
import { normalizeForEditor } from "#protocol/docs/normalize.ts";
import { setCommentDecorationThreads } from "#src/docs/comments/commentMarks.ts";
import { DocumentBody } from "#src/docs/editor/documentBody.tsx";
import { DocumentNavigation } from "#src/docs/editor/documentNavigation.tsx";
import { DocumentPortals } from "#src/docs/session/portals.ts";
import i18n, { loadAllTexts } from "#src/services/i18n.ts";
import { TooltipProvider } from "#src/ui/tooltip.tsx";
import "#src/ui/styles.css";
import { writeBook } from "./book.ts";
import { commentOn, LETTER, typeInto } from "./documentScenes.ts";
import { openLocalDocument } from "./localSession.ts";

/**
 * A document without host and backend: `npx vite`, then
 * /bench/pages/document.html?theme=dark&language=de-DE
 * With `text=book` it is as long as a book, `threads=200` has so many passages commented on, and `others=20` somebody
 * else type so many letters a second.
 */
const query = new URLSearchParams(location.search);
document.documentElement.classList.toggle("dark", query.get("theme") === "dark");
document.documentElement.removeAttribute("style");
await i18n.changeLanguage(query.get("language") ?? "en-US");
await loadAllTexts();

const shared = new Doc();
const text = query.get("text") === "book" ? writeBook() : markdownToDocument(LETTER);
const begun = performance.now();
const session = openLocalDocument(normalizeForEditor(text), shared);
const others = Number(query.get("others"));
if (others) typeInto(shared, others);
const threads = Number(query.get("threads"));
if (threads) setCommentDecorationThreads(session.editor, commentOn(session.editor.state, threads), null);

function Pane() {
  const scroller = useRef<HTMLDivElement>(null);
  const { editor, element, portals } = session;
  return (
    <div className="relative h-full bg-surface">
      <div ref={scroller} className="relative h-full overflow-auto">
        <div className="mx-auto max-w-[832px] px-14 py-16">
          <DocumentBody editor={editor} element={element} scrollerRef={scroller} />
        </div>
      </div>
      <DocumentNavigation editor={editor} scrollerRef={scroller} />
      <DocumentPortals portals={portals} />
    </div>
  );
}

createRoot(document.getElementById("root")!).render(
  <TooltipProvider>
    <Pane />
  </TooltipProvider>,
);

declare global {
  interface Window {
    /** The open document, for scripts that measure it. */
    openedDocument: typeof session;
    /** Settles once it is on the screen, with the milliseconds that took. */
    documentOpened: Promise<number>;
  }
}
window.openedDocument = session;
window.documentOpened = new Promise((resolve) => {
  requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - begun)));
});
