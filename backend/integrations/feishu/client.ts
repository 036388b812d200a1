import { setTimeout as sleep } from "node:timers/promises";
import { type Query, withQuery } from "#protocol/api/path.ts";
import { SECOND } from "../../core/time.ts";
import { integrationFailure } from "../failures.ts";

const PATIENCE_MS = 60 * SECOND;
const MOST_TRIES = 8;
const TRIES_WITHOUT_ANSWER = 3;
/** How large a file may be: more than this at once fills the memory. */
const MAX_FILE_BYTES = 200 * 1024 * 1024;

const TOO_FAST = new Set([99991400, 1254290, 1254036]);
const TOKEN_OVER = new Set([99991663, 99991668, 99991677]);
const NO_RIGHT = new Set([1061004, 131006, 1310213, 1254302]);
const GONE = new Set([1061003, 1061007, 131005, 1310214, 1254040, 1254041]);

interface Envelope {
  code?: number;
  msg?: string;
  data?: unknown;
}

interface Paging {
  has_more?: boolean;
  page_token?: string;
  next_page_token?: string;
}

interface Access {
  /** The service's address, such as "https://open.feishu.cn". */
  address: string;
  /** The person's token; another one than `refused`, which Feishu takes no longer. */
  token(refused?: string): Promise<string>;
  signal?: AbortSignal | undefined;
}

/** Asks Feishu in one person's name. It counts requests, so that each may have to wait for its turn. */
export function createFeishuClient({ address, token, signal }: Access) {
  const client = {
    signal,

    get: <Data>(path: string, query: Query = {}) => ask<Data>(withQuery(path, query)),
    post: <Data>(path: string, body: object, query: Query = {}) => ask<Data>(withQuery(path, query), body),

    /** All pages of a list, one after the other; some are empty and yet not the last. */
    async *pages<Data>(path: string, query: Query, body?: object): AsyncGenerator<Data> {
      let page_token: string | undefined;
      do {
        const page: Data & Paging = await ask(withQuery(path, { ...query, page_token }), body);
        yield page as Awaited<Data>;
        const next = page.next_page_token || page.page_token;
        // the same one again would never end
        page_token = page.has_more && next !== page_token ? next : undefined;
      } while (page_token);
    },

    /** A file's content, by its path or, where Feishu itself gave one for it, by its own address. */
    async download(path: string, given = ""): Promise<{ content: Uint8Array; content_type: string }> {
      // nobody else gets the token
      const response = await send(given.startsWith(`${address}/`) ? given : `${address}/open-apis${path}`);
      const content_type = response.headers.get("content-type") ?? "application/octet-stream";
      const isFile = response.headers.has("content-disposition") || !content_type.includes("json");
      if (!response.ok || !isFile) throw refusalOf(await envelopeOf(response), response.status);
      return { content: await readLimited(response), content_type };
    },
  };
  return client;

  async function ask<Data>(path: string, body?: object): Promise<Data> {
    const response = await send(`${address}/open-apis${path}`, body);
    const told = await envelopeOf(response);
    // some refusals come with the status of a success
    if (told.code !== 0) throw refusalOf(told, response.status);
    return (told.data ?? {}) as Data;
  }

  /** Waits where Feishu wants that, and asks for another token once where this one has run out. */
  async function send(url: string, body?: object): Promise<Response> {
    let bearer = await token();
    let isRenewed = false;
    for (let tries = 1; ; tries++) {
      const response = await request(url, bearer, body).catch((error: Error) => {
        signal?.throwIfAborted();
        if (tries < TRIES_WITHOUT_ANSWER) return undefined;
        throw integrationFailure("FEISHU_UNREACHABLE", { values: { reason: error.message } });
      });
      if (!response || (response.status >= 500 && tries < TRIES_WITHOUT_ANSWER)) {
        await sleep(tries * SECOND, undefined, { signal });
        continue;
      }
      const isJson = response.headers.get("content-type")?.includes("json");
      const { code = 0 } = isJson ? await envelopeOf(response.clone()) : {};
      if (TOKEN_OVER.has(code) && !isRenewed) {
        isRenewed = true;
        bearer = await token(bearer);
      } else if ((response.status === 429 || TOO_FAST.has(code)) && tries < MOST_TRIES)
        await sleep(waitingTime(response, tries), undefined, { signal });
      else return response;
    }
  }

  function request(url: string, bearer: string, body: object | undefined): Promise<Response> {
    return fetch(url, {
      method: body ? "POST" : "GET",
      headers: {
        authorization: `Bearer ${bearer}`,
        ...(body && { "content-type": "application/json; charset=utf-8" }),
      },
      ...(body && { body: JSON.stringify(body) }),
      redirect: "error",
      signal: AbortSignal.any([AbortSignal.timeout(PATIENCE_MS), ...(signal ? [signal] : [])]),
    });
  }
}

export type FeishuClient = ReturnType<typeof createFeishuClient>;

function waitingTime({ headers }: Response, tries: number): number {
  const seconds = headers.get("x-ogw-ratelimit-reset");
  return seconds === null ? tries * SECOND : Number(seconds) * SECOND || 0;
}

const envelopeOf = async (response: Response): Promise<Envelope> =>
  ((await response.json().catch(() => null)) as Envelope | null) ?? {};

function refusalOf({ code = 0, msg }: Envelope, status: number) {
  if (NO_RIGHT.has(code) || status === 403) return integrationFailure("FEISHU_NO_RIGHT");
  if (GONE.has(code) || status === 404) return integrationFailure("FEISHU_GONE");
  if (TOKEN_OVER.has(code)) return integrationFailure("FEISHU_SIGNED_OUT");
  const reason = `${msg || `HTTP ${status}`}${code ? ` (${code})` : ""}`.slice(0, 300);
  return integrationFailure("FEISHU_REFUSED", { values: { reason } });
}

async function readLimited(response: Response): Promise<Uint8Array> {
  const pieces: Uint8Array[] = [];
  let size = 0;
  for await (const piece of response.body ?? []) {
    size += piece.byteLength;
    if (size > MAX_FILE_BYTES) throw integrationFailure("FEISHU_FILE_TOO_LARGE");
    pieces.push(piece);
  }
  return Buffer.concat(pieces);
}
