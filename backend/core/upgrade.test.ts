import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { afterEach, beforeEach, expect, it } from "vitest";
import { WebSocket } from "ws";
import { vanish } from "../../tests/vanishingClient.ts";
import { createUpgrades, type Upgrades } from "./upgrade.ts";

let server: Server;
let upgrades: Upgrades;

beforeEach(async () => {
  upgrades = createUpgrades();
  server = createServer().on("upgrade", upgrades.handle);
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
});
afterEach(() => {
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

it("opens known paths to pages of this machine alone", async () => {
  upgrades.serve("/gateway", () => {});
  expect(await connect("/gateway")).toBe("open");
  expect(await connect("/gateway?x=1", { Origin: "http://127.0.0.1:27800" })).toBe("open");
  expect(await connect("/gateway", { Origin: "https://example.com" })).toBe(403);
  expect(await connect("/gateway", { Host: "attacker.example" })).toBe(403);
  expect(await connect("/elsewhere")).toBe(404);
});

it("outlives every client that it refuses", async () => {
  // any web page may ask for this one
  expect(await connect("//")).toBe(404);
  await vanish(port());
  expect(await connect("/elsewhere")).toBe(404);
});

it("closes the open sockets of a path together with it", async () => {
  const closed = new Promise<number>((resolve) => {
    const stop = upgrades.serve("/gateway", (socket) => {
      socket.on("close", resolve);
      stop();
    });
  });
  await connect("/gateway");
  expect(await closed).toBe(1001);
  expect(await connect("/gateway")).toBe(404);
});
