/*
 * Sends 100 MiB to a server that refuses the request early, and expects the refusal to arrive all
 * the same. One route answers without touching the body, the other fails while reading it. A bare
 * socket is used so that nothing is read until everything is written.
 */
import { once } from "node:events";
import { type AddressInfo, connect } from "node:net";
import { text } from "node:stream/consumers";
import { createAdaptorServer } from "@hono/node-server";
import { Hono } from "hono";
import { expect, test } from "vitest";
import { hearOut } from "./hearOut.ts";
import { answerFailure, limitBody } from "./http.ts";

const PIECE = Buffer.alloc(1024 * 1024);

test("whoever reads nothing before all is sent still learns why it was refused", async () => {
  const app = new Hono();
  app.onError(answerFailure);
  app.use(hearOut);
  app.post("/at-once", (c) => c.text("refused", 403));
  app.post("/when-too-long", async (c) => {
    // The first piece has 1,048,576 bytes and is already over this.
    await limitBody(c, 1_000_000);
    return c.text("taken");
  });
  const server = createAdaptorServer({ fetch: app.fetch }).listen(0, "127.0.0.1");
  await once(server, "listening");
  try {
    for (const [path, reason] of [
      ["/at-once", "refused"],
      ["/when-too-long", "PAYLOAD_TOO_LARGE"],
    ] as const) {
      const socket = connect((server.address() as AddressInfo).port, "127.0.0.1");
      const lines = [
        `POST ${path} HTTP/1.1`,
        "Host: localhost",
        "Connection: close",
        "Transfer-Encoding: chunked",
      ];
      socket.write(`${lines.join("\r\n")}\r\n\r\n`);
      for (let sent = 0; sent < 100; sent++) {
        socket.write(`${PIECE.length.toString(16)}\r\n`);
        socket.write(PIECE);
        // Waits when the socket's buffer is full, so the pieces don't pile up in memory.
        if (!socket.write("\r\n")) await once(socket, "drain");
      }
      socket.write("0\r\n\r\n");
      // Reads until the server ends the connection, which "Connection: close" asks for.
      expect(await text(socket)).toContain(reason);
    }
  } finally {
    server.close();
  }
});
