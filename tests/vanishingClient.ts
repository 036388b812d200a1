import { connect } from "node:net";

/** Asks for a websocket and is gone before the answer, like a page that closes at once. */
export function vanish(port: number): Promise<void> {
  const request = "GET / HTTP/1.1\r\nHost: elsewhere\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n";
  const socket = connect(port, "127.0.0.1", () => {
    socket.write(request);
    socket.resetAndDestroy();
  });
  return new Promise((resolve) => socket.on("close", () => resolve()));
}
