/*
 * Checks what the suggestion bar offers and what a press does to the composer's text. The stores
 * are the real ones and are filled directly; only the host's file system is replaced, through
 * window.Norvane. The second test renders twice, first with an open file and then with an empty
 * folder.
 */
import { fireEvent, render, screen, waitFor } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { changeComposer, composerContent } from "#src/chat/runtime/composerState.ts";
import { loadTexts } from "#src/services/i18n.ts";
import { useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { type SpaceRecord, useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { StarterSuggestionBar } from "./starterSuggestionBar.tsx";

const SCOPE = "draft:ideas";
const text = () => composerContent(SCOPE).text;
const titles = () => screen.getAllByRole("button").map(({ textContent }) => textContent);

afterEach(() => {
  // The host is global, so one left behind would reach the next test.
  delete window.Norvane;
});

test("another idea replaces one that nobody has touched, and never the person's own words", () => {
  render(<StarterSuggestionBar scopeKey={SCOPE} spaceId="s" />);
  const [first, second] = screen.getAllByRole("button");
  fireEvent.click(first!);
  const idea = text();
  fireEvent.click(second!);
  expect(text()).not.toContain(idea);
  const other = text();

  changeComposer(SCOPE, { text: `${other} By Friday.` });
  fireEvent.click(first!);
  expect(text()).toBe(`${other} By Friday.\n\n${idea}`);
});

test("ideas fit what is there: the open file first, and in an empty folder the way to one's own", async () => {
  await loadTexts(["chat"]);
  useSpaceContextTabsStore
    .getState()
    .openResourceTab(SCOPE, { type: "file", id: "/home/ada/offer.md", title: "offer.md" });
  // One idea about the file and the three general ones make exactly the four that are shown.
  const { unmount } = render(<StarterSuggestionBar scopeKey={SCOPE} spaceId="s" />);
  expect(titles()).toEqual([
    "总结「offer.md」",
    expect.any(String),
    expect.any(String),
    "找出测试失败的原因并修复",
  ]);
  // Without this, the buttons of both renders would be found together.
  unmount();
  useSpaceContextTabsStore.getState().clearSpaceTabs(SCOPE);

  window.Norvane = {
    fileSystem: {
      pathExists: async () => ({
        success: true,
        exists: true,
        isDirectory: true,
        isFile: false,
        isEmpty: true,
      }),
    },
  };
  useSpaceStore.setState({ spaces: [{ id: "s", type: "workspace", working_dir: "/new" } as SpaceRecord] });
  render(<StarterSuggestionBar scopeKey={SCOPE} spaceId="s" />);
  // The folder is examined asynchronously, so the row for opening one appears only after the first
  // render.
  await waitFor(() => expect(titles()[0]).toBe("打开文件夹…"));
  expect(titles()).not.toContain("找出测试失败的原因并修复");
});
