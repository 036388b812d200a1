/*
 * Drives the page requests, the HTTP client and the uploads over real loopback connections. Before
 * each test a new server starts, and it hands every request, once its body is read, to the
 * `handle` that the test has set. Most tests go through `send`, which adds defaults to a request
 * and passes it to `apiRequest`; the others use a client or an upload server directly. The client
 * is shared by the tests, so its pool of connections outlives each server.
 */
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo, Socket } from "node:net";
import { gzipSync } from "node:zlib";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ApiProxyRequest } from "#protocol/host/http.ts";
import { createApiRequest } from "./apiRequest.ts";
import { createHttpClient } from "./client.ts";
import { createUploads } from "./upload.ts";

type Handler = (request: IncomingMessage, response: ServerResponse, body: string) => void;

let server: Server;
let url: string;
/**
 * Looked up when a request arrives, so a test may replace it between two requests, as the upload
 * test does.
 */
let handle: Handler;
const http = createHttpClient("Norvane/test");
const onCall = vi.fn();
const apiRequest = createApiRequest({ send: http.send, headersFor: () => ({}), onCall });
/**
 * Never aborted: its controller isn't kept.
 */
const pageStays = new AbortController().signal;

beforeEach(async () => {
  // Latin-1 turns each byte into one character, so `body.length` counts bytes and the exact bytes
  // can be had back from the string.
  server = await serve(async (request, response) => {
    handle(request, response, (await request.setEncoding("latin1").toArray()).join(""));
  });
  url = addressOf(server);
  onCall.mockClear();
});

afterEach(() => {
  // Also ends connections whose request was never answered; `close` alone would leave those open.
  server.closeAllConnections();
  server.close();
});

const send = (request: Partial<ApiProxyRequest> = {}) =>
  apiRequest({ url, method: "GET", headers: {}, ...request }, pageStays);

// Broken JSON comes back as its text. Without a type the bytes decide: "é" is valid UTF-8 and
// becomes text, while a single zero byte is valid too but counts as binary. The bytes C4 E3 are
// one character in GBK. An empty body gives null before any unpacking is tried.
test.each<[what: string, headers: Record<string, string>, body: string | Buffer, data: unknown]>([
  ["JSON", { "content-type": "application/json; charset=utf-8" }, '{"a":1}', { a: 1 }],
  ["packed JSON", { "content-type": "application/json", "content-encoding": "gzip" }, gzipSync("[1]"), [1]],
  ["JSON that broke off", { "content-type": "application/json" }, '{"a":', '{"a":'],
  [
    "text in another encoding",
    { "content-type": "text/plain; charset=gbk" },
    Buffer.from([0xc4, 0xe3]),
    "你",
  ],
  ["text of an unnamed type", {}, "é", "é"],
  [
    "a picture",
    { "content-type": "image/png" },
    "abc",
    { __isBinary: true, __buffer: "YWJj", encoding: "base64" },
  ],
  [
    "bytes of an unnamed type",
    {},
    Buffer.from([0]),
    { __isBinary: true, __buffer: "AA==", encoding: "base64" },
  ],
  ["nothing", { "content-type": "application/json" }, "", null],
  ["nothing, packed", { "content-type": "application/json", "content-encoding": "gzip" }, "", null],
])("%s arrives as such", async (_what, headers, body, data) => {
  handle = (_request, response) => response.writeHead(200, headers).end(body);
  expect((await send()).data).toEqual(data);
});

test.each([
  ["image/png", Buffer.from("abc")],
  // a file keeps its blanks and its letters
  ["application/json", Buffer.from('{ "a": 1 }')],
  ["text/csv", Buffer.from([0xc4, 0xe3])],
])("whoever asks for bytes gets %s as it is", async (type, bytes) => {
  handle = (_request, response) => response.writeHead(200, { "content-type": type }).end(bytes);
  expect((await send({ answerAs: "bytes" })).data).toEqual(bytes);
});

