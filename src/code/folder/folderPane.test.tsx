/*
 * Renders the folder pane against a faked window.Norvane and checks what it settles on: the code
 * view, the plain tree, or a notice with a button. Each test first sets what the fakes answer,
 * then calls show with the props that matter to it. The fakes, the registered code view and the
 * folder store outlive a test, so all are set anew before each one.
 */
import { cleanup, render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { beforeEach, expect, test, vi } from "vitest";
import { useContextFolderStore } from "../useContextFolderStore.ts";
import { type CodeViewProps, registerCodeView } from "./codeView.ts";
import KivFolderPane, { type KivFolderPaneProps } from "./folderPane.tsx";

const pathExists = vi.fn();
const isGitRepo = vi.fn();
const appendSessionAllowedPath = vi.fn();

/**
 * Stands in for the real code view: its text proves which path arrived, and a click switches git
 * off as the real switch would.
 */
function CodeView({ rootPath, gitFlowSwitch }: CodeViewProps) {
  return <button onClick={() => gitFlowSwitch?.onChange(false)}>code of {rootPath}</button>;
}

// The cleanup returned at the end is run by vitest after each test and unmounts what was rendered.
beforeEach(() => {
  for (const level of ["warn", "error"] as const)
    vi.spyOn(console, level).mockImplementation(() => undefined);
  // By default the folder exists and is a repository; tests override only what differs. mockReset
  // also clears the counted calls, on which the test of refused access relies.
  pathExists.mockReset().mockResolvedValue({ success: true, exists: true, isDirectory: true });
  isGitRepo.mockReset().mockResolvedValue({ success: true, isRepo: true });
  appendSessionAllowedPath.mockReset();
  const readDir = async () => ({ success: true as const, entries: [] });
  window.Norvane = {
    fileSystem: { pathExists, readDir },
    git: { isGitRepo },
    workspace: { appendSessionAllowedPath },
  };
  registerCodeView(async () => ({ default: CodeView }));
  // true replaces the whole state instead of merging, so nothing that an earlier test stored stays
  // behind.
  useContextFolderStore.setState(useContextFolderStore.getInitialState(), true);
  return cleanup;
});

/**
 * The root path ends in a slash on purpose: the tests expect "/work/shop", so they also check that
 * the pane trims it.
 */
const show = (props: Partial<KivFolderPaneProps> = {}) =>
  render(
    <KivFolderPane
      rootPath="/work/shop/"
      kind="user"
      title="shop"
      revealPath={undefined}
      shownFile={undefined}
      onShowFile={() => undefined}
      preferredView={undefined}
      spaceId="s1"
      resourceId="s1::/work/shop"
      contextScopeKey="s1"
      contextTabKey="kivfolder:s1::/work/shop"
      isPaneActive
      {...props}
    />,
  );

test("a repository shows as code until its person wants its files alone, and again when they switch back", async () => {
  show();
  await userEvent.click(await screen.findByText("code of /work/shop"));
  const gitFlow = await screen.findByRole("switch");
  expect(screen.getByRole("tree")).toBeTruthy();
  await userEvent.click(gitFlow);
  expect(await screen.findByText("code of /work/shop")).toBeTruthy();
});

// Each row holds the words for the title, the props and whether git finds a repository. The first
// row has one and still shows the tree, because preferredView decides.
test.each([
  ["one that wants to be a folder", { preferredView: "folder" }, true],
  ["one without a repository", {}, false],
] as const)("%s shows its files, and no switch", async (_, props, isRepo) => {
  isGitRepo.mockResolvedValue({ success: true, isRepo });
  show(props);
  expect(await screen.findByRole("tree")).toBeTruthy();
  // Checked only after the tree has appeared; before that, a missing switch would prove nothing.
  expect(screen.queryByRole("switch")).toBeNull();
});

test("nothing reads a folder that its person hasn't opened, and only they are asked again", async () => {
  pathExists.mockResolvedValue({ success: false, exists: false, isDirectory: false });
  appendSessionAllowedPath.mockResolvedValue({ success: false });
  show();
  await userEvent.click(await screen.findByRole("button", { name: "重试" }));
  // The second call follows the click a little later, hence the wait.
  await vi.waitFor(() => expect(appendSessionAllowedPath).toHaveBeenCalledTimes(2));
  expect(appendSessionAllowedPath).toHaveBeenLastCalledWith({ spaceId: "s1", path: "/work/shop" });
  expect(isGitRepo).not.toHaveBeenCalled();
});

test("a folder that has gone can be chosen anew where its person or their workspace chose it", async () => {
  pathExists.mockResolvedValue({ success: true, exists: false, isDirectory: false });
  show();
  expect(await screen.findByText("/work/shop")).toBeTruthy();
  expect(screen.queryByRole("button", { name: "重新选择…" })).toBeNull();
  // Without this the first pane would still be on the page beside the second. Only the resourceId
  // differs between the two, so its "user::" start is what brings the button.
  cleanup();
  show({ resourceId: "user::s1::/work/shop" });
  expect(await screen.findByRole("button", { name: "重新选择…" })).toBeTruthy();
});
