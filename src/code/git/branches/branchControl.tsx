/*
 * Shows the branch and the count of changed lines for one folder as a button, and nothing at all
 * where there is no git repository. The git status drives what is drawn, while the menu hook
 * supplies entries and dialogs and reads its lists anew each time the menu opens. The dialogs
 * stand beside the menu, not in it, so they don't depend on its content being mounted.
 */
import { GitBranch } from "lucide-react";
import { useEffect } from "react";
import { useTranslation } from "react-i18next";
import { hydrateShownCodeRoots } from "#src/chat/runtime/sessionCodeRoots.ts";
import { labelled } from "#src/services/phrases.ts";
import { Button } from "#src/ui/button.tsx";
import { Menu, MenuContent, MenuTrigger } from "#src/ui/menu.tsx";
import { MenuEntries } from "#src/ui/menuEntries.tsx";
import { useCodeGitStatus } from "../gitStatus.ts";
import { ChangedLineCount } from "../marks.tsx";
import { useBranchMenu } from "./useBranchMenu.tsx";

export interface BranchControlProps {
  rootPath: string;
  spaceId: string | null;
  tabScopeKey: string;
}

/** Branch and changes of the folder in which a conversation works; pressed, it leads to all about them. */
export default function BranchControl(props: BranchControlProps) {
  const { t } = useTranslation("context");
  const { isGitRepo, branch, branchMeta, diffStat, isOutdated } = useCodeGitStatus(props.rootPath);
  // Runs when the flag changes, not at every render, so one outdated state asks for the code roots
  // once.
  useEffect(() => {
    // the worktree may have gone, and with it the place where the agent works
    if (isOutdated) void hydrateShownCodeRoots();
  }, [isOutdated]);
  // Must stay above the early return, as React needs the same hooks in the same order at each
  // render.
  const { entries, dialogs, refresh } = useBranchMenu({ ...props, branch });
  if (!isGitRepo) return null;
  // With a detached head there is no branch, so the first seven characters of the commit stand in:
  // "3f2a9c1d8e" shows as "3f2a9c1".
  const name = branch ?? branchMeta.head?.slice(0, 7) ?? "";
  return (
    <>
      <Menu onOpenChange={(isOpen) => isOpen && void refresh()}>
        <MenuTrigger>
          <Button
            variant="quiet"
            size="small"
            icon={<GitBranch size={14} />}
            title={t("codeWorkspace.control", "分支、worktree 和更改")}
            aria-label={labelled(t("codeWorkspace.control", "分支、worktree 和更改"), name)}
            className="shrink-0 px-2"
          >
            <span className="max-w-40 truncate @max-[36rem]/strip:max-w-24 @max-[24rem]/strip:hidden">
              {name}
            </span>
            {diffStat && (
              <ChangedLineCount
                added={diffStat.insertions}
                deleted={diffStat.deletions}
                className="@max-[36rem]/strip:hidden"
              />
            )}
          </Button>
        </MenuTrigger>
        <MenuContent align="end">
          <MenuEntries entries={entries} />
        </MenuContent>
      </Menu>
      {dialogs}
    </>
  );
}
