/*
 * Runs the API service against a host faked on `window.Norvane`: `apiRequest` notes what it is
 * given in `sent` and replies with what the current `answer` makes of it, while `auth` plays the
 * host's keeper of tokens. A test sets `answer`, calls the service and then looks at the outcome,
 * at `sent` and at the calls of the mocks. These are shared by the module and put back before each
 * test. An `ApiService` remembers its token and whether it was signed out, so tests about tokens
 * make one of their own.
 */
import { beforeEach, describe, expect, test, vi } from "vitest";
import { DEVICE } from "#protocol/api/device.ts";
import type { ApiProxyRequest, ApiProxyResponse } from "#protocol/host/http.ts";
import {
  ApiService,
  extractRetryAfterFromResponse,
  formatErrorWithTraceId,
  isPermissionError,
  setForcedLogoutHandler,
} from "./api.ts";
import { fetchApiFile } from "./apiFile.ts";
import { failureText } from "./failureText.ts";
import { getCurrentLanguage } from "./i18n.ts";

const sent: ApiProxyRequest[] = [];
const signOut = vi.fn();
/**
 * What an answer leaves out falls back to status 200 without headers or data. One that throws
 * stands for a host that could not send.
 */
let answer: (request: ApiProxyRequest) => Partial<ApiProxyResponse>;
/**
 * By default the host holds "old", which isn't about to expire, and a renewal gives "new". A fresh
 * service has no token and loads "old" before its first request.
 */
const auth = {
  getAccessToken: vi.fn(async () => ({ success: true, token: "old" })),
  isTokenExpiringSoon: vi.fn(async () => ({ success: true, isExpiring: false })),
  refreshAccessToken: vi.fn(async () => ({ accessToken: "new" })),
  get: async () => ({ refreshToken: "refresh", userInfo: null }),
  clear: vi.fn(async () => ({ success: true })),
};

beforeEach(() => {
  // Forgets the calls but keeps the implementations given to `vi.fn`, so `auth` goes on answering.
  vi.clearAllMocks();
  for (const level of ["debug", "warn", "error"] as const)
    vi.spyOn(console, level).mockImplementation(() => {});
  sent.length = 0;
  answer = () => ({ data: { success: true, data: "fine" } });
  // The handler belongs to the module, not to an instance: whichever service signs out, `signOut`
  // hears of it.
  setForcedLogoutHandler(signOut);
  // A new object each time, so a test may add `system` or replace `apiRequest` without leaving
  // that to the next.
  window.Norvane = {
    auth,
    apiRequest: async (request) => {
      // Noted before it is answered: `sent.length` inside an `answer` counts the current request,
      // and a request that fails is counted too.
      sent.push(request);
      return { status: 200, headers: {}, data: null, ...answer(request) };
    },
  };
});

const tokenOf = (request: ApiProxyRequest | undefined) => request?.headers.Authorization;
/**
 * Any other token meets a 401, which is what sets a renewal going.
 */
const onlyWith = (token: string) => (request: ApiProxyRequest) =>
  tokenOf(request) === `Bearer ${token}` ? { data: { success: true, data: "fine" } } : { status: 401 };

