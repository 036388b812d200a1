/*
 * Shows one repository's state and lets the person act on its changes. The shared git status
 * supplies the branch and a revision, which makes useGitChanges supply files and groups; these
 * become a tree one level deep, with a folder row for each group. Tree nodes carry little more
 * than ids, so actions, signs and line counts look up the facts behind a node by its path or group
 * key. Pressing a file opens its change, while staging, unstaging and discarding go through
 * useChangeActions, whose dialog is rendered here too.
 */
import { Check, ChevronDown, GitBranch, Minus } from "lucide-react";
import { useMemo } from "react";
import { useTranslation } from "react-i18next";
import type { BranchMeta } from "#protocol/host/git.ts";
import { Button } from "#src/ui/button.tsx";
import { Menu, MenuContent, MenuTrigger } from "#src/ui/menu.tsx";
import { MenuEntries } from "#src/ui/menuEntries.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { useCodeGitStatus } from "./gitStatus.ts";
import type { GitViewProps } from "../pane/gitViews.ts";
import { useBranchMenu } from "./branches/useBranchMenu.tsx";
import { AT_THE_TOP, type GitChangeFile, type GitChangeGroup } from "./changeFiles.ts";
import { ChangesFileTree } from "./changesFileTree.tsx";
import type { ChangesNode } from "./changesTree.ts";
import { canBeDiscarded, canBeEdited } from "./fileStatus.ts";
import { formatGitError } from "./gitErrors.ts";
import { ChangedLineCount } from "./marks.tsx";
import { openChange } from "./openChange.ts";
import { openFileAction, useChangeActions } from "./useGitActions.tsx";
import { useGitChanges } from "./useGitChanges.ts";

/** The branch, how much goes into the next commit, and what has changed by the folders at the top. */
export function GitPanel(props: GitViewProps) {
  const { rootPath, spaceId, tabScopeKey } = props;
  const { t } = useTranslation("kivcode");
  const status = useCodeGitStatus(rootPath, { assumeRepo: true });
  const { branch, branchMeta, changeRevision, isCut, isOutdated } = status;
  // changeRevision is the token because it stays the same when a reading of the status brought
  // nothing new, whereas statusRevision grows with each successful reading.
  const { files, groups, isLoaded, error } = useGitChanges({
    rootPath,
    currentBranch: branch,
    refreshToken: changeRevision,
    mode: "files",
  });
  const actions = useChangeActions(rootPath);
  const { entries, dialogs, refresh } = useBranchMenu({ rootPath, spaceId, tabScopeKey, branch });
  // Files are found by path and groups by key, the same values nodeOf puts into the ids; changing
  // one side alone would leave rows without facts.
  const byPath = useMemo(() => new Map(files.map((file) => [file.path, file])), [files]);
  const byKey = useMemo(() => new Map(groups.map((group) => [group.key, group])), [groups]);
  const topName = t("gitFlow.rootFolder", "（根目录）");
  // Memoized so that the tree gets the same sections as long as neither the groups nor the
  // translated name changes.
  const sections = useMemo(
    () => [{ id: "all" as const, nodes: groups.map((group) => nodeOf(group, topName)) }],
    [groups, topName],
  );
  const factsOf = (node: ChangesNode): GitChangeFile | GitChangeGroup | undefined =>
    node.type === "file" ? byPath.get(node.path) : byKey.get(node.id);
  const filesOf = (node: ChangesNode): readonly GitChangeFile[] => {
    // A node without facts yields no files, so it offers nothing to discard. Only a group has
    // "files", which tells the two kinds apart.
    const facts = factsOf(node);
    if (!facts) return [];
    return "files" in facts ? facts.files : [facts];
  };
  /** The number of files below a folder, with those that aren't listed. */
  const allBelow = (node: ChangesNode) =>
    isCut && node.type === "directory" && node.id !== AT_THE_TOP
      ? [node.id]
      : filesOf(node).map(({ path }) => path);
  // A file staged in part counts on both sides: one with x "M" and y "M" adds 1 to staged and 1 to
  // unstaged.
  const staged = files.filter((file) => file.staged).length;
  // A conflict is neither staged nor unstaged, so it is added here, or it would be missing from
  // both numbers. When the list is cut the count is a lower bound, hence the plus sign.
  const unstagedCount = files.filter((file) => file.unstaged || file.conflict).length;
  const unstaged = isCut ? `${unstagedCount}+` : unstagedCount;

  // Without a branch name the button shows the first seven characters of the head commit. The
  // order of the cases below matters: an error takes the place of the list only when there are no
  // files to show, and loading is checked before emptiness, so that nothing is called committed
  // before the files are known.
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <Menu onOpenChange={(isOpen) => isOpen && void refresh()}>
        <MenuTrigger>
          <Button
            variant="ghost"
            icon={<GitBranch size={14} />}
            className="mx-2 mt-1 shrink-0 justify-start px-2"
          >
            <b className="truncate font-semibold">{branch ?? branchMeta.head?.slice(0, 7)}</b>
            <UpstreamDistance {...branchMeta} />
            <ChevronDown size={14} aria-hidden className="ml-auto text-faint" />
          </Button>
        </MenuTrigger>
        <MenuContent align="start">
          <MenuEntries entries={entries} />
        </MenuContent>
      </Menu>
      <p className="px-4 py-1 pl-8 text-sm text-muted tabular-nums">
        {isOutdated
          ? t("gitFlow.outdated", "Git 状态未能刷新，可能已过时")
          : t("gitFlow.stagedCounts", "已暂存 {{staged}}，未暂存 {{unstaged}}", { staged, unstaged })}
        <OpenOperation {...branchMeta} />
      </p>
      {error && files.length === 0 ? (
        <p className="px-8 py-2 text-danger">{formatGitError(error)}</p>
      ) : !isLoaded ? (
        <Spinner late size={16} className="mx-auto my-4 text-muted" />
      ) : files.length === 0 ? (
        <p className="px-8 py-2 text-muted">{t("gitFlow.clean", "所有更改都已提交")}</p>
      ) : (
        <ChangesFileTree
          aria-label={t("sidebar.gitSection", "Git")}
          sections={sections}
          isSelected={() => false}
          onPress={(node) => node.type === "file" && void openChange(props, node)}
          actionsOf={(node) => {
            const [isStaged, isWhole] = stagingOf(factsOf(node));
            // Conflicts and inner repositories are left out, so discarding a folder covers the
            // rest of its listed files.
            const discarded = filesOf(node)
              .filter(canBeDiscarded)
              .map(({ path }) => path);
            // What is staged as a whole offers no staging or discarding; what is staged in part
            // offers both staging and unstaging. In a cut list a folder is staged by its own path,
            // such as src/, which reaches files that aren't listed. The top group has no such path
            // and hands on its listed files, and discarding too takes listed files only.
            return [
              ...(node.type === "file" && filesOf(node).every(canBeEdited)
                ? [openFileAction(() => void openChange(props, node, { stays: true }))]
                : []),
              ...(isWhole || discarded.length === 0 ? [] : [actions.discard(discarded)]),
              ...(isWhole ? [] : [actions.stage(allBelow(node))]),
              ...(isStaged ? [actions.unstage(allBelow(node))] : []),
            ];
          }}
          signOf={(node) => {
            const [isStaged, isWhole] = stagingOf(factsOf(node));
            if (isWhole) return { label: t("diff.staged", "已暂存"), icon: <Check size={14} aria-hidden /> };
            const label = t("gitFlow.partlyStaged", "部分已暂存");
            return isStaged ? { label, icon: <Minus size={14} aria-hidden /> } : undefined;
          }}
          renderTrailing={(node) => {
            // The zeros stand in when a node has no facts.
            const { added = 0, deleted = 0 } = factsOf(node) ?? {};
            return <ChangedLineCount added={added} deleted={deleted} />;
          }}
          className="flex-1"
        />
      )}
      {actions.dialog}
      {dialogs}
    </div>
  );
}

