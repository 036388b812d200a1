/*
 * Checks how the reporter queues, sends, stores and redacts errors. Its queue and its memory of
 * repeats live in module variables, so each test imports a new copy after resetting the modules.
 * The clock is faked, so that repeat windows and timers move only when a test advances them. What
 * went out is read back from the calls of the mocked apiRequest.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ClientErrorEvent } from "#protocol/api/clientErrors.ts";
import type { ApiProxyRequest } from "#protocol/host/http.ts";

const QUEUE = "__norvane_error_queue";
/**
 * Even a 500 counts as delivered; only a rejected call brings a batch back into storage.
 */
const apiRequest = vi.fn(async (_request: ApiProxyRequest) => ({ status: 500, headers: {}, data: null }));

let reporter: typeof import("./errorReporter.ts");
let token: string | null;

beforeEach(async () => {
  vi.resetModules();
  apiRequest.mockClear();
  token = null;
  window.Norvane = { apiRequest, auth: { getAccessToken: async () => ({ success: true, token }) } };
  reporter = await import("./errorReporter.ts");
  vi.useFakeTimers();
});

afterEach(() => {
  vi.useRealTimers();
  delete window.Norvane;
});

const sent = () =>
  apiRequest.mock.calls.map(([{ url, headers, body }]) => ({
    path: new URL(url).pathname,
    authorization: headers["Authorization"],
    events: JSON.parse(body!).events as ClientErrorEvent[],
  }));

test("a burst of one error is one report a window", async () => {
  const error = new Error("no table");
  for (let count = 0; count < 10; count++) reporter.reportError(error);
  // The window of 10,000 ms runs from the accepted report. At 9,999 ms the error is still a
  // repeat, and as repeats do not renew the time, one more millisecond lets it through.
  vi.advanceTimersByTime(9_999);
  reporter.reportError(error);
  expect(reporter.getRecentErrorsSnapshot()).toHaveLength(1);
  vi.advanceTimersByTime(1);
  reporter.reportError(error);
  expect(reporter.getRecentErrorsSnapshot()).toHaveLength(2);
});

test("reports go out signed in with a token and anonymously without", async () => {
  reporter.reportError("one");
  await reporter.flushErrors();
  token = "t1";
  reporter.reportError("two");
  await reporter.flushErrors();
  expect(sent().map(({ path, authorization }) => [path, authorization])).toEqual([
    ["/api/client-errors/report-anonymous", undefined],
    ["/api/client-errors/report", "Bearer t1"],
  ]);
});

test("what cannot be sent waits in storage, the newest hundred, and goes first with the next flush", async () => {
  apiRequest.mockRejectedValueOnce(new Error("offline"));
  localStorage.setItem(QUEUE, JSON.stringify([{ message: "old" }]));
  // With the stored "old" these make a batch of 101. Storing it again keeps the last hundred, so
  // "old" drops out and "error 1" becomes the first.
  for (let count = 1; count <= 100; count++) reporter.reportError(`error ${count}`);
  await reporter.flushErrors();
  expect(JSON.parse(localStorage.getItem(QUEUE)!)).toHaveLength(100);

  reporter.reportError("later");
  await reporter.flushErrors();
  const events = sent().at(-1)!.events;
  expect([events[0]?.message, events.at(-1)?.message]).toEqual(["error 1", "later"]);
  expect(localStorage.getItem(QUEUE)).toBeNull();
});

test("what waits at a sign-out never goes out in the name of the next user", async () => {
  const { runAllResetActions } = await import("./resets.ts");
  let refuse = (_error: Error) => {};
  // Holds the request open, so that the sign-out happens while a batch is under way.
  apiRequest.mockReturnValueOnce(new Promise((_resolve, reject) => (refuse = reject)));
  localStorage.setItem(QUEUE, JSON.stringify([{ message: "from the last start" }]));
  reporter.reportError("under way");
  const flush = reporter.flushErrors();
  // Lets the flush get its token and hand its batch to the host before the next error is recorded,
  // which therefore stays pending.
  await vi.advanceTimersByTimeAsync(0);
  reporter.reportError("waiting");

  await runAllResetActions("logout");
  // The batch fails only after the sign-out. It must be dropped now, since storing it again would
  // leave it to the next account.
  refuse(new Error("offline"));
  await flush;
  await reporter.flushErrors();
  expect(apiRequest).toHaveBeenCalledTimes(1);
  expect(localStorage.getItem(QUEUE)).toBeNull();
});

test("an error just before a reload waits for the next start", async () => {
  reporter.initErrorReporter();
  reporter.reportError("too late");
  // Leaving stores the queue, and the page then turns hidden. A flush at that moment would take
  // the reports out of storage again and lose them with the page.
  window.dispatchEvent(new Event("beforeunload"));
  vi.spyOn(document, "visibilityState", "get").mockReturnValue("hidden");
  document.dispatchEvent(new Event("visibilitychange"));
  await vi.advanceTimersByTimeAsync(0);
  expect(localStorage.getItem(QUEUE)).toContain("too late");
});

test("nothing secret is in a report, in what was thrown, logged, clicked or fetched", async () => {
  const secret = "abcdef123456";
  // The stubs have to be in place before the reporter starts, because it wraps the fetch and
  // console.error that it finds then.
  vi.stubGlobal(
    "fetch",
    vi.fn(async () => new Response()),
  );
  vi.spyOn(console, "error").mockReturnValue();
  reporter.initErrorReporter();

  await fetch(`https://files.test/a.png?signature=${secret}`);
  history.pushState(null, "", `/#norvane_handoff=${secret}`);
  console.error("refused", { headers: { Authorization: `Bearer ${secret}` } });
  document.body.innerHTML = `<button>token: ${secret}</button>`;
  document.querySelector("button")!.click();
  reporter.reportError(new Error(`password=${secret} at https://files.test/?key=${secret}`), {
    request: { apiKey: secret },
  });

  const [event] = reporter.getRecentErrorsSnapshot();
  expect(event!.breadcrumbs.map(({ type }) => type)).toEqual(["http", "navigation", "console", "click"]);
  // Searching the whole event as text covers message, stack, extra fields and breadcrumbs at once.
  expect(JSON.stringify(event)).not.toContain(secret);
});

test("noise is ignored, and an error without a message still counts", () => {
  for (const message of ["Script error.", "ResizeObserver loop limit exceeded"])
    reporter.reportError(message);
  expect(reporter.getRecentErrorsSnapshot()).toEqual([]);
  reporter.reportError(new Error("script error."));
  expect(reporter.getRecentErrorsSnapshot()).toHaveLength(1);
});
