import { randomUUID } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { join } from "node:path";
import { WebSocketServer } from "ws";
import { HOST_HEADER } from "#protocol/api/notice.ts";
import type { PageEnvironment } from "#protocol/host/environment.ts";
import { HOST_PATHS } from "#protocol/host/messages.ts";
import { createAuth } from "./auth/auth.ts";
import { createCredentials } from "./auth/credentials.ts";
import { createRefreshSession } from "./auth/refresh.ts";
import { createAnswer } from "./bridge/answer.ts";
import { createConnectedPages } from "./bridge/pages.ts";
import { createLog } from "./core/log.ts";
import { createOperations } from "./operations.ts";
import { createApiRequest } from "./requests/apiRequest.ts";
import { createHttpClient } from "./requests/client.ts";
import { createGuard, type Guard } from "./server/guard.ts";
import { createPages } from "./server/pages.ts";
import { listenOnLoopback } from "./server/server.ts";
import { watchPages } from "./server/watchPages.ts";

export interface HostOptions {
  /** 0 for any free one. */
  port: number;
  /** Opens the host; whoever starts it keeps it. */
  secret: string;
  /** The installation's data folder; the host keeps to "host" in it. */
  dataDir: string;
  /** The built pages. */
  pagesDir: string;
  environment: PageEnvironment;
  /** Origin of the backend on this machine, unless the pages use another one. */
  localBackend?: string;
  windows?: DesktopWindows;
  /** Pages reload when they are built again. */
  isDevelopment?: boolean;
}

/** Whoever opened the pages' windows; missing when they are open in some browser. */
export interface DesktopWindows {
  show(): void;
  open(path: string): void;
}

/** As large as a file that a page sends whole, in base64. */
const MAX_MESSAGE_BYTES = 512 * 1024 * 1024;

/** Starts the host on this machine alone and resolves once it answers. */
export async function startHost(options: HostOptions) {
  const { environment, localBackend } = options;
  const hostId = randomUUID();
  const folder = join(options.dataDir, "host");
  const log = createLog(folder);
  const pages = createConnectedPages();
  const http = createHttpClient(`Norvane/${environment.BUILD_APP_VERSION}`);

  const headersFor = (url: string): Record<string, string> =>
    localBackend && URL.parse(url)?.origin === localBackend ? { [HOST_HEADER]: hostId } : {};
  const apiRequest = createApiRequest({
    send: http.send,
    headersFor,
    onCall: (notice) => pages.emit("http:call", notice),
  });
  const auth = createAuth(
    createCredentials(join(folder, "credentials.json")),
    createRefreshSession(http.send, environment.BUILD_API_BASE_URL, () => ({})),
    pages,
  );
  const services = { apiRequest, auth, environment };

  const sockets = new WebSocketServer({ noServer: true, maxPayload: MAX_MESSAGE_BYTES });
  const server = await listenOnLoopback(options.port, (port) => {
    const guard = createGuard(options.secret, port);
    const start = { environment, platform: process.platform, arch: process.arch };
    const servePage = createPages(options.pagesDir, start, guard.origin);
    return {
      async request(request, response) {
        if (isFor(request, HOST_PATHS.LAUNCH)) return launch(guard, request, response);
        if (!guard.admits(request)) return void response.writeHead(403).end();
        if (request.method === "POST" && isFor(request, HOST_PATHS.SHOW_WINDOW)) {
          options.windows?.show();
          return void response.writeHead(204).end();
        }
        if (request.method === "GET" || request.method === "HEAD") return servePage(request, response);
        response.writeHead(405).end();
      },
      upgrade(request, socket, head) {
        if (!isFor(request, HOST_PATHS.BRIDGE) || !guard.admitsPage(request)) {
          return void socket.end("HTTP/1.1 403 Forbidden\r\nConnection: close\r\nContent-Length: 0\r\n\r\n");
        }
        sockets.handleUpgrade(request, socket, head, (page) => {
          pages.connect(page, (connected) => createAnswer(createOperations(services, connected), log));
        });
      },
    };
  });

  const stopWatching = options.isDevelopment
    ? watchPages(options.pagesDir, () => pages.emit("pages:changed"))
    : undefined;

  return {
    port: server.port,
    async close() {
      stopWatching?.();
      for (const socket of sockets.clients) socket.terminate();
      await server.close();
      await http.close();
      await log.flush();
    },
  };
}

function isFor(request: IncomingMessage, path: string): boolean {
  return request.url?.split("?")[0] === path;
}

/** Hands the cookie over to the browser that comes with an unused code. */
function launch(guard: Guard, request: IncomingMessage, response: ServerResponse) {
  const code = new URL(request.url ?? "", guard.origin).searchParams.get("code") ?? "";
  const cookie = guard.exchange(request, code);
  if (cookie)
    response.writeHead(303, { "Set-Cookie": cookie, Location: "/", "Cache-Control": "no-store" }).end();
  else if (guard.admits(request)) response.writeHead(303, { Location: "/" }).end();
  else response.writeHead(403).end();
}
