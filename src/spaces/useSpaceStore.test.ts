/*
 * Runs the space stores against an in-memory server whose lists the tests swap between loads, to
 * see what is kept, dropped, retried and told to the host. Requests pass through `window.Norvane`,
 * and fake timers let retries and gathered reloads run on command. The stores live as long as the
 * module, so each test ends by clearing the spaces.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { WorkspaceRecord } from "#protocol/api/workspace.ts";
import { type Device, useDeviceStore } from "#src/accounts/deviceStore.ts";
import { fillAccountsPort } from "#src/services/accountsPort.ts";
import { registerResetAction, runResetActions } from "#src/services/resets.ts";
import { initAppShellStores } from "./initAppShellStores.ts";
import { onSpaceReplaced, useSpaceListStore } from "./useSpaceListStore.ts";
import { reloadSpacesSoon, useSpaceStore } from "./useSpaceStore.ts";

/** Each organisation's workspaces as the server has them. */
let server: Record<string, WorkspaceRecord[] | Error>;
/**
 * An organisation that `server` does not know has an empty list, while an Error in place of a list
 * makes the request fail.
 */
const apiRequest = vi.fn(async ({ url }: { url: string }) => {
  const workspaces = server[new URL(url).searchParams.get("organization_id") ?? ""] ?? [];
  if (workspaces instanceof Error) throw workspaces;
  return { status: 200, headers: {}, data: { success: true, data: { workspaces } } };
});
/**
 * Project lists are answered apart from `apiRequest`, so its call count is the number of workspace
 * loads alone.
 */
const request = async ({ url }: { url: string }) =>
  url.includes("/context/projects")
    ? { status: 200, headers: {}, data: { success: true, data: { projects: [], total: 0 } } }
    : apiRequest({ url });
const tellGone = vi.fn();
const spaceSelected = vi.fn();

const workspace = (id: string, organization_id: string, more: Partial<WorkspaceRecord> = {}) =>
  ({ id, organization_id, name: id, type: "workspace", is_archived: false, ...more }) as WorkspaceRecord;
const ids = () => useSpaceStore.getState().spaces.map(({ id }) => id);

beforeEach(() => {
  vi.useFakeTimers();
  vi.clearAllMocks();
  vi.spyOn(console, "error").mockReturnValue();
  window.Norvane = { apiRequest: request };
  registerResetAction("test", "spaceGone", tellGone);
  fillAccountsPort({
    userId: () => "me",
    deviceId: () => null,
    organizationId: () => "o1",
    spaceSelected,
  });
  server = {
    o1: [workspace("a", "o1"), workspace("b", "o1", { is_default: true })],
    o2: [workspace("c", "o2")],
  };
});
afterEach(() => {
  // Comes before the real timers return, so that retries and reloads still waiting are cancelled
  // on the fake clock that made them.
  useSpaceStore.getState().clearSpaces();
  vi.useRealTimers();
  delete window.Norvane;
});

test("loading an organisation again drops what has gone there and leaves the others alone", async () => {
  const { loadSpaces } = useSpaceStore.getState();
  await Promise.all([loadSpaces("o1"), loadSpaces("o1"), loadSpaces("o2")]);
  // Three calls make two requests, because the second load of o1 joins the one already running.
  expect(apiRequest).toHaveBeenCalledTimes(2);
  server["o1"] = [workspace("b", "o1")];
  await loadSpaces("o1");
  // Sorted because a reloaded organisation's spaces go behind the others: the store holds c, then
  // b.
  expect(ids().sort()).toEqual(["b", "c"]);
  expect(tellGone.mock.calls).toEqual([["a"]]);
});

test("the host hears of a workspace's folder once it is certain that it lies here", async () => {
  const setActive = vi.fn(async () => ({ success: true }));
  window.Norvane = { apiRequest: request, space: { setActive } } as never;
  const folders = () => setActive.mock.calls.map((call: unknown[]) => call[2]);
  const { selectSpace } = useSpaceStore.getState();
  for (const device_id of ["elsewhere", "here"]) {
    useDeviceStore.setState({ currentDevice: null });
    selectSpace(workspace(device_id, "o1", { device_id, working_dir: "/work" }));
    await vi.runAllTimersAsync();
    useDeviceStore.setState({ currentDevice: { id: "here" } as Device });
    await vi.runAllTimersAsync();
  }
  // One null for "elsewhere", whose folder is not on this device, then null for "here" while the
  // current device is unknown, and "/work" once it is known.
  expect(folders()).toEqual([null, null, "/work"]);
  useDeviceStore.setState({ currentDevice: null });
});

test("of a lost organisation nothing stays: neither its spaces nor the one that is open", async () => {
  await useSpaceListStore.getState().followOrganization("o1");
  await useSpaceStore.getState().loadSpaces("o2");
  // The result names the actions that failed, so an empty list means that all went through.
  expect(await runResetActions("organizationLost", "o1")).toEqual([]);
  expect(ids()).toEqual(["c"]);
  // The selection is emptied before the spaces are closed, so the `spaceGone` action no longer
  // finds the lost one selected and does not move on to another.
  expect(useSpaceStore.getState().selectedSpace).toBeNull();
  expect(tellGone.mock.calls.flat().sort()).toEqual(["a", "b"]);
});

