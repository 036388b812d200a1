import { createRoot } from "react-dom/client";
import { SharedForm } from "#src/tables/views/sharedForm.tsx";
import "./form.css";

// The page on which any browser fills in a form: no window, no host, nobody signed in.
const shareId = decodeURIComponent(location.pathname.split("/").at(-1) ?? "");
createRoot(document.getElementById("root")!).render(<SharedForm shareId={shareId} />);
