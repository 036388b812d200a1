import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { serveStatic } from "@hono/node-server/serve-static";
import { compress } from "hono/compress";
import { FORM_PAGE } from "#protocol/api/form.ts";
import { drawRefusal } from "../../access/sharedPages.ts";
import type { Backend } from "../../core/backend.ts";
import { pathId, route } from "../../core/http.ts";
import { inlineScripts } from "#machine/inlineScripts.ts";
import { findOpenForm } from "./schema.ts";

const PAGE = "form.html";

/** The page on which any browser fills in a form. It is one of the built pages, and asks only this backend. */
export function formPage(backend: Backend, pagesDir: string | undefined) {
  const { app } = backend;
  if (!pagesDir) return;

  app.get(route(FORM_PAGE, "share"), async (c) => {
    const isThere = findOpenForm(backend, pathId(c, "share")) !== undefined;
    const page = isThere && (await readFile(join(pagesDir, PAGE), "utf8").catch(() => null));
    if (!page) return drawRefusal(c, "over", 404);
    return c.html(page, 200, {
      "Content-Security-Policy": [
        "default-src 'self'",
        `script-src 'self' ${inlineScripts(page).join(" ")}`,
        "style-src 'self' 'unsafe-inline'",
        "img-src 'self' data: blob:",
        "font-src 'self' data:",
        "object-src 'none'",
        "base-uri 'none'",
        "form-action 'self'",
        "frame-ancestors 'none'",
      ].join("; "),
      "Referrer-Policy": "same-origin",
      "X-Content-Type-Options": "nosniff",
      "X-Robots-Tag": "noindex",
      "Cache-Control": "no-store",
    });
  });

  // the build puts a hash of the content into these names
  const headers = {
    "Cache-Control": "public, max-age=31536000, immutable",
    "X-Content-Type-Options": "nosniff",
  };
  app.get(
    "/assets/*",
    // people open forms on the way
    compress(),
    serveStatic({
      root: pagesDir,
      onFound: (_path, c) => Object.entries(headers).forEach(([name, value]) => c.header(name, value)),
    }),
  );
}
