import { createRoot } from "react-dom/client";
import i18n from "#src/services/i18n.ts";
import "../styles.css";
import { Gallery, GALLERY_LANGUAGE } from "./gallery.tsx";

// before the first drawing: one that follows draws every example afresh, and takes the focus along
await i18n.changeLanguage(new URLSearchParams(location.search).get("language") ?? GALLERY_LANGUAGE);
createRoot(document.getElementById("root")!).render(<Gallery />);