describe("what is sent", () => {
  test("a caller chooses everything but who the client is", async () => {
    await new ApiService().request({
      url: "/api/items",
      method: "POST",
      headers: new Map<string, unknown>([
        ["accept", "text/csv"],
        ["Content-Type", "application/merge-patch+json"],
        ["x-client-version", "99"],
        ["X-Tags", ["a", "b"]],
        ["X-None", null],
      ]),
      data: { size: 1 },
    });
    expect(sent[0]).toMatchObject({
      url: expect.stringMatching(/\/api\/items$/),
      method: "POST",
      body: '{"size":1}',
    });
    expect(sent[0]?.headers).toMatchObject({
      accept: "text/csv",
      "Accept-Language": "zh-CN",
      "Content-Type": "application/merge-patch+json",
      "X-Client-Type": "desktop",
      "X-Client-Version": "0.0.0",
      "X-Tags": "a, b",
      Authorization: "Bearer old",
    });
    // `toMatchObject` overlooks surplus keys, so the header whose value was null needs a check of
    // its own.
    expect(Object.keys(sent[0]?.headers ?? {})).not.toContain("X-None");
  });

  test.each([
    ["GET", 2],
    ["POST", 1],
  ])(
    "a %s that got lost with a host that restarts goes %i times: only reading is safe again",
    async (method, times) => {
      window.Norvane!.system = { isHostHere: () => false } as never;
      answer = () => {
        // Just the first sending is lost. A GET goes again and gets "fine"; a POST may already
        // have taken effect, so it stays at one and its caller sees the failure.
        if (sent.length === 1) throw new Error("The desktop host went away before it answered.");
        return { data: { success: true, data: "fine" } };
      };
      const outcome = await new ApiService().request({ url: "/items", method }).catch(() => "lost");
      expect([sent.length, outcome === "lost"]).toEqual([times, method === "POST"]);
    },
  );

  test("a form goes in parts, and the host sets its content type", async () => {
    const data = new FormData();
    data.append("title", "é");
    data.append("file", new File([new Uint8Array([1, 2, 255])], "a.bin"));
    await new ApiService().request({ url: "/upload", method: "POST", data });
    // A multipart content type names the boundary between the parts, which is known to whoever
    // writes them.
    expect(sent[0]?.headers).not.toHaveProperty("Content-Type");
    // Text travels as the base64 of its UTF-8 bytes: "é" is C3 A9, hence "w6k=". A file keeps its
    // raw bytes, and one without a type counts as `application/octet-stream`.
    expect(sent[0]?.multipartEntries).toEqual([
      { name: "title", base64: "w6k=" },
      {
        name: "file",
        filename: "a.bin",
        contentType: "application/octet-stream",
        bytes: new Uint8Array([1, 2, 255]),
      },
    ]);
  });
});

describe("what comes back", () => {
  // Data is unwrapped unless it is null: 0 comes out as 0, but with null the whole envelope is
  // given. `call` differs there and gives the null itself.
  test.each([
    ["an envelope's data", { success: true, data: 0 }, 0],
    ["an envelope without data", { success: true, data: null }, { success: true, data: null }],
    ["a body without envelope", { items: [1] }, { items: [1] }],
    ["a text", "plain", "plain"],
  ])("%s", async (_name, data, result) => {
    answer = () => ({ data });
    await expect(new ApiService().request({ url: "/x" })).resolves.toEqual(result);
  });

  // The body's message is used if there is one, otherwise the status makes the text. An envelope
  // with `success: false` is a refusal even at status 200.
  test.each([
    [
      { status: 409, data: { message: "taken" } },
      { message: "taken", status: 409 },
    ],
    [
      { status: 503, data: "" },
      { message: "HTTP 503", status: 503 },
    ],
    [
      { status: 200, data: { success: false, message: "no" } },
      { message: "no", status: 200 },
    ],
    [
      { status: 429, data: {}, headers: { "Retry-After": "7" } },
      { status: 429, retryAfter: 7 },
    ],
  ])("a refusal %j", async (response, error) => {
    answer = () => response;
    await expect(new ApiService().request({ url: "/x" })).rejects.toMatchObject({
      name: "ApiError",
      ...error,
    });
  });

  test("a host that could not send keeps its code and reason", async () => {
    // The host rejects with a plain object, not an `Error`; its message, code and `detail.reason`
    // must reach the caller on a real one.
    window.Norvane!.apiRequest = () =>
      Promise.reject({ code: "NET", message: "offline", detail: { reason: "dns" } });
    await expect(new ApiService().request({ url: "/x" })).rejects.toMatchObject({
      message: "offline",
      code: "NET",
      reason: "dns",
    });
  });
});

