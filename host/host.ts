import type { IncomingMessage, ServerResponse } from "node:http";
import { join } from "node:path";
import { once } from "node:events";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { setTimeout as sleep } from "node:timers/promises";
import { type WebSocket, WebSocketServer } from "ws";
import { readFrameOrigins } from "#machine/frameHeaders.ts";
import { HOST_PATHS } from "#protocol/host/messages.ts";
import { createAnswer } from "./bridge/answer.ts";
import { createConnectedPages } from "./bridge/connectedPages.ts";
import { createLog } from "./core/log.ts";
import { createOperations } from "./operations.ts";
import { createContent } from "./server/content.ts";
import { createGuard, filesKey, type Guard } from "./server/guard.ts";
import { createPages } from "./server/pages.ts";
import { readContentHost, readPagesHost } from "./server/pagesHost.ts";
import { sendRefusalPage } from "./server/refusalPage.ts";
import { listenOnLoopback } from "./server/server.ts";
import { watchPages } from "./server/watchPages.ts";
import { createServices, type ServiceOptions } from "./services.ts";

export interface HostOptions extends ServiceOptions {
  /** From where HTML in documents may load its libraries; without this the usual addresses. */
  frameOrigins?: readonly string[];
  /** The port; 0 for any free one. */
  port: number;
  /** The secret that opens the host; whoever starts it keeps it. */
  secret: string;
  /** The built pages. */
  pagesDir: string;
  /** Somebody started Norvane a second time. */
  onSecondStart?: () => void;
  /** Whether pages reload when they are built again. */
  isDevelopment?: boolean;
}

/** How large a message may be: as a file that a page sends whole, in base64. */
const MAX_MESSAGE_BYTES = 512 * 1024 * 1024;

const REFUSAL = "HTTP/1.1 403 Forbidden\r\nConnection: close\r\nContent-Length: 0\r\n\r\n";

/** Starts the host on this machine alone and resolves once it answers. */
export async function startHost(options: HostOptions) {
  const { environment, pagesDir, secret } = options;
  const pagesHost = readPagesHost(options.localBackend?.dataDir ?? options.dataDir);
  const log = createLog(join(options.dataDir, "host"));
  const contentHost = readContentHost(options.dataDir);
  const pages = createConnectedPages(filesKey(secret));
  const calls = createOpenCalls();
  const services = createServices(options, pages, log);
  const drawsOfficePages = await services.officePages.isThere();
  const sockets = new WebSocketServer({ noServer: true, maxPayload: MAX_MESSAGE_BYTES });

  const server = await listenOnLoopback(options.port, (port) => {
    const guard = createGuard({ pagesHost, port, secret });
    const content = createContent({
      host: `${contentHost}:${port}`,
      pagesOrigin: guard.origin,
      pagesDir,
      filesKey: filesKey(secret),
      frameOrigins: options.frameOrigins ?? readFrameOrigins(undefined),
      findFile: services.findFile,
      findInSite: services.sites.find,
      findStored: services.findStoredFile,
    });
    const start = {
      environment,
      contentOrigin: `http://${contentHost}:${port}`,
      platform: process.platform,
      arch: process.arch,
      drawsOfficePages,
      showsWebPages: services.webPages.isThere,
    };
    const servePage = createPages(pagesDir, start, guard.origin);
    return {
      async request(request, response) {
        const path = pathOf(request);
        const isReading = request.method === "GET" || request.method === "HEAD";
        if (content.isAddressedTo(request)) return content.answer(request, response);
        if (path === HOST_PATHS.LAUNCH) return launch(guard, request, response);
        if (path === HOST_PATHS.SHOW_WINDOW && guard.admitsShowing(request)) {
          options.onSecondStart?.();
          void services.updater.lookAtOnce();
          return void response.writeHead(204).end();
        }
        if (!guard.admits(request) || path === HOST_PATHS.REFUSED) return refuse(guard, request, response);
        if (isReading) return servePage(request, response);
        if (!guard.admitsPage(request)) return void response.writeHead(403).end();
        if (path === HOST_PATHS.UPLOAD) return services.uploads.answer(request, response);
        if (path === HOST_PATHS.REPLY) {
          const reply = pages.takeLargeReply(String(request.headers["x-reply-key"]));
          if (!reply) return void response.writeHead(404).end();
          return pipeline(Readable.from(reply), response.writeHead(200, BYTES_FOR_ONCE));
        }
        response.writeHead(404).end();
      },
      upgrade(request, socket, head) {
        if (pathOf(request) !== HOST_PATHS.BRIDGE || !guard.admitsPage(request)) {
          // a client that keeps its own side open would hold the connection for ever
          return void socket.end(REFUSAL, () => socket.destroy());
        }
        sockets.handleUpgrade(request, socket, head, (page) => {
          pages.connect(page, (connected) => {
            const answer = createAnswer(createOperations(services, connected), log);
            return (...call) => calls.add(answer(...call));
          });
        });
      },
    };
  });
  const stopWatching = options.isDevelopment && watchPages(pagesDir, () => pages.emit("pages:changed"));

  return {
    port: server.port,
    /** Asks every window, and through it its person where something would be lost. */
    mayEnd: services.exitGuard.mayEnd,
    async close() {
      if (stopWatching) stopWatching();
      const closed = server.close();
      await sayGoodbye(sockets.clients);
      await closed;
      await services.close();
      // they still write, as git does that only looks
      await Promise.race([calls.settled(), sleep(LAST_WORDS_MS, undefined, { ref: false })]);
      await log.flush();
    },
  };
}

/**
 * How long the host waits for what a page sent with its last breath, which is still on its way when its window has
 * gone.
 */
const LAST_WORDS_MS = 1_000;

/** What pages have asked for and nobody has answered yet. */
function createOpenCalls() {
  const open = new Set<Promise<unknown>>();
  return {
    add<Answer>(call: Promise<Answer>): Promise<Answer> {
      open.add(call);
      const end = () => void open.delete(call);
      call.then(end, end);
      return call;
    },
    settled: () => Promise.allSettled(open),
  };
}

async function sayGoodbye(pages: Iterable<WebSocket>) {
  const leaving = [...pages].map((page) => {
    const gone = once(page, "close");
    page.close(1001);
    return gone;
  });
  await Promise.race([Promise.all(leaving), sleep(LAST_WORDS_MS, undefined, { ref: false })]);
  for (const page of pages) page.terminate();
}

const BYTES_FOR_ONCE = { "Content-Type": "application/octet-stream", "Cache-Control": "no-store" };

const pathOf = (request: IncomingMessage) => request.url?.split("?")[0];

/** Hands the cookie over to the browser that comes with an unused code. */
function launch(guard: Guard, request: IncomingMessage, response: ServerResponse) {
  const code = new URL(request.url ?? "", guard.origin).searchParams.get("code") ?? "";
  const entry = guard.exchange(request, code);
  if (entry) {
    const { cookie, location } = entry;
    response.writeHead(303, { "Set-Cookie": cookie, Location: location, "Cache-Control": "no-store" }).end();
  } else if (guard.admits(request)) {
    response.writeHead(303, { Location: "/" }).end();
  } else {
    refuse(guard, request, response);
  }
}

/** People who know our name are told why they see nothing; everybody else gets the bare status. */
function refuse(guard: Guard, request: IncomingMessage, response: ServerResponse) {
  const isReader = guard.isAddressedToUs(request) && request.headers.accept?.includes("text/html");
  if (isReader) sendRefusalPage(request, response);
  else response.writeHead(403).end();
}