test("once the connection is back, the spaces are those that the server has by then", async () => {
  await useSpaceStore.getState().loadSpaces("o1");
  server["o1"] = [workspace("new", "o1")];
  expect(await runResetActions("reconnected", "o1", ["spaces"])).toEqual([]);
  expect(ids()).toEqual(["new"]);
  server["o1"] = new Error("offline");
  // `loadSpaces` itself does not reject; the action reads the stored load error and throws it,
  // which is how "spaces" gets into the result.
  expect(await runResetActions("reconnected", "o1", ["spaces"])).toEqual(["spaces"]);
});

test("a failed load keeps the list and is tried again three times", async () => {
  await useSpaceStore.getState().loadSpaces("o1");
  server["o1"] = new Error("offline");
  await useSpaceStore.getState().loadSpaces("o1");
  expect(useSpaceStore.getState().loadErrorByOrganizationId).toEqual({ o1: "offline" });
  await vi.runAllTimersAsync();
  // One good load, one failed load and three retries after 2, 4 and 8 seconds; the fourth failure
  // finds no further delay and ends the series.
  expect(apiRequest).toHaveBeenCalledTimes(5);
  expect(ids()).toEqual(["a", "b"]);
});

test("an answer that comes after the account has ended is dropped", async () => {
  const load = useSpaceStore.getState().loadSpaces("o1");
  // Clears while the request is still out, so the answer no longer belongs to the current account
  // and is not applied.
  useSpaceStore.getState().clearSpaces();
  await load;
  expect(ids()).toEqual([]);
});

test("the workbench follows into an organisation: to its default workspace, later to the one last used", async () => {
  const { followOrganization, selectSpaceBySpaceId } = useSpaceListStore.getState();
  await followOrganization("o1");
  expect(useSpaceStore.getState().selectedSpace?.id).toBe("b");
  expect(spaceSelected).toHaveBeenLastCalledWith("o1");

  // Selecting by hand also remembers a as the last used workspace of o1, which from then on goes
  // before the default b.
  selectSpaceBySpaceId("a");
  // overtaken by the next switch before its workspaces have come
  const overtaken = followOrganization("o2");
  await followOrganization("o1");
  await overtaken;
  expect(useSpaceStore.getState().selectedSpace?.id).toBe("a");
});

test("whoever works in a workspace that goes, goes on in another one and takes along what they wrote", async () => {
  await useSpaceListStore.getState().followOrganization("o1");
  // Selected explicitly, since entering prefers the last used workspace, and that need not be b.
  useSpaceListStore.getState().selectSpaceBySpaceId("b");
  const carry = vi.fn();
  const stop = onSpaceReplaced(carry);
  server["o1"] = [workspace("a", "o1")];
  await useSpaceStore.getState().loadSpaces("o1");
  // The load does not wait for the closing of b, so the move to a may come after it has resolved.
  await vi.waitFor(() => expect(useSpaceStore.getState().selectedSpace?.id).toBe("a"));
  expect(useSpaceListStore.getState().selectedSpaceId).toBe("workspace:a");
  expect(carry.mock.calls).toEqual([["b", "a"]]);
  // Listeners are kept in a set of the module and would otherwise hear of replacements in later
  // tests.
  stop();
});

test("the host hears at once that the workspace has another folder", async () => {
  const setActive = vi.fn(async () => ({ success: true }));
  window.Norvane = { apiRequest: request, space: { setActive } };
  await useSpaceListStore.getState().followOrganization("o1");
  // The id stays the same, so the open workspace is exchanged for the fresh record and the host is
  // told again without a new selection.
  server["o1"] = [workspace("b", "o1", { working_dir: "/new" })];
  await useSpaceStore.getState().loadSpaces("o1");
  await vi.waitFor(() => expect(setActive).toHaveBeenLastCalledWith("b", "o1", "/new"));
  expect(useSpaceStore.getState().selectedSpace?.working_dir).toBe("/new");
});

test("changes that follow each other cost one load, which begins after the last one", async () => {
  const running = useSpaceStore.getState().loadSpaces("o1");
  server["o1"] = [workspace("new", "o1")];
  for (let change = 0; change < 3; change++) reloadSpacesSoon("o1");
  await vi.runAllTimersAsync();
  await running;
  expect(ids()).toEqual(["new"]);
  // The running load is one request; the three changes restart a single 500 ms timer and add only
  // the second.
  expect(apiRequest).toHaveBeenCalledTimes(2);
});

test("a window that opens without a network enters its organisation once the workspaces have come", async () => {
  const known = server["o1"]!;
  server["o1"] = new Error("offline");
  initAppShellStores();
  // The first retry waits 2 seconds after a failure, so none has run at 100 ms and the server is
  // back before it does.
  await vi.advanceTimersByTimeAsync(100);
  server["o1"] = known;
  await vi.runAllTimersAsync();
  expect(useSpaceStore.getState().selectedSpace?.organization_id).toBe("o1");
});
