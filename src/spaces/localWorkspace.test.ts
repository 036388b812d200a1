/*
 * Runs ensureLocalWorkspace with the real stores against a fake host whose apiRequest plays the
 * server. The variable server is what the next load returns, and an ensure-home request adds home
 * to it, so a test sets the two and then looks at the calls of created and at the selected
 * workspace. The hook after each test clears the stores and the module's own memory, without which
 * an organisation settled in one test would be skipped in the next.
 */
import { renderHook, waitFor } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { WORKSPACE, type WorkspaceRecord } from "#protocol/api/workspace.ts";
import type { ApiProxyRequest } from "#protocol/host/http.ts";
import { type Device, useDeviceStore } from "#src/accounts/deviceStore.ts";
import { fillAccountsPort } from "#src/services/accountsPort.ts";
import { runAllResetActions } from "#src/services/resets.ts";
import { initAppShellStores } from "./initAppShellStores.ts";
import { ensureLocalWorkspace, useIsWorkspaceOnItsWay } from "./localWorkspace.ts";
import { useSpaceStore } from "./useSpaceStore.ts";

const here = { id: "here", fingerprint: "print" } as Device;
const workspace = (id: string, more: Partial<WorkspaceRecord> = {}) =>
  ({
    id,
    name: id,
    organization_id: "o1",
    type: "workspace",
    is_archived: false,
    ...more,
  }) as WorkspaceRecord;

/** The server's workspaces of the organisation, and the one that it makes. */
let server: WorkspaceRecord[];
/**
 * Replaced by a test that wants the server to answer with a different workspace.
 */
let home: WorkspaceRecord;
const created = vi.fn();
const ensureDefaultAgentDir = vi.fn(async (_folder: object) => ({ success: true, path: "/home/me" }));

beforeEach(() => {
  vi.clearAllMocks();
  for (const level of ["info", "warn"] as const) vi.spyOn(console, level).mockReturnValue();
  server = [];
  home = workspace("home", { device_id: "here" });
  window.Norvane = {
    fileSystem: { ensureDefaultAgentDir },
    // Answers each request that is not an ensure-home with the current list, so loadSpaces sees
    // changes to server at its next call.
    async apiRequest({ url, body }: ApiProxyRequest) {
      const answer = (data: unknown) => ({ status: 200, headers: {}, data: { success: true, data } });
      if (!url.endsWith(WORKSPACE.ENSURE_HOME)) return answer({ workspaces: server, projects: [] });
      created(JSON.parse(body!));
      server = [...server, home];
      return answer(home);
    },
  } as never;
  fillAccountsPort({ userId: () => "me", organizationId: () => "o1", spaceSelected: () => undefined });
  useDeviceStore.setState({ currentDevice: here, devices: [here] });
});
afterEach(async () => {
  useSpaceStore.getState().clearSpaces();
  await runAllResetActions("logout");
  delete window.Norvane;
});

const selected = () => useSpaceStore.getState().selectedSpace?.id;

test("an organisation without a workspace gets one on this device, once, and the workbench enters it", async () => {
  const { result: isOnItsWay } = renderHook(() => useIsWorkspaceOnItsWay("o1"));
  // Held open so that the creation pauses at its folder, long enough to see the hook report true.
  const folder = Promise.withResolvers<{ success: boolean; path: string }>();
  ensureDefaultAgentDir.mockReturnValueOnce(folder.promise);
  // The first call enters its bootstrap before it first waits, so the second finds it and returns
  // at once.
  const both = Promise.all([ensureLocalWorkspace("o1"), ensureLocalWorkspace("o1")]);
  // nobody is asked to make one meanwhile
  await waitFor(() => expect(isOnItsWay.current).toBe(true));
  folder.resolve({ success: true, path: "/home/me" });
  await both;
  await waitFor(() => expect(isOnItsWay.current).toBe(false));
  // By now the organisation is settled, so this call returns without a request and created keeps
  // its single call.
  await ensureLocalWorkspace("o1");
  expect(created.mock.calls).toEqual([
    [expect.objectContaining({ organization_id: "o1", device_id: "here", working_dir: "/home/me" })],
  ]);
  expect(selected()).toBe("home");
});

test("nothing is made before this device is known, nor where the fresh list has a workspace", async () => {
  useDeviceStore.setState({ currentDevice: null });
  await ensureLocalWorkspace("o1");
  useDeviceStore.setState({ currentDevice: here });
  // The store has not loaded this list yet, so a creation seems due at first. The refresh inside
  // createHome finds "mine" and stops before a folder is prepared.
  server = [workspace("mine", { device_id: "here" })];
  await ensureLocalWorkspace("o1");
  expect(ensureDefaultAgentDir).not.toHaveBeenCalled();
});

test("the window that comes second enters the workspace that another one has made meanwhile", async () => {
  // Subscribes to changes of the space list and enters the organisation on each. This is what
  // selects "mine" below, as createHome stops after its refresh without selecting.
  initAppShellStores();
  await useSpaceStore.getState().loadSpaces("o1");
  expect(selected()).toBeUndefined();
  server = [workspace("mine", { device_id: "here" })];
  await ensureLocalWorkspace("o1");
  expect(created).not.toHaveBeenCalled();
  expect(selected()).toBe("mine");
});

test("an organisation that works on other devices gets one here only on demand", async () => {
  // The first call learns of this workspace by its refresh and settles the organisation. With
  // force the second call passes both that mark and the census.
  server = [workspace("theirs", { device_id: "there" })];
  await ensureLocalWorkspace("o1");
  expect(created).not.toHaveBeenCalled();
  await ensureLocalWorkspace("o1", { force: true });
  expect(created).toHaveBeenCalledOnce();
});

test("another organisation's workspace is not entered, nor one that comes after the user has left", async () => {
  // ensureHome throws on the foreign organisation id. ensureLocalWorkspace catches that, so the
  // call resolves, nothing is selected and the organisation stays unsettled for the second
  // attempt.
  home = workspace("home", { organization_id: "o2" });
  await ensureLocalWorkspace("o1");
  expect(selected()).toBeUndefined();

  home = workspace("home", { device_id: "here" });
  server = [];
  // The reset comes while the ensure-home request is under way and empties the bootstraps, so the
  // answer is dropped before anything is selected.
  created.mockImplementationOnce(() => void runAllResetActions("logout"));
  await ensureLocalWorkspace("o1");
  // Both attempts reached the server; what differs is only what was done with the answer.
  expect(created).toHaveBeenCalledTimes(2);
  expect(selected()).toBeUndefined();
});
