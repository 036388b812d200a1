/*
 * Joins the files, git and search of one folder with its open editors, and keeps them in step
 * through the workspace session in the store. Files chosen in the sidebar, in the quick open
 * dialog or elsewhere all go through `show`, which changes the session and remembers in `latest`
 * how the file is to be seen. `EditorArea` draws that session and sends its changes back under the
 * same key. Where the pane is too narrow for both, one flag decides whether the files or the
 * editors are in sight. Two hooks at the end follow requests from outside and keep previews that
 * have been written in.
 */
import { FileSearch, Search } from "lucide-react";
import { Activity, useCallback, useEffect, useEffectEvent, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import type { TextRequest } from "#src/files/textEditor.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { useShortcut } from "#src/ui/shortcuts.ts";
import { useOpenFiles } from "../documents/openFiles.ts";
import type { CodeViewProps } from "../folder/codeView.ts";
import { WorkdirPaneShell } from "../folder/workdirPaneShell.tsx";
import { useCodeGitStatus } from "../git/gitStatus.ts";
import { QuickOpenDialog } from "../quickOpen/quickOpenDialog.tsx";
import {
  getKivCodeWorkspaceSessionKey,
  normalizeKivCodeRootKey,
  readWorkspaceSession,
  useKivCodeStore,
} from "./useKivCodeStore.ts";
import { KeywordSearchPanel, type SearchRequest } from "../search/keywordSearchPanel.tsx";
import { LONGEST_SOUGHT } from "../search/searchTypes.ts";
import { CodeSidebarTabs, type SidebarTab } from "./codeSidebarTabs.tsx";
import { EditorArea, type FileRequest } from "./editorArea.tsx";
import { FilesTab } from "./filesTab.tsx";
import { gitViews, type OpenFileHow } from "./gitViews.ts";
import { lookAtFile, openFile, shownFile } from "./session.ts";
import { showCodePane } from "./shownPanes.ts";

export interface CodePaneProps extends Omit<CodeViewProps, "assumeGitRepo"> {
  /**
   * Declared anew, so that a caller has to decide it: it goes straight to the git status as
   * `assumeRepo`.
   */
  assumeGitRepo: boolean;
  /**
   * Counts for the first render only; afterwards the tab is the state of the pane.
   */
  initialSidebarTab?: SidebarTab | undefined;
}

/** The width below which the files or the editors have room, not both. */
const LEAST_FOR_BOTH_PX = 640;
/** The agent hears of so many. */
const MOST_CHANGED_FILES = 50;

/** A folder to write code in: its files, what git says of them and a search on the left, the open ones beside. */
export default function CodePane({
  rootPath,
  spaceId,
  tabScopeKey,
  isPaneActive,
  gitFlowSwitch,
  revealPath,
  assumeGitRepo,
  initialSidebarTab = "files",
  onLost,
}: CodePaneProps) {
  const { t } = useTranslation("kivcode");
  // Scope and folder together choose the session. Reading and changing must use this same key, or
  // the pane would draw one session and change another.
  const key = getKivCodeWorkspaceSessionKey(tabScopeKey, rootPath);
  const session = useKivCodeStore((state) => readWorkspaceSession(state, key));
  const change = useKivCodeStore((state) => state.changeWorkspaceSession);
  const git = useCodeGitStatus(rootPath, { assumeRepo: assumeGitRepo });
  const [tab, setTab] = useState<SidebarTab>(initialSidebarTab);
  const [searchRequest, setSearchRequest] = useState<SearchRequest | null>(null);
  // Only the last request is kept. `EditorArea` hands it to the active group, and only while that
  // group shows the same path.
  const [latest, setLatest] = useState<FileRequest | null>(null);
  const [isFinding, setFinding] = useState(false);
  const [isNarrow, setNarrow] = useState(false);
  const [areFilesInFront, setFilesInFront] = useState(true);
  // Falsy without an active group or without a file in it, which is why it is turned into `null`
  // or `undefined` where it is handed on.
  const active = session.activeGroupId && shownFile(session, session.activeGroupId);

  const pane = useRef<HTMLElement>(null);
  // By default a file is only looked at; `stays` opens it for good. `how` is spread after
  // `takesFocus`, so a caller that names it wins over the guess made here.
  const show = useCallback(
    (path: string, { stays = false, ...how }: OpenFileHow & Omit<TextRequest, "key"> = {}) => {
      // Without effect on what shows in a wide pane, where both parts are in sight, but
      // remembered: if the pane gets narrow later, the editors are in front.
      setFilesInFront(false);
      // the list in which somebody chose it makes room for the file
      const takesFocus = isNarrow && pane.current?.contains(document.activeElement);
      // A new key each time tells two requests for the same path and line apart, so that a second
      // press is not taken for the first.
      setLatest({ path, request: { takesFocus, ...how, key: crypto.randomUUID() } });
      change(key, (now) => (stays ? openFile : lookAtFile)(now, path));
    },
    [change, key, isNarrow],
  );

  // A ref callback that returns its own cleanup. It has no dependencies and so keeps its identity;
  // otherwise React would detach it and observe the element anew after each render.
  const measure = useCallback((element: HTMLElement | null) => {
    pane.current = element;
    if (!element) return undefined;
    const observer = new ResizeObserver(() => {
      // out of sight it has no width
      if (element.clientWidth > 0) setNarrow(element.clientWidth < LEAST_FOR_BOTH_PX);
    });
    // The observer also reports the size it finds at the start, so `isNarrow` is set without
    // anybody resizing: at 639 pixels it is true, at 640 false.
    observer.observe(element);
    return () => observer.disconnect();
  }, []);

  useShortcut({
    id: "code.quickOpen",
    keys: "Mod+P",
    label: () => t("quickOpen.placeholder", "按名称查找文件"),
    icon: <FileSearch />,
    run: () => setFinding(true),
    isEnabled: () => isPaneActive,
  });
  useShortcut({
    id: "code.search",
    keys: "Mod+Shift+F",
    label: () => t("keywordSearch.label", "在文件中搜索"),
    icon: <Search />,
    // The words are read while the keyboard is still in the editor, as the state set here takes
    // effect only after `run`. The request is a new object even for the same words, so a repeated
    // shortcut can be told from a mere render.
    run() {
      setTab("search");
      setFilesInFront(true);
      setSearchRequest({ words: selectedWords() });
    },
    isEnabled: () => isPaneActive,
  });

  useFilesOfOthers(rootPath, tabScopeKey, show);
  useKeptPreviews(key);
  const { branch, gitStatus } = git;
  useEffect(() => {
    // Tells the store what the pane knows, again whenever one of the four values changes. Of 60
    // changed files the first 50 in the order of the map go along.
    useKivCodeStore.getState().setGitContext(rootPath, {
      branch: branch ?? undefined,
      changedFiles: [...gitStatus.keys()].slice(0, MOST_CHANGED_FILES),
      selectedFile: active || undefined,
    });
  }, [rootPath, branch, gitStatus, active]);

  const views = gitViews();
  // In a narrow pane exactly one of the sidebar and the editors shows, as `contentVisible` below
  // is the opposite of this there. In a wide one both do, whatever `areFilesInFront` says.
  const isSidebarShown = !isNarrow || areFilesInFront;
  const viewProps = { rootPath, spaceId, tabScopeKey, onOpenFile: show };
  return (
    <WorkdirPaneShell
      ref={measure}
      header={null}
      isSidebarShown={isSidebarShown}
      contentVisible={!(isNarrow && areFilesInFront)}
      sidebar={
        <CodeSidebarTabs
          value={tab}
          onChange={setTab}
          // who goes there wants to write
          onPress={(pressed) => pressed === "search" && setSearchRequest({ words: "" })}
          files={
            <FilesTab
              {...viewProps}
              sessionKey={key}
              shownFile={active || null}
              git={git}
              ChangedFiles={git.isGitRepo ? views?.ChangedFiles : undefined}
              revealPath={revealPath}
              gitFlowSwitch={gitFlowSwitch}
              onFind={() => setFinding(true)}
              onLost={onLost}
            />
          }
          git={
            views &&
            git.isGitRepo && (
              // out of sight it asks git for nothing
              <Activity mode={tab === "git" ? "visible" : "hidden"}>
                {/* its code comes later than the rest, which stays in sight meanwhile */}
                <LateParts fallback={<Spinner late size={16} className="m-auto text-muted" />}>
                  <views.GitPanel {...viewProps} />
                </LateParts>
              </Activity>
            )
          }
          search={<KeywordSearchPanel rootPath={rootPath} request={searchRequest} onOpen={show} />}
        />
      }
    >
      <EditorArea
        {...{ rootPath, spaceId, tabScopeKey, isPaneActive, session, latest }}
        onChange={(update) => change(key, update)}
        onShowFiles={isNarrow ? () => setFilesInFront(true) : undefined}
      />
      <QuickOpenDialog
        open={isFinding}
        rootPath={rootPath}
        recentFiles={recentFiles(session)}
        onSelect={(path) => show(path, { stays: true, takesFocus: true })}
        onClose={() => setFinding(false)}
      />
    </WorkdirPaneShell>
  );
}

/** The words selected in the editor where the keyboard is; a field holds one line of them. */
function selectedWords(): string {
  // Outside an editor, and for a selection too long or of several lines, there are no words. A
  // long one is dropped whole, not cut; one of exactly `LONGEST_SOUGHT` characters still passes.
  const words = document.activeElement?.closest(".cm-content") ? String(getSelection()) : "";
  return words.length <= LONGEST_SOUGHT && !words.includes("\n") ? words : "";
}

/** The files used lately. Those that are open stand behind those that aren't: people see their tabs anyway. */
const recentFiles = ({ recentlyClosedFiles, groupsById }: ReturnType<typeof readWorkspaceSession>) => [
  ...new Set([...recentlyClosedFiles, ...Object.values(groupsById).flatMap(({ openFiles }) => openFiles)]),
];

/** A press on a file in a conversation, or elsewhere, leads here while the pane is in sight. */
function useFilesOfOthers(
  rootPath: string,
  tabScopeKey: string,
  show: (path: string, how: Omit<TextRequest, "key">) => void,
): void {
  // What `showCodePane` returns becomes the cleanup of the effect, so it belongs to this folder
  // and scope and ends with them.
  useEffect(() => showCodePane({ rootPath, tabScopeKey }), [rootPath, tabScopeKey]);
  const rootKey = normalizeKivCodeRootKey(rootPath);
  const pending = useKivCodeStore(({ pendingReveals }) => pendingReveals[rootKey]);
  // `show` changes with the width of the pane. As an effect event it is up to date when called,
  // yet a change of it doesn't run the effect below again.
  const follow = useEffectEvent(show);
  useEffect(() => {
    if (!pending) return;
    // Taken before it is followed, so that opening the file doesn't meet the same request again.
    // No `stays` goes along, so the file opens as one that is only looked at.
    useKivCodeStore.getState().takePendingReveal(rootPath);
    follow(pending.filePath, { line: pending.line, endLine: pending.endLine });
  }, [pending, rootPath]);
}

/** Keeps a file open that somebody only looked at, once they write in it. */
function useKeptPreviews(key: string): void {
  useEffect(
    () =>
      useOpenFiles.subscribe(({ byPath }) => {
        // Runs after each change of the open files, long after the render that subscribed, so the
        // session is read from the store at that moment. Each group is checked by itself, as each
        // may have a preview of its own.
        const { previewFilesByGroup } = readWorkspaceSession(useKivCodeStore.getState(), key);
        for (const [groupId, path] of Object.entries(previewFilesByGroup))
          if (byPath[path]?.document?.isUnsaved)
            useKivCodeStore.getState().changeWorkspaceSession(key, (now) => openFile(now, path, groupId));
      }),
    [key],
  );
}
