/*
 * Shows how many files a turn changed, with the changed lines beside them. The words become a
 * button only if there is a work folder, a tab scope and a registered handler for the changes
 * page; otherwise they stay plain text.
 */
import { useTranslation } from "react-i18next";
import type { TurnSummary } from "#protocol/agent/timeline.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { ChangedLines } from "#src/chat/sessions/changedLines.tsx";
import { resolveWorkFolder } from "#src/opening/workFolder.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";

/** The page of changes, which another room draws. */
const CHANGES_TYPE = "codechanges";

export interface TurnFilesProps {
  sessionId: string;
  /** The message with which the turn ends. */
  messageId: string;
  summary: TurnSummary;
  /**
   * With null there is no scope to open a tab in, so the words can't be pressed.
   */
  tabScopeKey: string | null;
}

/** How much a turn has changed on the disk; a press shows it line by line. */
export function TurnFiles({ sessionId, messageId, summary, tabScopeKey }: TurnFilesProps) {
  const { t } = useTranslation("chat");
  // The workspace id goes before the space id. A session that isn't known gives null.
  const spaceId = useChatStore(({ getSessionById }) => {
    const session = getSessionById(sessionId);
    return session?.workspace_id ?? session?.space_id ?? null;
  });
  const { changed: count, is_incomplete: isIncomplete } = summary;
  const folder = resolveWorkFolder(spaceId, tabScopeKey);
  // Repeats part of the condition for drawing the button, which also narrows both values to
  // strings for the calls below.
  const open = () => {
    if (!folder || !tabScopeKey) return;
    const meta = { path: folder, initialView: "agent", agentTurnEndMessageId: messageId, sessionId };
    // The key is built from the folder alone, so two turns in one folder share it; which turn to
    // show travels only in meta.
    const tabKey = contextRegistry.buildTabKey(CHANGES_TYPE, folder);
    void contextRegistry.dispatchSelect(
      { type: CHANGES_TYPE, id: folder, tabKey, meta },
      { spaceId, tabScopeKey },
    );
  };
  const words = (
    <>
      {t("turnFooter.files", { count, defaultValue: "{{count}} 个文件" })}
      <ChangedLines {...summary} />
    </>
  );
  // With a count of 0 only the warning can appear, since a turn may be incomplete without counted
  // files.
  return (
    <span className="flex min-w-0 items-center gap-2 truncate">
      {count > 0 &&
        (folder && tabScopeKey && contextRegistry.getHandler(CHANGES_TYPE) ? (
          <button
            type="button"
            title={t("turnFooter.showFiles", "查看这一轮改动的文件")}
            onClick={open}
            className="hover:underline"
          >
            {words}
          </button>
        ) : (
          <span>{words}</span>
        ))}
      {isIncomplete && (
        <span className="truncate text-warning">{t("turnFooter.notAllKept", "部分文件无法回退")}</span>
      )}
    </span>
  );
}
