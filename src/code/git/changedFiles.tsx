/*
 * Lists the uncommitted changes of one folder as a tree with two sections, staged and unstaged.
 * The status maps are turned into trees in a memo and the trees into sections; apart from that,
 * the component holds only the selection. A press goes through reduceChangeSelection, and a row's
 * actions read the result to decide which paths they get. Staging, unstaging and discarding come
 * from useChangeActions, whose dialog is rendered here along with the tree.
 */
import { useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import { useCodeGitStatus } from "./gitStatus.ts";
import type { GitViewProps, OpenFileHow } from "../pane/gitViews.ts";
import { ChangesFileTree, type ChangesTreeSection } from "./changesFileTree.tsx";
import { changeKey, type ChangeSection, NOTHING_SELECTED, reduceChangeSelection } from "./changeSelection.ts";
import { buildChangesTree, type ChangesNode, relativePath } from "./changesTree.ts";
import { canBeDiscarded, canBeEdited, type StatusLetter } from "./fileStatus.ts";
import { openChange } from "./openChange.ts";
import { openFileAction, useChangeActions } from "./useGitActions.tsx";

/** What has changed: what goes into the next commit first, then the rest. */
export function ChangedFiles(props: GitViewProps) {
  const { rootPath } = props;
  const { t } = useTranslation("kivcode");
  const status = useCodeGitStatus(rootPath, { assumeRepo: true });
  const { gitStatus, stagedStatus, unstagedStatus, repositories, isCut, isOutdated } = status;
  const [selection, setSelection] = useState(NOTHING_SELECTED);
  const { stage, unstage, discard, dialog } = useChangeActions(rootPath);

  const trees = useMemo(() => {
    const treeOf = (entries: Iterable<[string, StatusLetter]>) =>
      buildChangesTree(
        rootPath,
        Array.from(entries, ([path, status]) => ({ path, status })),
      );
    // whoever has solved a conflict stages the file
    const conflicts = [...gitStatus].filter(([path]) => !stagedStatus.has(path) && !unstagedStatus.has(path));
    // Conflicts come first, with the letter "U" whatever gitStatus holds for them. With a, b and c
    // in gitStatus, a staged and b unstaged, c is the conflict and unstagedCount is 1 + 1 = 2. A
    // path in both maps stands in both trees and counts in each.
    return {
      staged: treeOf(stagedStatus),
      unstaged: treeOf([
        ...conflicts.map(([path]): [string, StatusLetter] => [path, "U"]),
        ...unstagedStatus,
      ]),
      unstagedCount: conflicts.length + unstagedStatus.size,
    };
  }, [rootPath, gitStatus, stagedStatus, unstagedStatus]);
  // The section actions pass "." and not the listed paths, so they don't depend on a list that may
  // be cut.
  const sections: ChangesTreeSection<ChangeSection>[] = [
    {
      id: "staged",
      label: t("diff.staged", "已暂存"),
      count: stagedStatus.size,
      nodes: trees.staged,
      actions: [unstage(["."])],
    },
    {
      id: "unstaged",
      label: t("changes.unstaged", "更改"),
      count: trees.unstagedCount,
      nodes: trees.unstaged,
      actions: [stage(["."])],
    },
  ];

  const pathOf = (node: ChangesNode) => relativePath(rootPath, node.id);
  /** The files that an action means: the node alone, or all that is selected with it. */
  const meantBy = (node: ChangesNode, section: ChangeSection): string[] => {
    const { selectedKeys } = selection;
    // An action on a row outside the selection leaves the selection alone and takes just that row.
    if (!selectedKeys.has(changeKey(section, node.id))) return [pathOf(node)];
    // This relies on changeKey putting the section before the path: with an empty path it is the
    // start of each key in that section. Keys selected in the other section are dropped below.
    const start = changeKey(section, "");
    return [...selectedKeys].flatMap((key) =>
      key.startsWith(start) ? relativePath(rootPath, key.slice(start.length)) : [],
    );
  };
  const open = (node: ChangesNode, how?: OpenFileHow) =>
    node.type === "file" && void openChange(props, { path: pathOf(node), status: node.status }, how);
  if (gitStatus.size === 0)
    return (
      <p className="px-4 py-2 text-muted">
        {isOutdated
          ? t("gitFlow.outdated", "Git 状态未能刷新，可能已过时")
          : t("gitFlow.clean", "所有更改都已提交")}
      </p>
    );
  // At least one section is left here: a path in gitStatus is staged, unstaged or counted as a
  // conflict.
  return (
    <>
      <ChangesFileTree
        aria-label={t("changes.title", "更改的文件")}
        sections={sections.filter(({ count }) => count! > 0)}
        isSelected={(node, section) => selection.selectedKeys.has(changeKey(section, node.id))}
        onPress={(node, section, mode, orderedPaths) => {
          setSelection((before) =>
            reduceChangeSelection(before, { mode, section, path: node.id, orderedPaths }),
          );
          // Other modes only change the selection, so gathering several files doesn't open each of
          // them.
          if (mode === "replace") open(node);
        }}
        actionsOf={(node, section) => {
          const paths = meantBy(node, section);
          const file = node.type === "file" && { ...node, isRepository: repositories.has(node.id) };
          return [
            ...(file && canBeEdited(file) ? [openFileAction(() => open(node, { stays: true }))] : []),
            ...(section === "unstaged" && (!file || canBeDiscarded(file)) ? [discard(paths)] : []),
            section === "unstaged" ? stage(paths) : unstage(paths),
          ];
        }}
        className="flex-1"
      />
      {isCut && (
        <p className="px-4 py-2 text-sm text-muted">{t("changes.cut", "更改太多，只列出了一部分")}</p>
      )}
      {dialog}
    </>
  );
}
