import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { defineConfig } from "vite";
import { bridgeScript } from "./scripts/vite/bridgeScript.ts";
import { buildMark } from "./scripts/vite/buildMark.ts";
import { chunks } from "./scripts/vite/chunks.ts";
import { directImports } from "./scripts/vite/directImports.ts";
import { drawingPage } from "./scripts/vite/drawingPage.ts";
import { formPage } from "./scripts/vite/formPage.ts";
import { pageHead } from "./scripts/vite/pageHead.ts";
import { selectors } from "./scripts/vite/selectors.ts";
import { texts } from "./scripts/vite/texts.ts";
import { viewerFiles } from "./scripts/vite/viewerFiles.ts";
import { weights } from "./scripts/vite/weights.ts";

export default defineConfig({
  plugins: [
    react(),
    tailwindcss(),
    pageHead(),
    bridgeScript(),
    texts(),
    directImports(),
    chunks(),
    viewerFiles(),
    formPage(),
    drawingPage(),
    weights(),
    selectors(),
    buildMark(),
  ],
  build: {
    outDir: "dist",
    target: "chrome120",
    modulePreload: {
      polyfill: false,
      // what scripts load later is one file each, or a few: links that announce these cost more than they save
      resolveDependencies: (_file, needed, { hostType }) => (hostType === "html" ? needed : []),
    },
    // the dictionaries of the password meter, which load late
    chunkSizeWarningLimit: 2_000,
    rolldownOptions: { input: ["index.html", "overlay.html"] },
  },
});