test("a small answer that unpacks to more than the memory holds is refused", async () => {
  // Gzip members set end to end unpack as one stream: 300 of 1 MiB each make 300 MiB, over the
  // limit of 256 MiB, while the packed bytes stay far below it. So it is the limit on unpacking
  // that refuses, not the one on the response.
  const megabyte = gzipSync(Buffer.alloc(1024 * 1024));
  const bomb = Buffer.concat(Array.from({ length: 300 }, () => megabyte));
  handle = (_request, response) => response.writeHead(200, { "content-encoding": "gzip" }).end(bomb);
  await expect(send()).rejects.toThrow("ERR_BUFFER_TOO_LARGE");
  // a busy machine takes its time over so much
}, 30_000);

test("a form carries files and fields, and a boundary of the host's own", async () => {
  let seen = "";
  handle = ({ headers }, response, body) => {
    seen = body;
    response.end(headers["content-type"]);
  };
  const answer = await send({
    method: "POST",
    multipartEntries: [
      { name: "title", base64: Buffer.from("é").toString("base64") },
      { name: "file", filename: "a.txt", contentType: "text/plain", bytes: Buffer.from("content") },
    ],
  });
  expect(answer.data).toMatch(/^multipart\/form-data; boundary=./);
  // "é" is two bytes in UTF-8 and so two characters in `seen`; they are turned back into bytes
  // before they are compared.
  expect(Buffer.from(seen, "latin1").toString()).toMatch(/name="title"\r\n\r\né\r\n/);
  expect(seen).toMatch(/name="file"; filename="a.txt"\r\nContent-Type: text\/plain\r\n\r\ncontent\r\n/);
});

test("only what was asked for is tried again", async () => {
  // The first request uses up 503, 503 and 200, with pauses of 1 and 2 ms. The second has no retry
  // settings and stops at the last 503. Any further attempt would get 500.
  const statuses = [503, 503, 200, 503];
  handle = (_request, response) => response.writeHead(statuses.shift() ?? 500).end();

  const retryConfig = { maxRetries: 3, retryDelay: 1, retryBackoff: 2 };
  expect((await send({ retryConfig })).status).toBe(200);
  expect((await send()).status).toBe(503);
  expect(statuses).toHaveLength(0);
});

test("a closed page ends what it was reading, and still saves what it was saving", async () => {
  const page = new AbortController();
  const finished: string[] = [];
  let arrived = 0;
  handle = (request, response) => {
    // `writableFinished` is false when the connection closed before an answer was written out, so
    // it tells an aborted request from a completed one.
    response.on("close", () => finished.push(`${request.method} ${response.writableFinished}`));
    // Aborts only when both requests have reached the server, so neither is stopped before it is
    // sent. The signal is passed on for GET alone.
    if (++arrived === 2) page.abort();
    // the other one is never answered
    if (request.method === "POST") setTimeout(() => response.end("late"), 50);
  };
  const requests = ["GET", "POST"].map((method) => apiRequest({ url, method, headers: {} }, page.signal));

  const [reading, saving] = await Promise.allSettled(requests);
  expect(reading?.status).toBe("rejected");
  expect(saving).toMatchObject({ status: "fulfilled", value: { data: "late" } });
  // Polled, because the server may notice the closed connection later than the client's promises
  // settle.
  await expect.poll(() => finished.toSorted()).toEqual(["GET false", "POST true"]);
});

test("what is noted about a call holds no query", async () => {
  handle = (_request, response) => response.end();
  await send({ url: `${url}/files?signature=secret#part`, headers: { authorization: "Bearer secret" } });
  expect(onCall.mock.calls).toHaveLength(1);
  // The closing quote belongs to the JSON and shows that the noted address ends right after the
  // path.
  expect(JSON.stringify(onCall.mock.calls)).toContain(`${url}/files"`);
  expect(JSON.stringify(onCall.mock.calls)).not.toContain("secret");
});

