import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import ReactMarkdown, { type Components } from "react-markdown";
import { GFM } from "./gfm.ts";
import { remarkHtml } from "./html.ts";

/** Plain HTML, as letters and documents take it from the clipboard. */
export function markdownToHtml(markdown: string): string {
  const box = document.createElement("div");
  const root = createRoot(box);
  flushSync(() =>
    root.render(
      <ReactMarkdown remarkPlugins={[GFM, remarkHtml]} components={FOR_OTHERS}>
        {markdown}
      </ReactMarkdown>,
    ),
  );
  const html = box.innerHTML;
  root.unmount();
  return html;
}

const FOR_OTHERS: Components = {
  // without a line around its cells a table is hard to read elsewhere
  table: ({ children }) => (
    <table border={1} cellPadding={4} style={{ borderCollapse: "collapse" }}>
      {children}
    </table>
  ),
  // a picture from elsewhere would load as soon as somebody pastes it
  img: ({ alt }) => alt,
};
