import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import { once } from "node:events";
import type { AddressInfo } from "node:net";
import { findBrowser } from "../launcher/findBrowser.ts";
import type { BrowserProgram } from "./program.ts";

/** The browser for tests. It shows only our own pages, so that it needs no sandbox where tests run as root. */
export const TEST_BROWSER: BrowserProgram = {
  path: findBrowser(process.env) ?? "chromium",
  isUnboxed: process.getuid?.() === 0,
};

/** Pages by their paths: as HTML, or answered in another way. */
export type Site = Record<string, string | ((request: IncomingMessage, response: ServerResponse) => void)>;

export async function serveSite(site: Site) {
  const server = createServer((request, response) => {
    const page = site[request.url ?? ""];
    if (page === undefined) return response.writeHead(404).end();
    if (typeof page === "function") return page(request, response);
    return response.writeHead(200, { "Content-Type": "text/html; charset=utf-8" }).end(page);
  });
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
  return {
    port: (server.address() as AddressInfo).port,
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
}
