import type { IncomingMessage } from "node:http";
import type { Duplex } from "node:stream";
import { WebSocketServer, type WebSocket } from "ws";
import type { Admission } from "./admission.ts";
import { SECOND } from "./time.ts";

export type SocketHandler = (socket: WebSocket, request: IncomingMessage) => void;

const DEFAULT_MAX_MESSAGE_BYTES = 16 * 1024 * 1024;
/** Clients get this long to hear that the server stops, and what they had open to be put away. */
const FAREWELL_TIME = SECOND / 2;

/** The websocket paths of the backend's one HTTP server, and who answers each. */
export function createUpgrades({ isWelcome }: Pick<Admission, "isWelcome">) {
  const paths = new Map<string, { server: WebSocketServer; handler: SocketHandler }>();

  return {
    /** `handler` gets every socket opened on exactly this path. Answers the function that closes the path. */
    serve(
      path: string,
      handler: SocketHandler,
      { maxMessageBytes = DEFAULT_MAX_MESSAGE_BYTES }: { maxMessageBytes?: number } = {},
    ): () => void {
      const server = new WebSocketServer({ noServer: true, maxPayload: maxMessageBytes });
      paths.set(path, { server, handler });
      return () => {
        paths.delete(path);
        for (const socket of server.clients) socket.close(1001, "server shutting down");
        server.close();
      };
    },

    /** Takes the HTTP server's "upgrade" event. */
    handle(request: IncomingMessage, socket: Duplex, head: Buffer) {
      // a client that goes away while it is refused would end the whole process
      socket.on("error", () => undefined);
      const entry = paths.get(request.url?.split("?")[0] ?? "");
      if (!isWelcome(request.headers)) return refuse(socket, "403 Forbidden");
      if (!entry) return refuse(socket, "404 Not Found");
      entry.server.handleUpgrade(request, socket, head, (client) => {
        // without a listener, a broken frame from one client would end the whole process
        client.on("error", (error) => console.warn(`[backend] websocket: ${error.message}`));
        entry.handler(client, request);
      });
    },

    /** Ends every connection at once. */
    terminate() {
      for (const { server } of paths.values()) for (const socket of server.clients) socket.terminate();
    },
  };
}

/** Waits until everybody is gone, but not for long: the server is stopping. */
export async function waitForFarewells(isAnybodyLeft: () => boolean): Promise<void> {
  const deadline = Date.now() + FAREWELL_TIME;
  while (isAnybodyLeft() && Date.now() < deadline) await new Promise((resolve) => setTimeout(resolve, 5));
}

export type Upgrades = ReturnType<typeof createUpgrades>;

function refuse(socket: Duplex, status: string) {
  // a client that keeps its own side open would hold the connection for ever
  socket.end(`HTTP/1.1 ${status}\r\nConnection: close\r\nContent-Length: 0\r\n\r\n`, () => socket.destroy());
}
