/*
 * Starts a real host on a free port and knocks on it over HTTP and WebSocket, to show who gets in
 * and how far. One host, started before the tests, serves nearly all of them, so a test that
 * brought it down would fail those after it. Many requests begin with the headers that the host
 * admits and change a part of them, so that a refusal can be put down to that part. Two helpers
 * send them and hand back the answer as plain data.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { createServer, type IncomingHttpHeaders, request } from "node:http";
import { type AddressInfo, connect } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, test, vi } from "vitest";
import { WebSocket } from "ws";
import { vanish } from "../tests/vanishingClient.ts";
import { readEnvironment } from "./environment.ts";
import { createGrants } from "./files/grants.ts";
import { startHost } from "./host.ts";
import { filesKey, launchAddress, pageKey, showKey } from "./server/guard.ts";
import { readContentHost, readPagesHost } from "./server/pagesHost.ts";

const folder = mkdtempSync(join(tmpdir(), "norvane-host-"));
const opened = realpathSync(mkdtempSync(join(tmpdir(), "norvane-opened-")));
/**
 * Written before the host starts, so that its absence later shows that the start removed it.
 */
const draft = join(folder, "host", ".norvane-1.tmp");
const secret = "the-start's-secret";
const onSecondStart = vi.fn();
/**
 * A second host is started with these same options further down; port 0 lets both find a free one.
 * The backend's port 1 is what the tests look for in the policy and in the start script.
 */
const options = {
  port: 0,
  secret,
  onSecondStart,
  dataDir: folder,
  pagesDir: folder,
  documentsDir: folder,
  environment: readEnvironment({ NORVANE_BACKEND_PORT: "1" }, join(import.meta.dirname, "..")),
};
let host: Awaited<ReturnType<typeof startHost>>;

beforeAll(async () => {
  writeFileSync(
    join(folder, "index.html"),
    "<script src='/bridge.js'></script><script>let look = 1</script>",
  );
  writeFileSync(join(folder, "bridge.js"), "use(__norvaneStart)");
  mkdirSync(join(folder, "host"));
  writeFileSync(draft, '{"accessToken":"a"}');
  symlinkSync("/etc/hostname", join(opened, "link"));
  // The folder is allowed on disk before the host starts, by grants of the test's own: the host
  // finds it there as it would after an earlier run.
  const grants = createGrants({
    file: join(folder, "host", "folders.json"),
    agentFolders: folder,
    ownData: folder,
  });
  await grants.allowFolder({ accountId: "", organizationId: null }, opened);
  host = await startHost(options);
});

afterAll(async () => {
  // The host writes its log until it has closed, so its folder may go only afterwards.
  await host.close();
  rmSync(folder, { recursive: true });
  rmSync(opened, { recursive: true });
});

const pagesHost = readPagesHost(folder);
/**
 * A function, as own is: the port is known only once beforeAll has run, while this line runs when
 * the tests are collected.
 */
const doorway = () => ({ pagesHost, port: host.port, secret });

/** What the pages' own browser sends. */
const own = () => ({
  host: `${pagesHost}:${host.port}`,
  origin: `http://${pagesHost}:${host.port}`,
  cookie: `norvane-${host.port}=${secret}`,
  "x-norvane-key": pageKey(secret),
});

/** Who else can reach the port, and how far each gets. */
const intruders: [who: string, headers: () => Record<string, string | undefined>][] = [
  ["a program without the secret", () => ({ ...own(), cookie: undefined })],
  ["a program that guesses", () => ({ ...own(), cookie: `norvane-${host.port}=guess` })],
  ["a page of another site", () => ({ ...own(), origin: "https://evil.example" })],
  ["another server's page on this machine", () => ({ ...own(), origin: `http://${pagesHost}:3000` })],
  ["a name that was pointed at this machine", () => ({ ...own(), host: `evil.example:${host.port}` })],
  ["the bare address", () => ({ ...own(), host: `127.0.0.1:${host.port}` })],
];

// Each of them differs from own() in one header, so every row tests one check by itself. None asks
// for text/html, which is why the refusal has no body.
describe.each(intruders)("%s", (_who, headers) => {
  test("gets no page, no upload and no bridge", async () => {
    expect(await ask("/", headers())).toMatchObject({ status: 403, body: "" });
    expect(await ask("/bridge.js", headers())).toMatchObject({ status: 403, body: "" });
    expect(await ask("/bridge/upload", headers(), "POST")).toMatchObject({ status: 403, body: "" });
    expect(await openBridge(headers())).toBe("refused: 403");
  });
});