test.each([
  ["closed", (socket: Socket) => void socket.end()],
  ["reset", (socket: Socket) => void socket.resetAndDestroy()],
])(
  "a request that finds its kept connection %s goes out once more, on a new one only once",
  async (_how, end) => {
    const seen: string[] = [];
    const served = new Set<Socket>();
    handle = ({ socket }, response, body) => {
      // A socket seen before means a reused connection; the first request on each socket is noted
      // as false.
      const isUsed = served.has(socket);
      served.add(socket);
      seen.push(`${body} ${isUsed}`);
      if (isUsed || body === "broken") end(socket);
      else response.end();
    };
    for (const body of ["a", "b"]) {
      expect((await send({ method: "POST", body })).status).toBe(200);
      // by then the connection is free for the next request
      await new Promise((resolve) => setTimeout(resolve, 50));
    }
    // Without this, "broken" would go out on the connection that "b" left open, and be sent a
    // second time when that broke.
    http.dropConnections();
    await expect(send({ method: "POST", body: "broken" })).rejects.toThrow("Network error");
    // "b" finds the connection of "a", loses it and is sent again on a new one. "broken" fails on
    // a connection that has received nothing yet, so it isn't repeated.
    expect(seen).toEqual(["a false", "b true", "b false", "broken false"]);
  },
);

test("what is being saved when Norvane ends arrives whole", async () => {
  const ending = createHttpClient("Norvane/test");
  const arrived = Promise.withResolvers<number>();
  handle = (_request, response, body) => {
    arrived.resolve(body.length);
    response.end();
  };
  const saved = ending.send({ url, method: "POST", headers: {}, body: "x".repeat(3_000_000) });
  // `close` starts while the request is under way and must let it end before it destroys the
  // agent, which it does after 3.5 seconds at the latest.
  await Promise.all([ending.close(), saved]);
  expect(await arrived.promise).toBe(3_000_000);
});

test("a server that is silent holds nobody longer than was asked for", async () => {
  handle = () => undefined;
  await expect(send({ timeoutMs: 500 })).rejects.toThrow("request timeout");
});

test("an unreachable server is told as network trouble", async () => {
  // Frees the port while `url` still points to it, so connecting is refused.
  server.close();
  await expect(send()).rejects.toThrow(/Network error: .*ECONNREFUSED/);
});

test("uploads stream to the storage, tell how far they are and can be cancelled", async () => {
  const progress: number[] = [];
  const uploads = createUploads(http.send, ({ loaded }) => progress.push(loaded));
  // Two servers take part: `door` receives the upload from the page's side, and `server` plays the
  // storage that it is passed on to.
  const door = await serve((request, response) => uploads.answer(request, response));
  const upload = (to: string, uploadId: string) =>
    fetch(addressOf(door), {
      method: "POST",
      headers: {
        "content-type": "image/png",
        "x-upload-id": uploadId,
        "x-upload-to": encodeURIComponent(to),
      },
      body: new Uint8Array(300_000),
    }).then((response) => response.json());

  // The storage tells what reached it. Its 403 still arrives under `ok: true`, since `ok` says
  // that the storage answered, not that it agreed.
  handle = ({ headers, method }, response, body) =>
    response
      .writeHead(403)
      .end(`${method} ${headers["content-type"]} ${headers["content-length"]} ${body.length}`);
  const answer = { ok: true, data: { status: 403, bodyText: "PUT image/png 300000 300000" } };
  expect(await upload(`${url}/put?signature=1`, "one")).toEqual(answer);
  expect(progress.at(-1)).toBe(300_000);

  // Cancels once the request has reached the storage, which then never answers, so only the
  // cancelling can end the upload.
  handle = () => void uploads.cancel("two");
  expect(await upload(url, "two")).toMatchObject({ ok: false, error: { code: "UPLOAD_CANCELLED" } });
  door.close();
});

async function serve(answer: (request: IncomingMessage, response: ServerResponse) => void): Promise<Server> {
  const started = createServer(answer);
  // Port 0 lets the system choose a free one; `addressOf` can read it only after listening has
  // begun.
  await new Promise<void>((resolve) => started.listen(0, "127.0.0.1", resolve));
  return started;
}

const addressOf = (started: Server) => `http://127.0.0.1:${(started.address() as AddressInfo).port}`;
