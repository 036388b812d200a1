import { useRef } from "react";
import { createRoot } from "react-dom/client";
import { markdownToDocument } from "#protocol/docs/fromMarkdown.ts";
import { normalizeForEditor } from "#protocol/docs/normalize.ts";
import { DocumentBody } from "#src/docs/editor/documentBody.tsx";
import { DocumentNavigation } from "#src/docs/editor/documentNavigation.tsx";
import { DocumentPortals } from "#src/docs/session/portals.ts";
import i18n, { loadAllTexts } from "#src/services/i18n.ts";
import { TooltipProvider } from "#src/ui/tooltip.tsx";
import "#src/ui/styles.css";
import { LETTER } from "./documentScenes.ts";
import { openLocalDocument } from "./localSession.ts";

/**
 * A document without host and backend: `npx vite`, then
 * /bench/pages/document.html?theme=dark&language=de-DE
 */
const query = new URLSearchParams(location.search);
document.documentElement.classList.toggle("dark", query.get("theme") === "dark");
document.documentElement.removeAttribute("style");
await i18n.changeLanguage(query.get("language") ?? "en-US");
await loadAllTexts();

const session = openLocalDocument(normalizeForEditor(markdownToDocument(LETTER)));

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
    /** For scripts that measure it. */
    openedDocument: typeof session;
  }
}
window.openedDocument = session;
