/*
 * Checks what `createInvoke` returns, raises and records for the different shapes of a host's
 * answer, and what the redaction helpers leave in logs. The `answering` helper wires a real call
 * log and a list of inspected calls to a fake host with one fixed reply, so a test can compare
 * what the caller gets with what was kept.
 */
import { expect, test, vi } from "vitest";
import type { InspectedIpcCall } from "#protocol/host/bridge.ts";
import { createCallLog } from "./callLog.ts";
import { createInvoke } from "./invoke.ts";
import type { PlatformIpcError } from "./platformIpcError.ts";
import { redactUrlsForLog, summarizeReplaceInFiles } from "./redaction.ts";

/** A bridge whose host answers `reply` to everything. */
function answering(reply: unknown) {
  const callLog = createCallLog();
  const inspected: InspectedIpcCall[] = [];
  const invoke = createInvoke({
    // An `Error` as reply stands for a call that fails on its way; other values arrive as the
    // host's answer.
    call: async () => (reply instanceof Error ? Promise.reject(reply) : reply),
    legacyHandlers: new Set(["files:bare"]),
    secretChannels: new Set(["auth:save"]),
    callLog,
    inspect: (call) => inspected.push(call),
  });
  return { invoke, callLog, inspected };
}

// The second and third rows mark the two limits of unpacking: `data` may be absent, and a legacy
// channel keeps even an answer that looks like an envelope.
test.each<[what: string, channel: string, reply: unknown, result: unknown]>([
  ["an envelope gives its data", "a:b", { ok: true, data: 1 }, 1],
  ["an envelope without data gives nothing", "a:b", { ok: true }, undefined],
  ["a legacy answer stays whole", "files:bare", { ok: true, data: 1 }, { ok: true, data: 1 }],
])("%s", async (_what, channel, reply, result) => {
  const { invoke, callLog } = answering(reply);
  expect(await invoke(channel)).toEqual(result);
  expect(callLog.recent()).toHaveLength(1);
});

test.each<[what: string, channel: string, reply: unknown, error: object]>([
  [
    "a failure keeps the host's words",
    "a:b",
    { ok: false, error: { code: "FULL", message: "No room", detail: { free: 0 } }, trace_id: "t1" },
    {
      name: "PlatformIpcError",
      code: "FULL",
      message: "No room",
      ipc_channel: "a:b",
      trace_id: "t1",
      detail: { free: 0 },
    },
  ],
  [
    "a failure without words gets some",
    "files:bare",
    { ok: false, error: { code: "", message: "" } },
    {
      name: "PlatformIpcError",
      code: "UNKNOWN_ERROR",
      message: "IPC files:bare returned ok:false without a message",
      ipc_channel: "files:bare",
    },
  ],
  [
    "a call that never reached a handler",
    "a:b",
    new Error("gone"),
    { name: "PlatformIpcError", code: "IPC_REJECT", message: "gone", ipc_channel: "a:b" },
  ],
])("%s", async (_what, channel, reply, error) => {
  const { invoke, callLog } = answering(reply);
  // Turns the rejection into a value. Should the call succeed instead, the next check fails,
  // because the result is no `Error`.
  const raised = (await invoke(channel).catch((caught) => caught)) as PlatformIpcError;
  expect(raised).toBeInstanceOf(Error);
  // The list of names fixes the order of the keys and also filters nested objects, which is why
  // `free` from `detail` has to be in it. The raised error is written without a list, so it must
  // yield this order by itself.
  expect(JSON.stringify(raised)).toBe(
    JSON.stringify(error, ["name", "code", "message", "ipc_channel", "trace_id", "detail", "free"]),
  );
  // Spreading copies own enumerable properties only, so this holds only if `name` and `message`
  // are such properties too; on a plain `Error` they are not.
  expect({ ...raised }).toEqual(error);
  expect(callLog.recent()[0]).toMatchObject({ status: "error", error_code: raised.code });
});

test("a bare answer to an enveloped call is a fault of the host, and said so", async () => {
  // Keeps the expected warning out of the test output and lets its text be checked.
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  await expect(answering(42).invoke("a:b")).rejects.toMatchObject({ code: "LEGACY_SHAPE" });
  expect(warn).toHaveBeenCalledWith(expect.stringContaining('Channel "a:b" returned non-envelope shape'));
});

test("neither arguments nor results of secret operations are kept", async () => {
  const { invoke, callLog, inspected } = answering({ ok: true, data: { token: "secret" } });
  expect(await invoke("auth:save", "secret")).toEqual({ token: "secret" });
  expect(JSON.stringify([callLog.recent(), inspected])).not.toContain("secret");

  // Neither of these channels is in `secretChannels`, so here the summary itself has to drop the
  // address's query and the free text, while the short `kind` stays readable.
  await invoke("oss:any", { presignedUrl: "https://store/a?signature=secret" });
  await invoke("any:note", { kind: "note", text: "My password is hunter2" });
  expect(JSON.stringify(callLog.recent())).not.toMatch(/signature|hunter2/);
  expect(callLog.recent().at(-1)?.args_summary).toContain("note");
});

test("addresses in logs lose what may be secret in them", () => {
  // Wraps "deep" in nine arrays, one for each element, to go past the depth at which redaction
  // stops.
  const nested = Array.from({ length: 9 }).reduce<unknown>((inner) => [inner], "deep");
  // Query and fragment give the same marker, and the scheme and host come out in lower case. A
  // string that merely contains an address further in stays as it was.
  expect(
    redactUrlsForLog({
      a: "HTTPS://Host/p",
      b: ["http://host/p?q=1", "http://host/p#f"],
      c: "not http://a?b",
      d: 1,
    }),
  ).toEqual({
    a: "https://host/p",
    b: ["http://host/p?<redacted>", "http://host/p?<redacted>"],
    c: "not http://a?b",
    d: 1,
  });
  expect(JSON.stringify(redactUrlsForLog(nested))).toContain("<max-depth>");
});

// In the last row both edits name file "a", so `fileCount` is 1; the null still counts as an edit,
// giving 3; the text is 2 + 3 + 1 = 6 characters long. The closing backslash doesn't hide the
// folder name "app".
test.each<[request: unknown, summary: object]>([
  [[], { invalid: true }],
  [undefined, { invalid: true }],
  [
    { rootPath: "", edits: "none" },
    { rootName: "<unknown>", fileCount: 0, editCount: 0, textLength: 0 },
  ],
  [
    {
      rootPath: "C:\\work\\app\\",
      edits: [{ file: "a", expectedText: "12", replacement: "345" }, { file: "a", expectedText: "6" }, null],
    },
    { rootName: "app", fileCount: 1, editCount: 3, textLength: 6 },
  ],
])("a replacement %j is logged as %j", (request, summary) => {
  expect(summarizeReplaceInFiles([request])).toEqual([summary]);
});