describe("a call", () => {
  // The group can share one service because none of its answers is a 401 and nobody signs out.
  const service = new ApiService();
  const refusal = { success: false, message: "taken", error_code: "already_member" };

  test("sends what its endpoint takes, and gives the data alone", async () => {
    answer = () => ({ data: { success: true, data: null } });
    const query = { organization_id: "a b", search: undefined };
    expect(await service.call(DEVICE.LIST, { query })).toBeNull();
    await service.call(DEVICE.HEARTBEAT, { body: { fingerprint: "f" } });
    await service.call(DEVICE.DELETE("a/b"), { method: "DELETE" });
    // Everything up to "/api" is cut off, so the base address doesn't matter. The undefined
    // `search` is left out, the heartbeat is a POST without the caller saying so, and the slash in
    // the id is escaped, or it would begin another path segment.
    expect(sent.map(({ method, url, body }) => [method, url.replace(/^.*\/api/, ""), body])).toEqual([
      ["GET", "/devices?organization_id=a+b", undefined],
      ["POST", "/devices/heartbeat", '{"fingerprint":"f"}'],
      ["DELETE", "/devices/a%2Fb", undefined],
    ]);
  });

  // A known code decides the text: "already_member" is raised to upper case and worded for the
  // reader, whatever the message says. A 500 with nothing to tell gets the caller's fallback.
  // Without any answer the status is 0 and the text speaks of the network, not in the host's
  // words.
  test.each([
    [
      { status: 409, data: refusal },
      { status: 409, code: "ALREADY_MEMBER", message: "taken" },
      "你已经是该组织的成员",
    ],
    [{ status: 500, data: "" }, { status: 500, code: "" }, "Could not do it"],
    [
      { status: 403, data: { code: "SERVICE_DISABLED", data: { service_key: "x" } } },
      {},
      "「该服务」服务已被组织管理员禁用",
    ],
    [
      new Error("Network error: other side closed (UND_ERR_SOCKET)"),
      { status: 0, message: "网络异常，请检查网络后重试" },
      "网络异常，请检查网络后重试",
    ],
    [
      { code: "IPC_REJECT", message: "The host is gone" },
      { status: 0, code: "IPC_REJECT" },
      "网络异常，请检查网络后重试",
    ],
  ])("that ends in %j is one kind of error, worded for the reader", async (outcome, fields, text) => {
    answer = () => {
      if ("status" in outcome) return outcome;
      throw outcome;
    };
    const error = await service.call(DEVICE.LIST).catch((reason: unknown) => reason);
    expect(error).toMatchObject({ name: "ApiError", ...fields });
    expect(failureText(error, "Could not do it")).toBe(text);
  });
});

describe("an expired token", () => {
  test("is renewed once for all requests that met it, and each is sent once more", async () => {
    // Both requests go out with "old" and meet a 401. The first starts the renewal, the second
    // finds `refreshPromise` set and waits for the same one.
    answer = onlyWith("new");
    const api = new ApiService();
    await expect(Promise.all([api.request({ url: "/a" }), api.request({ url: "/b" })])).resolves.toEqual([
      "fine",
      "fine",
    ]);
    expect(auth.refreshAccessToken).toHaveBeenCalledTimes(1);
    expect(sent.map(tokenOf)).toEqual(["Bearer old", "Bearer old", "Bearer new", "Bearer new"]);
  });

  test("that is refused again after its renewal ends there", async () => {
    // The second sending is marked as a resend, which may not renew; its 401 is handed on as the
    // error. Without that mark this would go round for ever.
    answer = () => ({ status: 401, data: { message: "who?" } });
    await expect(new ApiService().request({ url: "/a" })).rejects.toMatchObject({
      status: 401,
      message: "who?",
    });
    expect(sent).toHaveLength(2);
    expect(auth.refreshAccessToken).toHaveBeenCalledTimes(1);
  });

  test("is renewed before it is used when it is about to expire", async () => {
    // The renewal comes before the first sending, so "old" never goes out.
    auth.isTokenExpiringSoon.mockResolvedValueOnce({ success: true, isExpiring: true });
    await new ApiService().request({ url: "/a" });
    expect(sent.map(tokenOf)).toEqual(["Bearer new"]);
  });

  test("is no matter for signing in: wrong credentials are an answer", async () => {
    answer = () => ({ status: 401, data: { message: "wrong password" } });
    await expect(new ApiService().request({ url: "/auth/login" })).rejects.toMatchObject({
      message: "wrong password",
    });
    expect(auth.refreshAccessToken).not.toHaveBeenCalled();
  });

  // Only a refusal of the credentials may end the session. An explicit `isTransient: false`
  // outweighs the message, though "fetch failed" without any detail counts as a network failure.
  test.each([
    ["may pass", { errorCode: "X", isTransient: true }, "refused", false],
    ["came too often", { errorCode: "RATE_LIMITED" }, "slow down", false],
    ["looks like the network", undefined, "fetch failed", false],
    ["is a refusal, whatever it sounds like", { errorCode: "X", isTransient: false }, "fetch failed", true],
    ["got lost with the host", undefined, "The desktop host went away before it answered.", false],
  ])("signs out when its failed renewal %s", async (_name, detail, message, endsSession) => {
    answer = onlyWith("new");
    auth.refreshAccessToken.mockRejectedValueOnce({ code: "REFRESH_FAILED", message, detail });
    await expect(new ApiService().request({ url: "/a" })).rejects.toThrow(message);
    expect(auth.clear).toHaveBeenCalledTimes(endsSession ? 1 : 0);
    expect(signOut.mock.calls).toEqual(endsSession ? [["token_refresh_failed"]] : []);
  });
});

