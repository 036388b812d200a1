import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { WorkspaceRecord } from "#protocol/api/workspace.ts";
import { fillAccountsPort } from "#src/services/accountsPort.ts";
import { type AppShellBridge, configureAppShell } from "#src/services/appShell.ts";
import { initAppShellStores } from "./initAppShellStores.ts";
import { useSpaceListStore } from "./useSpaceListStore.ts";
import { useSpaceStore } from "./useSpaceStore.ts";

/** By organisation, as the server has them. */
let server: Record<string, WorkspaceRecord[] | Error>;
const apiRequest = vi.fn(async ({ url }: { url: string }) => {
  const workspaces = server[new URL(url).searchParams.get("organization_id") ?? ""] ?? [];
  if (workspaces instanceof Error) throw workspaces;
  return { status: 200, headers: {}, data: { success: true, data: { workspaces } } };
});
const onSpaceDeleted = vi.fn();
const spaceSelected = vi.fn();

const workspace = (id: string, organization_id: string, more: Partial<WorkspaceRecord> = {}) =>
  ({ id, organization_id, name: id, type: "workspace", is_archived: false, ...more }) as WorkspaceRecord;
const ids = () => useSpaceStore.getState().spaces.map(({ id }) => id);

beforeEach(() => {
  vi.useFakeTimers();
  vi.clearAllMocks();
  vi.spyOn(console, "error").mockReturnValue();
  window.Norvane = { apiRequest };
  configureAppShell({
    onSpaceDeleted,
    setActiveSpace: vi.fn(),
    closeAuxiliaryPanels: vi.fn(),
    resolveCrawlspaceId: () => null,
  } as Partial<AppShellBridge> as AppShellBridge);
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
  useSpaceStore.getState().clearSpaces();
  vi.useRealTimers();
  delete window.Norvane;
});

test("loading an organisation again drops what has gone there and leaves the others alone", async () => {
  const { loadSpaces } = useSpaceStore.getState();
  await Promise.all([loadSpaces("o1"), loadSpaces("o1"), loadSpaces("o2")]);
  expect(apiRequest).toHaveBeenCalledTimes(2);
  server["o1"] = [workspace("b", "o1")];
  await loadSpaces("o1");
  expect(ids().sort()).toEqual(["b", "c"]);
  expect(onSpaceDeleted.mock.calls).toEqual([["a"]]);
});

test("a failed load keeps the list and is tried again three times", async () => {
  await useSpaceStore.getState().loadSpaces("o1");
  server["o1"] = new Error("offline");
  await useSpaceStore.getState().loadSpaces("o1");
  expect(useSpaceStore.getState().loadErrorByOrganizationId).toEqual({ o1: "offline" });
  await vi.runAllTimersAsync();
  expect(apiRequest).toHaveBeenCalledTimes(5);
  expect(ids()).toEqual(["a", "b"]);
});

test("an answer that comes after the account has ended is dropped", async () => {
  const load = useSpaceStore.getState().loadSpaces("o1");
  useSpaceStore.getState().clearSpaces();
  await load;
  expect(ids()).toEqual([]);
});

test("the workbench follows into an organisation: to its default workspace, later to the one last used", async () => {
  const { followOrganization, selectSpaceBySpaceId } = useSpaceListStore.getState();
  await followOrganization("o1");
  expect(useSpaceStore.getState().selectedSpace?.id).toBe("b");
  expect(spaceSelected).toHaveBeenLastCalledWith("o1");

  selectSpaceBySpaceId("a");
  // overtaken by the next switch before its workspaces have come
  const overtaken = followOrganization("o2");
  await followOrganization("o1");
  await overtaken;
  expect(useSpaceStore.getState().selectedSpace?.id).toBe("a");
});

test("a window that opens without a network enters its organisation once the workspaces have come", async () => {
  const known = server["o1"]!;
  server["o1"] = new Error("offline");
  initAppShellStores();
  await vi.advanceTimersByTimeAsync(100);
  server["o1"] = known;
  await vi.runAllTimersAsync();
  expect(useSpaceStore.getState().selectedSpace?.organization_id).toBe("o1");
});
