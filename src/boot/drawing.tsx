import { createRoot } from "react-dom/client";
import { DrawingPage } from "#src/slides/drawingPage.tsx";
import "@fontsource-variable/inter/wght.css";

// The page that nobody sees: it draws a deck for files, pictures and agents. Its address ends with "#" and a ticket.
createRoot(document.getElementById("root")!).render(<DrawingPage ticket={location.hash.slice(1)} />);
