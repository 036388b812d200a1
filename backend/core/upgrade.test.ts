/*
 * Runs a real HTTP server whose "upgrade" events go to createUpgrades, and knocks on it with
 * websocket clients and bare TCP connections. Each test gets a fresh server and path table, so a
 * path served in one is unknown in the next. The cases cover who is let in, that refusals neither
 * stop the server nor leave connections behind, and how a path closes.
 */
import { createServer, type Server } from "node:http";
import { type AddressInfo, connect as openConnection } from "node:net";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { WebSocket } from "ws";
import { vanish } from "../../tests/vanishingClient.ts";
import { createUpgrades, type Upgrades } from "./upgrade.ts";

let server: Server;
let upgrades: Upgrades;

beforeEach(async () => {
  upgrades = createUpgrades({ isWelcome: ({ origin }) => origin !== "https://example.com" });
  server = createServer().on("upgrade", upgrades.handle);
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
});
afterEach(() => {
  // Terminating comes first, since closing the HTTP server doesn't end sockets that were already
  // upgraded.
  upgrades.terminate();
  server.close();
});

const port = () => (server.address() as AddressInfo).port;

/** "open", or the HTTP status of the refusal. */
const connect = (path: string, headers: Record<string, string> = {}) =>
  new Promise<string | number | undefined>((resolve, reject) => {
    const socket = new WebSocket(`ws://127.0.0.1:${port()}${path}`, { headers });
    socket.on("open", () => resolve("open"));
    socket.on("unexpected-response", (_, response) => resolve(response.statusCode));
    socket.on("error", reject);
  });

it("opens known paths to those who are welcome", async () => {
  upgrades.serve("/gateway", () => {});
  expect(await connect("/gateway")).toBe("open");
  expect(await connect("/gateway?x=1", { Origin: "http://127.0.0.1:27800" })).toBe("open");
  // The path is served, so this 403 comes from the origin alone.
  expect(await connect("/gateway", { Origin: "https://example.com" })).toBe(403);
  expect(await connect("/elsewhere")).toBe(404);
});

it("outlives every client that it refuses", async () => {
  // any web page may ask for this one
  expect(await connect("//")).toBe(404);
  await vanish(port());
  expect(await connect("/elsewhere")).toBe(404);
});

it("lets go of whom it refuses, also when they stay", async () => {
  // With allowHalfOpen the client doesn't answer the server's end with its own, so the count
  // reaches 0 only because the server destroys the socket.
  const client = openConnection({ port: port(), host: "127.0.0.1", allowHalfOpen: true });
  client.write("GET /elsewhere HTTP/1.1\r\nHost: a\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n");
  // Unread data would hold back "end".
  client.resume();
  await new Promise((resolve) => client.once("end", resolve));
  const count = () => new Promise((resolve) => server.getConnections((_, open) => resolve(open)));
  await vi.waitFor(async () => expect(await count()).toBe(0));
  client.destroy();
});

it("closes the open sockets of a path together with it", async () => {
  const closed = new Promise<number>((resolve) => {
    // The path closes from within its own handler, once the socket is open; the "close" listener
    // is there before, and gets 1001 as its first argument.
    const stop = upgrades.serve("/gateway", (socket) => {
      socket.on("close", resolve);
      stop();
    });
  });
  await connect("/gateway");
  expect(await closed).toBe(1001);
  expect(await connect("/gateway")).toBe(404);
});
