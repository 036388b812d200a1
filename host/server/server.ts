import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import type { Duplex } from "node:stream";
import { errorCode } from "../core/failure.ts";

export interface Answers {
  request(request: IncomingMessage, response: ServerResponse): Promise<void>;
  upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void;
}

/** An upload lasts as long as the storage takes to receive it; by default a request would end after five minutes. */
const TIME_LIMITS = { requestTimeout: 0, headersTimeout: 60_000 };

/**
 * Listens on this machine alone, under both of its addresses: browsers try either for the pages' name, and
 * another program on the second one would be handed our cookie.
 */
export async function listenOnLoopback(wantedPort: number, answersFor: (port: number) => Answers) {
  const first = createServer(TIME_LIMITS);
  await listen(first, wantedPort, "127.0.0.1");
  const { port } = first.address() as AddressInfo;
  const answers = answersFor(port);
  attach(first, answers);

  const second = createServer(TIME_LIMITS);
  attach(second, answers);
  await listen(second, port, "::1").catch((error) => {
    const hasNoSuchAddress = errorCode(error) !== "EADDRINUSE";
    if (hasNoSuchAddress) return;
    first.close();
    throw error;
  });

  return {
    port,
    async close() {
      await Promise.all([first, second].map(close));
    },
  };
}

function listen(server: Server, port: number, address: string): Promise<void> {
  return new Promise((resolve, reject) => {
    server.once("error", reject);
    server.listen({ port, host: address, exclusive: true }, resolve);
  });
}

function attach(server: Server, answers: Answers) {
  server.on("upgrade", (request: IncomingMessage, socket: Duplex, head: Buffer) => {
    // a client that goes away while it is refused would end the whole process
    socket.on("error", () => undefined);
    answers.upgrade(request, socket, head);
  });
  server.on("request", (request: IncomingMessage, response: ServerResponse) => {
    answers.request(request, response).catch((error) => {
      console.error(`[host] ${request.method} ${request.url?.split("?")[0]}`, error);
      if (!response.headersSent) response.writeHead(500);
      response.end();
    });
  });
}

function close(server: Server): Promise<void> {
  return new Promise((resolve) => {
    server.close(() => resolve());
    server.closeAllConnections();
  });
}