function nodeOf({ key, files }: GitChangeGroup, topName: string): ChangesNode {
  // Keys of folders end with a slash, so cutting off the key leaves no slash in front: in group
  // src/ the file src/b/x is named b/x. The key of the top group is not part of any path, so names
  // there stay whole.
  const start = key === AT_THE_TOP ? 0 : key.length;
  return {
    type: "directory",
    id: key,
    name: key === AT_THE_TOP ? topName : key,
    children: files.map(({ path, status }) => ({
      type: "file",
      id: path,
      path,
      name: path.slice(start),
      status,
    })),
  };
}

/** Whether any of it goes into the next commit, and whether all of it does. */
function stagingOf(facts: GitChangeFile | GitChangeGroup | undefined): [isStaged: boolean, isWhole: boolean] {
  if (!facts) return [false, false];
  // A group with one staged file and one conflict gives [true, false] and so gets the sign for
  // partly staged.
  if ("files" in facts) return [!facts.noneStaged, facts.allStaged];
  // A file staged in part counts as staged, but not as whole.
  return [facts.staged, facts.staged && !facts.partiallyStaged];
}

function UpstreamDistance({ upstream, ahead, behind }: BranchMeta) {
  const { t } = useTranslation("kivcode");
  // Nothing shows without an upstream or when both are level. Two ahead and one behind reads "↑2
  // ↓1"; a side with 0 is left out.
  if (!upstream || ahead + behind === 0) return null;
  const title = t("gitFlow.distance", "领先 {{upstream}} {{ahead}} 个提交，落后 {{behind}} 个", {
    upstream,
    ahead,
    behind,
  });
  return (
    <span title={title} className="text-sm text-muted tabular-nums">
      {ahead > 0 && `↑${ahead}`}
      {ahead > 0 && behind > 0 && " "}
      {behind > 0 && `↓${behind}`}
    </span>
  );
}

/** What the person has begun in the terminal and not ended. */
function OpenOperation({ state }: BranchMeta) {
  const { t } = useTranslation("kivcode");
  // The Record type makes the compiler demand a text for each state. The empty one for "none" ends
  // the expression below, and React draws nothing for it.
  const texts: Record<BranchMeta["state"], string> = {
    none: "",
    merge: t("gitFlow.state.merge", "合并尚未完成"),
    rebase: t("gitFlow.state.rebase", "变基（rebase）尚未完成"),
    "cherry-pick": t("gitFlow.state.cherryPick", "拣选（cherry-pick）尚未完成"),
    revert: t("gitFlow.state.revert", "还原（revert）尚未完成"),
    bisect: t("gitFlow.state.bisect", "二分查找（bisect）尚未完成"),
  };
  return texts[state] && <span className="block text-warning">{texts[state]}</span>;
}