describe("signing out", () => {
  test("ends the session with the token it had, and nothing brings that token back", async () => {
    const api = new ApiService();
    api.setAuthToken("mine");
    answer = () => ({ status: 401 });
    // Not awaited yet: the token is handed over as an argument, so `clearAuth` on the next line
    // can't take it from the request under way.
    const loggedOut = api.logout("mine").catch(() => "refused");
    api.clearAuth();
    await loggedOut;
    // The host would still give out "old", but after `clearAuth` the service neither loads nor
    // renews a token. The request goes without one, and its 401 stays final.
    await api.request({ url: "/late" }).catch(() => {});

    expect(sent.map(tokenOf)).toEqual(["Bearer mine", undefined]);
    expect(auth.refreshAccessToken).not.toHaveBeenCalled();
  });

  test("drops a renewal that ends after it, also when the next person is signed in by then", async () => {
    // Taking `resolve` out of the promise lets the test decide when the renewal ends.
    let renew: (answer: { accessToken: string }) => void = () => {};
    auth.refreshAccessToken.mockReturnValueOnce(new Promise((resolve) => (renew = resolve)));
    const api = new ApiService();
    api.setAuthToken("first");
    // Runs up to the host's pending answer at once, so it has noted its session before the
    // sign-out below ends that session.
    const renewal = api.tryRefreshTokens();
    api.clearAuth();
    api.setAuthToken("second");
    renew({ accessToken: "first again" });

    // The late answer belongs to the ended session: it is dropped without an error and doesn't
    // overwrite "second".
    await expect(renewal).resolves.toBeNull();
    expect(api.authToken).toBe("second");
  });
});

// The sources are tried in order: `retryAfter`, the body, the header in either spelling. A zero is
// passed over, so the second row gives 5 and the third 7. Fractions are cut, 2.9 to 2, and a date
// in the header gives nothing.
test.each([
  [{ retryAfter: 2.9, data: { retry_after_seconds: 5 } }, 2],
  [{ retryAfter: 0, data: { retry_after_seconds: 5 }, headers: { "retry-after": "7" } }, 5],
  [{ data: { retry_after_seconds: 0 }, headers: { "Retry-After": "7" } }, 7],
  [{ data: "text", headers: { "retry-after": "Wed, 21 Oct 2026 07:28:00 GMT" } }, undefined],
  [undefined, undefined],
])("the time to wait in %j is %s", (source, seconds) => {
  expect(extractRetryAfterFromResponse(source)).toBe(seconds);
});

// The last six characters of the trace id are added. An empty message, or a value that is no
// error, gets the general text.
test.each([
  [{ code: "X", message: "refused", trace_id: "abcdef123456" }, "refused (req: 123456)"],
  [Object.assign(new Error(""), { code: "X", trace_id: "abcdef123456" }), "操作失败 (req: 123456)"],
  [new Error("plain"), "plain"],
  [42, "操作失败"],
])("the text for %j is %s", (error, text) => {
  expect(formatErrorWithTraceId(error)).toBe(text);
});

// Either the text or the code is enough. EACCES must stand as a word of its own, which "EACCESS"
// doesn't.
test.each([
  [new Error("EACCES: permission denied, open 'x'"), true],
  ["path is outside your workspace", true],
  [{ code: "FS_PERMISSION_DENIED" }, true],
  ["the EACCESS road", false],
  [{ message: "not found" }, false],
  [null, false],
])("%j is about missing rights: %s", (error, isPermission) => {
  expect(isPermissionError(error)).toBe(isPermission);
});

test("files are asked for in the person's language, which their numbers and days are written in", async () => {
  answer = () => ({ data: new Uint8Array([1]) as never });
  await fetchApiFile("/export");
  // Compared with the current language instead of a fixed one, so the check holds whichever is
  // set.
  expect(sent[0]!.headers["Accept-Language"]).toBe(getCurrentLanguage());
});
