import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { defineConfig } from "vite";
import { pageHead } from "./scripts/vite/pageHead.ts";

export default defineConfig({
  plugins: [react(), tailwindcss(), pageHead()],
  build: { outDir: "dist", target: "chrome120" },
});