test("whoever was handed the cookie on another port opens nothing with it", async () => {
  // Reading needs the cookie alone, but the bridge and every POST to the pages need the page's key
  // as well. So this caller still gets the script, and the script must not contain the keys it
  // lacks.
  const stolen = { ...own(), "x-norvane-key": undefined };
  for (const headers of [stolen, { ...stolen, "x-norvane-key": showKey(secret) }]) {
    expect(await openBridge(headers)).toBe("refused: 403");
    for (const path of ["/bridge/upload", "/bridge/reply"])
      expect(await ask(path, headers, "POST")).toMatchObject({ status: 403 });
  }
  const page = await ask("/bridge.js", stolen);
  expect(page.body).not.toContain(pageKey(secret));
  expect(page.body).not.toContain(filesKey(secret));
});

describe("the second address", () => {
  const there = () => ({ host: `${readContentHost(folder)}:${host.port}` });
  const film = join(opened, "my film.mp4");
  // Encodes each part by itself, so that the slashes stay: "/a/my film.mp4" becomes
  // "/a/my%20film.mp4". An absolute path leaves two slashes after the key.
  const addressOf = (path: string, key = filesKey(secret)) =>
    `/file/${key}/${path.split("/").map(encodeURIComponent).join("/")}`;

  test("plays a file of an opened folder from anywhere in it", async () => {
    writeFileSync(film, "0123456789");
    // Both ends of a range count: 2-4 of the ten bytes are the three bytes "234".
    const part = await ask(addressOf(film), { ...there(), range: "bytes=2-4" });
    expect(part).toMatchObject({ status: 206, body: "234" });
    expect(part.headers).toMatchObject({
      "content-type": "video/mp4",
      "content-range": "bytes 2-4/10",
      "access-control-allow-origin": own().origin,
    });
    expect(await ask(addressOf(film), there(), "HEAD")).toMatchObject({ status: 200, body: "" });
    writeFileSync(join(opened, "page.html"), "<script>steal()</script>");
    // "sandbox" with nothing allowed after it keeps the browser from running the script in this
    // document.
    const page = await ask(addressOf(join(opened, "page.html")), there());
    expect(page.headers["content-security-policy"]).toMatch(/^sandbox; default-src 'none'/);
  });

  test("draws documents with our own script and no other", async () => {
    writeFileSync(join(folder, "docxFrame.js"), "draw()");
    const { headers } = await ask("/frame/docx", there());
    const script = `http://${there().host}/docxFrame.js`;
    expect(headers["content-security-policy"]).toContain(`script-src ${script};`);
    // The pattern holds only the end of the body, which leaves room for what the host puts before
    // the file's own text.
    expect(await ask("/docxFrame.js", there())).toMatchObject({
      status: 200,
      body: expect.stringMatching(/draw\(\)$/),
    });
  });

  // The answer is 404 and not 403, because requests to this address are answered before the guard
  // is asked. The film was written by an earlier test, so it is there and only the key is wrong.
  // The last path ends in the middle of an escape, which decodeURIComponent throws on.
  test.each([
    ["a file without the key", () => addressOf(film, "guess")],
    ["a file with the pages' own key", () => addressOf(film, pageKey(secret))],
    ["a file outside of the opened folders", () => addressOf("/etc/hostname")],
    ["a file that a link leads to", () => addressOf(join(opened, "link"))],
    ["a folder", () => addressOf(opened)],
    ["Norvane's own data", () => addressOf(join(folder, "pages-host"))],
    ["the pages", () => "/index.html"],
    ["the way into them", () => "/launch?code=x"],
    ["an address that can't be read", () => `/file/${filesKey(secret)}/%E0%A4%A`],
  ])("doesn't give %s", async (_what, path) => {
    // The pages' cookie comes along to show that it opens nothing here and that no new one is set.
    const { status, body, headers } = await ask(path(), { ...there(), cookie: own().cookie });
    expect([status, body, headers["set-cookie"]]).toEqual([404, "", undefined]);
  });

  test("is no way to the bridge", async () => {
    const origin = `http://${there().host}`;
    expect(await openBridge({ ...own(), ...there(), origin })).toBe("refused: 403");
    // Browsers send the origin "null" for a sandboxed document, as the files at this address are.
    expect(await openBridge({ ...own(), origin: "null" })).toBe("refused: 403");
  });
});

test("tokens that a crash left in a draft are gone", () => {
  expect(existsSync(draft)).toBe(false);
});

test("a stranger that goes away while it is refused takes nobody with it", async () => {
  await vanish(host.port);
  // That the bridge still opens shows that the host has survived.
  expect(await openBridge(own())).toBe("open");
});

