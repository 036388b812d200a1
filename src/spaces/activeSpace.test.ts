/*
 * Checks which space counts inside and outside the projects by filling the real stores and asking
 * both resolvers. Each test changes the state step by step, so an expectation rests on all the
 * lines above it.
 */
import { beforeEach, expect, test } from "vitest";
import { fillAccountsPort } from "#src/services/accountsPort.ts";
import { PROJECTS, useMainNavStore } from "#src/shell/navigation.ts";
import { resolveActiveSpaceTarget, resolveWorkspaceSpaceId } from "./activeSpace.ts";
import { useProjectStore } from "./useProjectStore.ts";
import { useSpaceListStore } from "./useSpaceListStore.ts";
import { type SpaceRecord, useSpaceStore } from "./useSpaceStore.ts";

const space = (id: string, more: Partial<SpaceRecord> = {}) =>
  ({ id, organization_id: "o1", type: "workspace", is_archived: false, ...more }) as SpaceRecord;
const project = space("project", { type: "team_space" });
/**
 * `second` is the default, so it is the one to enter although `first` stands before it.
 */
const [first, second] = [space("first"), space("second", { is_default: true })];

// The stores outlive a test, so what the resolvers read is set anew.
beforeEach(() => {
  fillAccountsPort({ organizationId: () => "o1" });
  useSpaceStore.setState({ spaces: [first, second, project], selectedSpace: null });
  useSpaceListStore.setState({ selectedSpaceId: null });
  useProjectStore.setState({ selectedProjectId: "project" });
  useMainNavStore.getState().setCurrentTab("agent");
});

test("outside the projects the selected space counts, else the one to enter", () => {
  expect(resolveActiveSpaceTarget()).toEqual({ spaceId: "second", isProjectNavActive: false });
  useSpaceListStore.setState({ selectedSpaceId: "workspace:first" });
  expect(resolveActiveSpaceTarget().spaceId).toBe("first");
  // The selected space goes before the stored selection, which still names `first`.
  useSpaceStore.setState({ selectedSpace: project });
  expect(resolveWorkspaceSpaceId()).toBe("project");
});

test("in the projects the project counts, and for what only workspaces can do the one behind it", () => {
  useMainNavStore.getState().setCurrentTab(PROJECTS);
  useSpaceStore.setState({ selectedSpace: first });
  expect(resolveActiveSpaceTarget()).toEqual({ spaceId: "project", isProjectNavActive: true });
  useSpaceListStore.setState({ selectedSpaceId: "workspace:first" });
  expect(resolveWorkspaceSpaceId()).toBe("first");
  // A team is no workspace, so the one to enter takes its place.
  useSpaceListStore.setState({ selectedSpaceId: "team:project" });
  expect(resolveWorkspaceSpaceId()).toBe("second");
});
