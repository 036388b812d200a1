/*
 * Tells the shell how to show a code folder as a tab and how to describe it to agents and chats.
 * The handlers find the folder through `rootOf`, whose answer also serves as the key to the
 * branch, changed files and selected file in the code store. The store is read at each call, so
 * what agents hear is the state of that moment. The pane's code loads on demand.
 */
import { FolderCode } from "lucide-react";
import { createElement } from "react";
import { text } from "#src/bridge/values.ts";
import { fileNameOf, isAbsolutePath, pathBelow } from "#src/services/paths.ts";
import { type ContextTabItem, contextRegistry } from "#src/shell/contextRegistry.ts";
import { useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { late } from "#src/ui/late.ts";
import { registerCodeView } from "../folder/codeView.ts";
import { mayCloseRoot } from "../folder/openInRoots.ts";
import { useKivCodeStore } from "./useKivCodeStore.ts";
import type { SidebarTab } from "./codeSidebarTabs.tsx";

/**
 * Shared by `late` and `prefetch`: the module loads once, so a prefetch spares the later rendering
 * the wait.
 */
const load = () => import("./kivCodePaneHost.tsx");
const KivCodePaneHost = late(load);

/** How many letters agents may hear in one field. */
const MOST_LETTERS = 500;

/** Repositories show as places for code, in the tab of their folder and in one of their own. */
export function registerCodeTabs(): void {
  registerCodeView(() => import("./codePane.tsx"));
  contextRegistry.register({
    type: "kivcode",
    appId: "kivcode",
    persistOnly: true,
    keepAlive: true,
    transientMeta: ["initialSidebarTab", "reveal_path"],
    prefetch: load,
    // A space named in the tab's own `meta` wins over the one the tab is shown in. A tab that
    // opens on "git" also lets the pane assume a repository.
    renderPane(tab, { spaceId, tabScopeKey, isPaneActive }) {
      const initialSidebarTab = sidebarTabOf(tab);
      return createElement(KivCodePaneHost, {
        rootPath: rootOf(tab),
        spaceId: text(tab.meta?.["spaceId"]) ?? spaceId,
        tabScopeKey,
        contextTabKey: tab.tabKey,
        resourceId: tab.id,
        revealPath: text(tab.meta?.["reveal_path"]),
        initialSidebarTab,
        assumeGitRepo: initialSidebarTab === "git",
        isPaneActive,
      });
    },
    // Uses `||` and not `??`, so an empty title or file name falls through to the next choice.
    getTabLabel: (tab) => tab.title || fileNameOf(rootOf(tab) ?? "") || "Norvane Code",
    getTabIcon: () => createElement(FolderCode),
    holds: (tab, { type, id }) => type === "file" && pathBelow(rootOf(tab) ?? "", id) !== undefined,
    appMeta: {
      idField: "current_code_project_path",
      // Leaves out fields that have no value instead of sending them empty. Without a known git
      // context only the root path remains, and without a root the result is an empty object.
      resolve(tab) {
        const rootPath = rootOf(tab);
        const { branch, changedFiles = [], selectedFile } = contextOf(rootPath) ?? {};
        return {
          ...(rootPath && { current_code_project_path: rootPath }),
          ...(branch && { current_git_branch: branch }),
          ...(changedFiles.length > 0 && {
            current_git_changed_files: joinedWithin(changedFiles, MOST_LETTERS),
          }),
          ...(selectedFile && { current_code_file: selectedFile }),
        };
      },
    },
    attachToChat: {
      refType: "code_file",
      // Refers to the selected file, or to the folder itself while none is selected. The label
      // names the tab or folder in both cases.
      buildRef(tab) {
        const rootPath = rootOf(tab);
        if (!rootPath) return undefined;
        const filePath = contextOf(rootPath)?.selectedFile ?? rootPath;
        const label = tab.title || fileNameOf(rootPath) || "Norvane Code";
        return { resourceId: filePath, label, meta: { filePath, rootPath } };
      },
    },
    beforeClose: (tab, { tabScopeKey }) => mayCloseRoot(tabScopeKey, rootOf(tab) ?? ""),
  });
}

const contextOf = (rootPath: string | undefined) =>
  rootPath ? useKivCodeStore.getState().gitContextByPath[rootPath] : undefined;

/** A tab that was opened by its id alone knows its folder from its like, or from the id. */
function rootOf({ tabKey, id, meta }: ContextTabItem): string | undefined {
  const { scopes } = useSpaceContextTabsStore.getState();
  // Looks through the tabs of every scope for the same `tabKey`; an item without a path adds
  // nothing, because `flatMap` drops the empty array. It is a function so that the search runs
  // only when the tab's own `meta` has no path.
  const known = () => Object.values(scopes).flatMap(({ items }) => text(items[tabKey]?.meta?.["path"]) ?? []);
  return text(meta?.["path"]) ?? known()[0] ?? (isAbsolutePath(id) ? id : undefined);
}

function sidebarTabOf({ meta }: ContextTabItem): SidebarTab | undefined {
  // `meta` can hold anything, so an unknown value becomes undefined instead of reaching the pane.
  const tab = meta?.["initialSidebarTab"];
  return tab === "git" || tab === "files" || tab === "search" ? tab : undefined;
}

/** Names joined into one text, as many whole ones as there is room for. */
function joinedWithin(names: readonly string[], length: number): string {
  let joined = "";
  for (const name of names) {
    // The separator counts too. With room for 6, "ab", "cd" and "efg" give "ab, cd", which is
    // exactly 6; the third would make it 11. The first name that doesn't fit ends the list, even
    // if a shorter one follows, and a first name that is too long leaves it empty.
    const next = joined ? `${joined}, ${name}` : name;
    if (next.length > length) break;
    joined = next;
  }
  return joined;
}