test("a bridge without an origin is no browser's", async () => {
  // Browsers put an origin on every WebSocket handshake, so one without it comes from another
  // program.
  expect(await openBridge({ ...own(), origin: undefined })).toBe("refused: 403");
  expect(await openBridge(own())).toBe("open");
});

// The first text is no JSON at all; the second can be parsed but is no message. Both must end in
// code 1007, for data that doesn't fit, instead of an error that ends the host.
test.each(["{", "null"])("a page that sends %s loses its bridge, and no other page does", async (text) => {
  const broken = new WebSocket(`ws://127.0.0.1:${host.port}/bridge`, { headers: own() });
  broken.on("open", () => broken.send(text));
  expect(await new Promise((resolve) => broken.on("close", resolve))).toBe(1007);
  expect(await openBridge(own())).toBe("open");
});

test("a launch address opens one browser and no second", async () => {
  const { pathname, search } = new URL(launchAddress(doorway()));
  // Has no cookie on purpose: with a valid one a used code would lead to "/" with a 303 instead of
  // a refusal.
  const headers = { host: own().host };

  const first = await ask(pathname + search, headers);
  // The key travels behind "#", a part of the address that browsers don't send to servers.
  expect(first).toMatchObject({ status: 303, headers: { location: `/#key=${pageKey(secret)}` } });
  expect(first.headers["set-cookie"]?.[0]).toMatch(/^norvane-\d+=.+; HttpOnly; SameSite=Strict$/);

  // First the code that has just been used, then two with something added to it, then one that was
  // made up.
  for (const code of [search, `${search}.`, `${search}.x`, "?code=made.up"]) {
    expect(await ask(pathname + code, headers)).toMatchObject({ status: 403 });
  }
  // Only someone who asks for HTML under the right host name gets the page that explains the
  // refusal, here in French. Under a foreign name the same reader gets an empty body.
  const reader = { accept: "text/html,*/*", "accept-language": "fr-CA,en;q=0.5" };
  for (const path of [pathname + search, "/"]) {
    const { status, body } = await ask(path, { ...headers, ...reader });
    expect([status, body]).toEqual([403, expect.stringContaining("Cette adresse n’est plus valable")]);
  }
  expect(await ask("/", { ...reader, host: "evil.example" })).toMatchObject({ status: 403, body: "" });
});

test("a launch address opens nothing once it is old, or when the host has started anew since", async () => {
  const sinceBoot = process.hrtime.bigint();
  // The host runs in this process, so the mocked clock holds for making the code and for checking
  // it. hrtime counts nanoseconds, hence a million for each millisecond.
  const at = (ms: number) =>
    vi.spyOn(process.hrtime, "bigint").mockReturnValue(sinceBoot + BigInt(ms) * 1_000_000n);
  const open = async (madeAt: number, openedAt: number) => {
    at(madeAt);
    const { pathname, search } = new URL(launchAddress(doorway()));
    at(openedAt);
    return (await ask(pathname + search, { host: own().host })).status;
  };
  const minute = 60_000;
  // The second code is only a minute old, but was made before the host started. The next pair
  // tells the two reasons apart: made at 11 and opened at 12 minutes it is as old and works, while
  // eleven minutes are too many.
  expect([await open(0, 0), await open(-minute, 0)]).toEqual([303, 403]);
  expect([await open(11 * minute, 12 * minute), await open(minute, 12 * minute)]).toEqual([303, 403]);
  vi.restoreAllMocks();
});

test("a launch address opens also after somebody has set the clock back", async () => {
  // Only Date is faked: the timers that the request may need go on, and so does hrtime, by which a
  // code's age is measured.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() - 3_600_000 });
  const { pathname, search } = new URL(launchAddress(doorway()));
  expect(await ask(pathname + search, { host: own().host })).toMatchObject({ status: 303 });
  vi.useRealTimers();
});

test("what a second start finds on disk shows the window and opens nothing", async () => {
  const withKey = { authorization: `Bearer ${showKey(secret)}` };
  // Showing the window is decided before the cookie is looked at, so the bearer key is enough.
  // With a wrong one the request goes on to the usual guard, which refuses it.
  expect(await ask("/window/show", withKey, "POST")).toMatchObject({ status: 204 });
  expect(onSecondStart).toHaveBeenCalledOnce();
  expect(await ask("/window/show", { authorization: "Bearer guess" }, "POST")).toMatchObject({ status: 403 });
  const cookie = `norvane-${host.port}=${showKey(secret)}`;
  // The same key opens no page, neither as bearer nor in the place of the cookie's secret.
  expect(await ask("/", { ...own(), ...withKey, cookie })).toMatchObject({ status: 403 });
});

