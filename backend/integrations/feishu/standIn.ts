/*
 * Runs a local HTTP server that plays Feishu for tests. The server and the test share one
 * `StandIn` object: each request is noted in `asked`, then goes either to the token path, which
 * issues a new pair of tokens, or past the bearer check to whatever the test put in `answers`. The
 * object is read anew on each request, so a test can change answers or tokens between two calls.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";

export interface StandIn {
  address: string;
  /** What Feishu was asked: "GET /open-apis/…", without the query. */
  asked: string[];
  /** Answers by path below "/open-apis", which tests add to; a function may wait. */
  answers: Record<string, unknown>;
  /** The tokens that the stand-in takes. */
  tokens: Set<string>;
  close(): void;
}

/** A small Feishu for tests: signs people in, and answers what it was given, one page for each item of an array `pages`. */
export async function startFeishuStandIn(): Promise<StandIn> {
  let count = 0;
  const standIn: StandIn = {
    address: "",
    asked: [],
    answers: {},
    tokens: new Set(),
    // `server` is declared further down, which works because this body runs only when somebody
    // calls `close`.
    close: () => void server.close(),
  };
  const server = createServer(async (request, response) => {
    const url = new URL(request.url!, standIn.address);
    const send = (status: number, body: object, headers = {}) =>
      response
        .writeHead(status, { "content-type": "application/json; charset=utf-8", ...headers })
        .end(JSON.stringify(body));
    standIn.asked.push(`${request.method} ${url.pathname}`);
    if (url.pathname === "/oauth/v3/token") {
      const told = JSON.parse(await text(request)) as Record<string, string>;
      // a token for renewal counts once
      if (told.refresh_token && !standIn.tokens.delete(told.refresh_token))
        return void send(400, { error: "invalid_grant", error_description: "used" });
      if (told.client_secret !== "hush" || (told.code && !told.code_verifier))
        return void send(400, { error: "invalid_client" });
      // The first template raises `count` and the second reads it, so a pair shares its number:
      // `access-1` goes with `refresh-1`.
      const [access_token, refresh_token] = [`access-${++count}`, `refresh-${count}`];
      // The whole set is replaced, so older access tokens stop working at once. The refresh token
      // goes in too, because a renewal looks for it here.
      standIn.tokens = new Set([access_token, refresh_token]);
      return void send(200, { access_token, refresh_token, expires_in: 7200 });
    }
    const bearer = request.headers.authorization?.replace("Bearer ", "") ?? "";
    // The failure is in `code` while the status stays 200, so a client has to read the body to
    // notice it.
    if (!standIn.tokens.has(bearer)) return void send(200, { code: 99991677, msg: "token expired" });
    const path = url.pathname.replace("/open-apis", "");
    let answer = standIn.answers[decodeURIComponent(path)];
    if (typeof answer === "function") answer = await answer();
    if (answer === undefined) return void send(200, { code: 1254041, msg: "TableIdNotFound" });
    if (answer === "too fast") {
      delete standIn.answers[path];
      return void send(429, { code: 99991400, msg: "slow down" }, { "x-ogw-ratelimit-reset": "0" });
    }
    if (answer instanceof Uint8Array)
      return void response.writeHead(200, { "content-type": "image/png" }).end(answer);
    const pages = (answer as { pages?: object[] }).pages;
    // The page token is simply the index of the next page. With two pages, a request without a
    // token gets page 0 and the token "1"; that one gets page 1, where 1 + 1 < 2 is false, so no
    // token follows.
    const at = Number(url.searchParams.get("page_token") ?? 0);
    const more = pages && at + 1 < pages.length;
    send(200, {
      code: 0,
      data: pages ? { ...pages[at], has_more: more, ...(more && { page_token: String(at + 1) }) } : answer,
    });
  });
  // Port 0 lets the system pick a free port, so the address can be filled in only once the server
  // listens.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  standIn.address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return standIn;
}
