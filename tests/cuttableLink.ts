import { connect, createServer, type AddressInfo, type Socket } from "node:net";

/** A way to a local server that can be cut like a network: in the middle of anything, without a goodbye. */
export async function openCuttableLink(targetUrl: string) {
  const { port: targetPort } = new URL(targetUrl);
  const sockets = new Set<Socket>();
  let isUp = true;

  const server = createServer((client) => {
    if (!isUp) return client.destroy();
    const target = connect(Number(targetPort), "127.0.0.1");
    for (const socket of [client, target]) {
      sockets.add(socket);
      socket.on("error", () => undefined);
      socket.on("close", () => {
        sockets.delete(socket);
        client.destroy();
        target.destroy();
      });
    }
    client.pipe(target).pipe(client);
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));

  const cut = () => {
    for (const socket of sockets) socket.destroy();
  };
  return {
    url: `ws://127.0.0.1:${(server.address() as AddressInfo).port}`,
    cut,
    /** Takes the connection down: nothing gets through until `restore`. */
    takeDown() {
      isUp = false;
      cut();
    },
    restore() {
      isUp = true;
    },
    async close() {
      // whoever is just connecting would hold it open
      isUp = false;
      cut();
      await new Promise((resolve) => server.close(resolve));
    },
  };
}
