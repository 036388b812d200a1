import { createRoot } from "react-dom/client";
import { askFromBrowser, SharedForm } from "#src/tables/views/sharedForm.tsx";
import { LinkContext } from "#src/ui/linkContext.ts";
import "./form.css";

// The page on which any browser fills in a form: no window, no host, nobody signed in.
const shareId = decodeURIComponent(location.pathname.split("/").at(-1) ?? "");
const openInTab = (address: string) => void window.open(address, "_blank", "noopener,noreferrer");

createRoot(document.getElementById("root")!).render(
  <LinkContext value={openInTab}>
    <SharedForm shareId={shareId} ask={askFromBrowser} onTitle={(title) => (document.title = title)} />
  </LinkContext>,
);
