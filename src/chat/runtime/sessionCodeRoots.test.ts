/*
 * Runs the code root store against a mocked host bridge. The first test follows one conversation
 * through asking, a binding made while a second question is under way, and the loss of its folder.
 * The second checks that refusals and exceptions come back as answers and leave the store alone.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { bindSessionCodeRoot, hydrateSessionCodeRoots, useSessionCodeRootStore } from "./sessionCodeRoots.ts";

const listSessionCodeRoots = vi.fn();
const bind = vi.fn();
const rootOf = (id: string) => useSessionCodeRootStore.getState().getBinding(id)?.rootPath;

beforeEach(() => {
  // Silences the console and records its calls, which the last test reads.
  for (const level of ["info", "warn", "error"] as const)
    vi.spyOn(console, level).mockImplementation(() => undefined);
  // The store outlives a single test, so bindings left by one would show in the next.
  useSessionCodeRootStore.setState({ bindings: {} });
  listSessionCodeRoots.mockReset().mockResolvedValue({ success: true, bindings: { a: { rootPath: "/a" } } });
  bind.mockReset();
  window.Norvane = { agent: { listSessionCodeRoots, bindSessionCodeRoot: bind } };
});

test("where conversations work is asked once for each, and a newer answer stays", async () => {
  expect(await hydrateSessionCodeRoots(["a", " a ", ""])).toBe(1);
  expect(listSessionCodeRoots).toHaveBeenCalledWith({ sessionIds: ["a"] });
  expect(rootOf("a")).toBe("/a");

  // Not awaited yet: the bindings are noted before the host answers, so the later bind makes them
  // differ and the answer "/a" is passed over.
  const asking = hydrateSessionCodeRoots(["a"]);
  bind.mockResolvedValue({ success: true, rootPath: "/newer", revision: 2 });
  await bindSessionCodeRoot({ sessionId: "a", rootPath: "/newer" });
  await asking;
  expect(rootOf("a")).toBe("/newer");

  // its folder has gone: the workspace's own counts again
  listSessionCodeRoots.mockResolvedValue({ success: true, bindings: {} });
  await hydrateSessionCodeRoots(["a"]);
  expect(rootOf("a")).toBeUndefined();
});

test("a refused or failed binding changes nothing, and logs name no folder", async () => {
  bind.mockResolvedValueOnce({ success: false, reason: "session_busy", error: "" });
  bind.mockRejectedValueOnce(new TypeError("no host"));
  const request = { sessionId: "0123456789", rootPath: "/home/ada" };
  expect(await bindSessionCodeRoot(request)).toMatchObject({ reason: "session_busy" });
  expect(await bindSessionCodeRoot(request)).toMatchObject({ reason: "ipc_unavailable", error: "no host" });
  expect(rootOf(request.sessionId)).toBeUndefined();
  const logged = JSON.stringify([vi.mocked(console.warn).mock.calls, vi.mocked(console.error).mock.calls]);
  // The log keeps eight characters of the id, 01234567, so "89" would betray the whole id and
  // "ada" the folder.
  expect(logged).not.toMatch(/ada|89/);
});
