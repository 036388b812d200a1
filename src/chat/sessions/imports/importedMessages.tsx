/*
 * Shows the history that an imported conversation came with, as a section that folds down to a
 * single line. useImportedMessages reads the archive through the host bridge and, where needed,
 * binds this session to it; ImportedMessages decides whether the section is open and hands the
 * messages to a virtual list. Handed-over files are listed beneath and open in the space of the
 * conversation's tab scope. The archive index version is part of the query key, so a bump
 * elsewhere causes a new reading.
 */
import { useQuery } from "@tanstack/react-query";
import { ChevronDown, History } from "lucide-react";
import { useLayoutEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import type { ImportedFrom } from "#protocol/api/chat.ts";
import type { ExternalArchiveMessage, ExternalArchiveRef, ImportSource } from "#protocol/host/import.ts";
import { norvane } from "#src/bridge/host.ts";
import { getToolDisplayName } from "#src/chat/runtime/toolCards.tsx";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { FileIcon } from "#src/files/fileIcon.tsx";
import { openLocalFileInSpace } from "#src/opening/localFiles.ts";
import { resolveTabScopeSpaceId } from "#src/opening/tabScopes.ts";
import { conversationScopeKey } from "#src/shell/conversationScopes.ts";
import { useExternalArchiveIndexStore } from "#src/spaces/useExternalArchiveIndexStore.ts";
import { cx } from "#src/ui/className.ts";
import { Markdown } from "#src/ui/markdown.tsx";
import { toast } from "#src/ui/toast.tsx";
import { VirtualList, type VirtualListHandle } from "#src/ui/virtualList.tsx";
import { externalSourceLabel } from "./sourceLabels.ts";

/**
 * Messages differ in length, so this one number cannot be the exact height of every row.
 */
const ROW_PX = 90;

interface ImportedMessagesProps {
  sessionId: string;
  origin: ImportedFrom;
}

/** Open as long as nothing else stands in the conversation; then a line that opens. */
export default function ImportedMessages({ sessionId, origin }: ImportedMessagesProps) {
  const { t } = useTranslation("import");
  const { data, isPending } = useImportedMessages(sessionId, origin);
  // Messages that are not in the store yet give undefined, which is not 0, so the history stays
  // folded until the conversation is known to be empty.
  const isNew = useChatStore((state) => state.messagesBySessionId[sessionId]?.length === 0);
  // Undefined until the person presses the line; from then on the choice outweighs isNew, so a
  // first message in the conversation no longer folds a history opened by hand.
  const [choice, setChoice] = useState<boolean>();
  // the last one who has handed the task over
  const author = data?.messages.findLast(({ role }) => role === "user")?.author;
  const label = externalSourceLabel(origin.source);
  const from = author
    ? t("conversations.handedBy", "由{{name}}交接", { name: author })
    : t("conversations.from", "来自 {{source}}", { source: label });
  // Being open implies that data is there, which is what the data! assertions below rely on.
  const isOpen = (choice ?? isNew) && Boolean(data);
  // The archive may hand over fewer messages than it counts: with a messageCount of 500 and 200
  // messages, the note above the list speaks of 300 earlier ones.
  const missing = data ? data.meta.messageCount - data.messages.length : 0;
  const list = useRef<VirtualListHandle>(null);
  const count = data?.messages.length ?? 0;
  // Runs before the browser paints, so the list appears at its newest message without a visible
  // jump. It runs again when the section is opened or the number of messages changes.
  useLayoutEffect(() => {
    if (isOpen) list.current?.scrollTo(count - 1, "end");
  }, [isOpen, count]);
  // The button is disabled without data. While the archive is being read it shows the title of the
  // origin; if the reading ends with nothing, it says that the history is not on this device.
  return (
    <section
      aria-label={from}
      className={cx(
        "@container/list flex min-h-0 flex-col border-b border-line",
        isOpen && (isNew ? "mb-3 flex-[1000]" : "flex-1"),
      )}
    >
      {isOpen && (
        <VirtualList
          isText
          listRef={list}
          items={data!.messages}
          rowHeight={ROW_PX}
          before={
            missing > 0 && (
              <p className="py-3 text-center text-sm text-muted">
                {t("conversations.earlier", {
                  count: missing,
                  defaultValue: "更早的 {{count}} 条消息保留在本机档案中",
                })}
              </p>
            )
          }
          // on one line with the messages below
          className="min-h-0 flex-1 overflow-x-hidden [scrollbar-gutter:stable_both-edges]"
          listClassName="conversation-column py-3"
        >
          {(message) => <ImportedMessage message={message} agent={label} />}
        </VirtualList>
      )}
      {isOpen && <CameAlong sessionId={sessionId} {...data!.meta} />}
      <button
        type="button"
        aria-expanded={isOpen}
        disabled={!data}
        onClick={() => setChoice(!isOpen)}
        className="mx-auto flex min-h-9 w-full max-w-190 shrink-0 items-center gap-2 px-5 py-1 text-left text-sm text-muted"
      >
        <History size={14} aria-hidden className="shrink-0" />
        <span className={cx("min-w-0 flex-1", !isOpen && "truncate")}>
          {from}
          {" · "}
          {isOpen
            ? t(
                "conversations.background",
                "上面是外来历史，当作上下文即可——从这里开始，都可以交给Pellor 继续做",
              )
            : data || isPending
              ? origin.title
              : t("conversations.elsewhere", "这段历史不在这台设备上")}
        </span>
        {data && <ChevronDown size={14} aria-hidden className={cx("shrink-0", isOpen && "rotate-180")} />}
      </button>
    </section>
  );
}

interface CameAlongProps extends Pick<ExternalArchiveRef, "cwd" | "files"> {
  sessionId: string;
}

/** The files that a colleague has handed over with the task. */
function CameAlong({ sessionId, cwd, files = [] }: CameAlongProps) {
  const { t } = useTranslation("import");
  const tabScopeKey = conversationScopeKey(sessionId);
  // The listed paths are relative to cwd, so "docs/a.md" under "/work" opens "/work/docs/a.md". A
  // scope that resolves to no space passes null, and a refusal is shown as a toast.
  const open = async (path: string) => {
    const spaceId = resolveTabScopeSpaceId(tabScopeKey) ?? null;
    const opened = await openLocalFileInSpace(spaceId, `${cwd}/${path}`, { tabScopeKey });
    if (!opened.ok) toast.warning(opened.message);
  };
  if (files.length === 0) return null;
  return (
    <section className="mx-auto max-h-40 w-full max-w-190 shrink-0 overflow-y-auto px-5 py-2">
      <h3 className="text-sm text-muted">{t("conversations.cameAlong", "一起交接的文件")}</h3>
      <ul>
        {files.map((path) => (
          <li key={path}>
            <button
              type="button"
              onClick={() => void open(path)}
              className="flex min-h-7 max-w-full items-center gap-2 rounded-control hover:underline"
            >
              <span className="shrink-0 text-muted">
                <FileIcon name={path} />
              </span>
              <span className="truncate">{path}</span>
            </button>
          </li>
        ))}
      </ul>
    </section>
  );
}

function useImportedMessages(
  sessionId: string,
  { source, source_session_id: sourceSessionId }: ImportedFrom,
) {
  // A session that the store does not know yields an empty organization id; the key changes, and
  // the archive is read again, once the session is known.
  const organizationId = useChatStore((state) => state.getSessionById(sessionId)?.organization_id) ?? "";
  const version = useExternalArchiveIndexStore((state) => state.version);
  // With an infinite staleTime, a mounted query reads anew mainly because its key changes. Index 4
  // of the key is the session id: after a version bump the old archive stays in view during the
  // reading, whereas another session never sees this one's messages. Whoever reorders the key must
  // adjust that index.
  return useQuery({
    queryKey: ["external-archive", organizationId, source, sourceSessionId, sessionId, version],
    async queryFn() {
      const name = { organizationId, source: source as ImportSource, sourceSessionId };
      // Without the bridge or an archive the result is null, not undefined, because a query
      // function may not resolve to undefined.
      const archive = (await norvane()?.import?.getArchive?.(name)) ?? null;
      // a fork goes on from it, too
      if (archive && !archive.meta.openedSessionIds.includes(sessionId))
        await norvane()?.import?.bindOpenedSession?.({ ...name, sessionId });
      return archive;
    },
    staleTime: Infinity,
    // while it is read anew
    placeholderData: (before, query) => (query?.queryKey[4] === sessionId ? before : undefined),
    // it may be large
    gcTime: 60_000,
  });
}

function ImportedMessage({ message, agent }: { message: ExternalArchiveMessage; agent: string }) {
  const { t, i18n } = useTranslation(["import", "chat"]);
  // Tools are optional in a message; the empty default lets the code below map them and check
  // their length.
  const { role, author, text, tools = [] } = message;
  // a colleague's agent has the same ones
  const names = [...new Set(tools.map(getToolDisplayName))];
  return (
    <article className="pb-4">
      <h3 className="text-sm text-muted">
        {author || (role === "user" ? t("chat:message.user", "你") : agent)}
      </h3>
      {text && <Markdown text={text} />}
      {tools.length > 0 && (
        <p className="truncate text-sm text-faint">
          {t("conversations.tools", "使用了 {{tools}}", {
            tools: new Intl.ListFormat(i18n.language, { style: "narrow" }).format(names),
          })}
        </p>
      )}
    </article>
  );
}
