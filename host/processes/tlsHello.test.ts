/*
 * Sends greetings over a loopback socket and checks which host is read from them, and that the
 * bytes read can be read again from the socket.
 */
import { connect, createServer, type AddressInfo, type Socket } from "node:net";
import { connect as connectSecurely } from "node:tls";
import { expect, it } from "vitest";
import { readHostInHello } from "./tlsHello.ts";

async function hear(speak: (port: number) => Socket) {
  const heard = Promise.withResolvers<Socket>();
  const server = createServer(heard.resolve).listen(0, "127.0.0.1");
  await new Promise((resolve) => server.once("listening", resolve));
  const speaker = speak((server.address() as AddressInfo).port).on("error", () => undefined);
  const listener = (await heard.promise).on("error", () => undefined);
  const host = await readHostInHello(listener);
  // Gives the greeting only because `readHostInHello` has put it back with `unshift`; the loop
  // there had already consumed it.
  const next: Buffer = listener.read();
  speaker.destroy();
  listener.destroy();
  server.close();
  return { host, next };
}

it("knows which host is greeted, and leaves the greeting", async () => {
  const greeting = await hear((port) => connectSecurely({ port, servername: "packages.example.com" }));
  expect(greeting.host).toBe("packages.example.com");
  const inPieces = await hear((port) => {
    const socket = connect(port);
    socket.write(greeting.next.subarray(0, 60), () =>
      setTimeout(() => socket.write(greeting.next.subarray(60)), 20),
    );
    return socket;
  });
  expect(inPieces).toEqual(greeting);
});

// The first begins with "G", not byte 22. The second is whole by its own count (5 + 2 = 7 bytes),
// but reading at offset 43 throws, which counts as no host.
it.each(["GET / HTTP/1.1\r\n\r\n", "\x16\x03\x01\x00\x02\x01\x00"])("finds none in %j", async (words) => {
  const { host, next } = await hear((port) => {
    const socket = connect(port);
    socket.write(words, "latin1");
    return socket;
  });
  expect([host, next.toString("latin1")]).toEqual([undefined, words]);
});
