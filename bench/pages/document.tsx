import { createRoot } from "react-dom/client";
import { markdownToDocument } from "#protocol/docs/fromMarkdown.ts";
import { normalizeForEditor } from "#protocol/docs/normalize.ts";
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

createRoot(document.getElementById("root")!).render(
  <TooltipProvider>
    <div className="h-full overflow-auto bg-surface">
      <div
        className="mx-auto max-w-[720px] px-4 py-16"
        ref={(pane) => {
          pane?.append(session.element);
        }}
      />
      <DocumentPortals portals={session.portals} />
    </div>
  </TooltipProvider>,
);

declare global {
  interface Window {
    /** For scripts that measure it. */
    openedDocument: typeof session;
  }
}
window.openedDocument = session;
