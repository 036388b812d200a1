/*
 * Draws the line above a conversation, with its title, workspace, automation run, sharing button
 * and menu. The session and its workspace are read from their stores by id, and parts whose data
 * isn't there are left out. Renaming starts from the menu, which gets a callback that turns the
 * heading into an input; saving goes to the server through renameSession. The workspace name
 * becomes a button only if a folder is known for it.
 */
import { Folder, Timer } from "lucide-react";
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import type { TrackerRunMark } from "#protocol/api/chat.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { openWorkFolder, useRemoteFolder } from "#src/opening/remoteFolder.ts";
import { resolveSpaceTabScopeKey } from "#src/opening/tabScopes.ts";
import { useWorkFolder } from "#src/opening/workFolder.ts";
import { failureText } from "#src/services/failureText.ts";
import { automationCommands } from "#src/shell/automationCommands.ts";
import { type SpaceRecord, useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { Button } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { useInlineEdit } from "#src/ui/inlineEdit.tsx";
import { MoreMenu } from "#src/ui/moreMenu.tsx";
import { OverflowTooltipText } from "#src/ui/overflowText.tsx";
import { toast } from "#src/ui/toast.tsx";
import { renameSession } from "./sessionActions.ts";
import { useSessionMenu } from "./list/sessionMenu.tsx";
import { SharingButton } from "./share/sharingButton.tsx";

export interface ChatSessionHeaderBarProps {
  sessionId: string;
  /** What stands at the right end, where the line above a new task has it, too. */
  actions?: ReactNode;
}

/** The line above a conversation: its name, where its agent works, and what people do with it. */
export function ChatSessionHeaderBar({ sessionId, actions }: ChatSessionHeaderBarProps) {
  const { t } = useTranslation("chat");
  // May be undefined. The title then falls back to the name of a new task, and the sharing button
  // and the menu are missing.
  const session = useChatStore((state) => state.getSessionById(sessionId));
  // The session's workspace_id goes before its space_id; the latter counts only where the former
  // is null or undefined.
  const workspace = useSpaceStore((state) =>
    state.spaces.find(({ id }) => id === (session?.workspace_id ?? session?.space_id)),
  );
  const edit = useInlineEdit();
  const title = session?.title || t("panel.newChat", "新任务");
  // Editing starts with the title as shown, so for an untitled session that is the fallback text.
  const rename = () => edit.start(title, sessionId);
  const entries = useSessionMenu(session, rename);
  // The failure is shown here and thrown again, so the inline edit that called it learns that the
  // name wasn't saved.
  const save = (name: string) =>
    renameSession(sessionId, name).catch((error) => {
      toast.error(failureText(error, t("session.renameFailed", "重命名失败，请重试")));
      throw error;
    });

  return (
    <header className="flex h-10 shrink-0 items-center gap-1 border-b border-border pr-2 pl-5">
      {edit.state ? (
        <input
          {...edit.getInputProps(save)}
          aria-label={t("session.renameInputLabel", "对话名称")}
          maxLength={500}
          className="h-7 min-w-0 flex-1 rounded-control border border-ring bg-control px-2 text-lg font-semibold outline-none"
        />
      ) : (
        <h1 className="mr-1 min-w-0 text-lg font-semibold">
          <OverflowTooltipText text={title} />
        </h1>
      )}
      {workspace && <WorkspaceName workspace={workspace} sessionId={sessionId} />}
      {session?.tracker_run && <AutomationLink run={session.tracker_run} />}
      <span className="flex-1" />
      {session && <SharingButton session={session} />}
      {session && <MoreMenu label={t("sessionMenu.more", "更多操作")} entries={entries} />}
      {actions}
    </header>
  );
}

/** The conversation is one of its runs, and stands in no list of tasks. */
function AutomationLink({ run }: { run: TrackerRunMark }) {
  const { t } = useTranslation("chat");
  // Without automation commands the optional call makes a click do nothing.
  return (
    <Button
      variant="quiet"
      size="small"
      icon={<Timer size={14} aria-hidden />}
      title={t("trackerRun.viewTracker", "查看自动化任务")}
      onClick={() => automationCommands()?.open(run.tracker_id)}
      className="text-sm"
    >
      {t("trackerRun.runNumber", "第 {{idx}} 次执行", { idx: run.run_index })}
    </Button>
  );
}

/**
 * Names of up to 8 UTF-16 units keep their full width. From 9 on they may shrink, with a factor of
 * 3, so they give way sooner than neighbours of the same width with the default factor of 1.
 */
const SHORT_NAME = 8;

/** Leads to the folder in which the agent works. */
function WorkspaceName({ workspace, sessionId }: { workspace: SpaceRecord; sessionId: string }) {
  const { id, name, working_dir } = workspace;
  // The same key serves to look the folder up and to open it, so both concern the same tabs.
  const tabScopeKey = resolveSpaceTabScopeKey(id, sessionId);
  // Called on its own line although it is only the fallback: behind the ?? below, this hook would
  // be skipped whenever a work folder exists, and React needs the same hooks on each render.
  const remoteFolder = useRemoteFolder(id);
  const folder = useWorkFolder(id, tabScopeKey) ?? remoteFolder;
  // Shared by both forms below, so the name looks alike whether or not it can be clicked.
  const content = (
    <>
      <Folder size={14} aria-hidden className="shrink-0" />
      <span className="truncate">{name}</span>
    </>
  );
  // of a short one nothing would be left
  const place = cx("gap-1.5 px-2 text-sm", name.length > SHORT_NAME ? "min-w-0 shrink-[3]" : "shrink-0");
  // Without a folder to open, the name is plain text with working_dir as its tooltip; a null there
  // becomes undefined, which leaves the title attribute out.
  return folder === undefined ? (
    <span title={working_dir ?? undefined} className={cx("flex items-center text-muted", place)}>
      {content}
    </span>
  ) : (
    <Button
      variant="quiet"
      size="small"
      title={folder}
      onClick={() => openWorkFolder({ spaceId: id, tabScopeKey })}
      className={place}
    >
      {content}
    </Button>
  );
}