test("refused sockets are let go, also when the other side stays", async () => {
  // With allowHalfOpen the client keeps its side open after the host has ended its own. The host
  // has to destroy the socket itself, or the connection would stay.
  const client = connect({ port: host.port, host: "127.0.0.1", allowHalfOpen: true });
  client.write("GET /bridge HTTP/1.1\r\nHost: a\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n");
  // Without reading what arrives, "end" would not be emitted.
  client.resume();
  await new Promise((resolve) => client.once("end", resolve));
  // what is written to a closed connection is answered by its reset
  const reset = new Promise((resolve) => client.once("error", resolve));
  // Writes again and again, as the first bytes may be sent before the reset has come back.
  const writing = setInterval(() => client.write("x"), 5);
  expect(await reset).toBeInstanceOf(Error);
  clearInterval(writing);
});

test("pages run no script but ours and find out first where the backend is", async () => {
  const page = await ask("/", own());
  const policy = page.headers["content-security-policy"];
  // A hash admits an inline script by its exact text, so changing the one that beforeAll writes
  // into index.html needs another hash here.
  expect(policy).toContain("script-src 'self' 'sha256-afRaEmjgUs3dYU8GBGTQdRhoO1trWLfmHTyZj5mZT0I=';");
  expect(policy).toContain("connect-src 'self'");
  expect(policy).toContain("ws://127.0.0.1:1;");

  const script = await ask("/bridge.js", own());
  expect(script.body).toMatch(/^window.__norvaneStart=.*"BUILD_API_BASE_URL":"http:\/\/127.0.0.1:1\/api"/);
  // Node sends the path as it is given, whereas a browser would resolve the dots first. So the
  // host itself has to stay within its folder, also when dots and slashes are encoded.
  expect(await ask("/../credentials.json", own())).toMatchObject({ status: 404 });
  expect(await ask("/%2e%2e%2f%2e%2e%2fetc/passwd", own())).toMatchObject({ status: 404 });
});

// The page doesn't wait for an answer: close is called right after the message is sent. It passes
// only if the host still reads the three million bytes and finishes the call to the small server
// before it lets go.
test("what a page saves with its last words arrives, though the host ends at once", async () => {
  const saved = Promise.withResolvers<number>();
  const server = createServer(async (request, response) => {
    saved.resolve((await request.toArray()).reduce((length, chunk) => length + chunk.length, 0));
    response.end();
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  // A host of its own, since the shared one has to outlive this test.
  const ending = await startHost(options);
  const origin = `http://${pagesHost}:${ending.port}`;
  const page = new WebSocket(`ws://127.0.0.1:${ending.port}/bridge`, {
    headers: {
      ...own(),
      host: `${pagesHost}:${ending.port}`,
      origin,
      cookie: `norvane-${ending.port}=${secret}`,
    },
  });
  await new Promise((resolve) => page.once("open", resolve));
  const save = { url, method: "POST", headers: {}, body: "x".repeat(3_000_000) };
  page.send(JSON.stringify({ type: "call", id: 1, channel: "apiRequest", args: [save] }));
  await ending.close();
  expect(await saved.promise).toBe(3_000_000);
  server.close();
});

interface Reply {
  status: number | undefined;
  headers: IncomingHttpHeaders;
  body: string;
}

/**
 * Connects to the loopback address whatever the host header says, so a test can claim any name.
 * Headers set to undefined are left out, since Node throws on them; that is how a test takes one
 * away from own(). Redirects aren't followed, so a 303 can be seen.
 */
function ask(path: string, headers: Record<string, string | undefined>, method = "GET"): Promise<Reply> {
  const given = Object.fromEntries(Object.entries(headers).filter(([, value]) => value !== undefined));
  return new Promise((resolve, reject) => {
    request({ host: "127.0.0.1", port: host.port, path, method, headers: given })
      .on("response", async (response) => {
        const body = (await response.setEncoding("utf8").toArray()).join("");
        resolve({ status: response.statusCode, headers: response.headers, body });
      })
      .on("error", reject)
      .end();
  });
}

/**
 * Resolves with "open" or with the refusal's status instead of rejecting, so that both outcomes
 * can be compared as text.
 */
function openBridge(headers: Record<string, string | undefined>): Promise<string> {
  const given = Object.fromEntries(Object.entries(headers).filter(([, value]) => value !== undefined));
  const socket = new WebSocket(`ws://127.0.0.1:${host.port}/bridge`, {
    headers: given as Record<string, string>,
  });
  return new Promise((resolve) => {
    socket.on("open", () => {
      socket.close();
      resolve("open");
    });
    socket.on("unexpected-response", (_request, response) => resolve(`refused: ${response.statusCode}`));
    // An "error" event without a listener would be thrown and end the test run.
    socket.on("error", () => undefined);
  });
}
