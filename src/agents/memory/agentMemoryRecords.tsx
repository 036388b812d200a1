/*
 * Lists an agent's notes with a filter by type, and brings a requested note into view.
 * AgentMemoryRecords picks the type and shows either the diary feed or a RecordList. RecordList
 * keeps loading pages until the requested note must be among them, and its MemoryRecordCard then
 * scrolls itself to the centre. The focusNonce of the workbench store ties these together: it
 * outdates an earlier filter and remounts the list for each new request.
 */
import { useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { MEMORY_TYPES, type MemoryRecord, type MemoryType } from "#protocol/api/memory.ts";
import type { Agent } from "#src/spaces/useAgentStore.ts";
import { Age } from "#src/ui/age.tsx";
import { ChipTabBar } from "#src/ui/chips.tsx";
import { cx } from "#src/ui/className.ts";
import { useAgentsWorkbenchStore } from "../useAgentsWorkbenchStore.ts";
import { AgentDiaryFeed } from "./agentDiaryFeed.tsx";
import {
  formatDiaryRelativeTime,
  ImportanceStars,
  MemoryText,
  memoryTypeLabel,
  plainTagsOf,
} from "./agentMemoryShared.tsx";
import { type MemoryScope } from "./memoryQueries.ts";
import { ForgetAll } from "./forgetAll.tsx";
import { MemoryListFrame } from "./memoryListFrame.tsx";
import { MemoryActionBar, MemoryEditForm, useMemoryInlineEdit } from "./memoryActions.tsx";
import { useAgentMemoryList } from "./useAgentMemoryList.ts";

/**
 * The limit for a card's tags, not counting the emotion tag.
 */
const MOST_TAGS = 6;

interface AgentMemoryRecordsProps {
  agent: Agent;
  /** The note that the person wants to see. */
  highlightMemoryId: string | null;
}

/** All that an agent has noted about its person, to be read, mended and forgotten. */
export function AgentMemoryRecords({ agent, highlightMemoryId }: AgentMemoryRecordsProps) {
  const { t } = useTranslation("agentMemory");
  const focus = useAgentsWorkbenchStore((state) => state.focusNonce);
  // The nonce at the time of choosing is kept beside the type. With "insight" chosen at nonce 2, a
  // request for a note at nonce 3 makes the type "all", as the note may be of another type. A
  // filter chosen after that carries nonce 3 and holds again.
  const [chosen, setChosen] = useState<{ type: MemoryType | "all"; focus: number }>();
  // a note that somebody comes for is in sight, whatever they have chosen before
  const type = chosen && (!highlightMemoryId || chosen.focus === focus) ? chosen.type : "all";
  const scope = { organizationId: agent.organization_id, agentId: agent.id };
  // RecordList's key holds the type and the nonce. Asking for the same note twice changes the
  // nonce, so the cards mount afresh and the scroll effect runs again, which an unchanged
  // isHighlighted would not cause.
  return (
    <>
      <div className="flex items-center gap-2 px-2 pt-2">
        <ChipTabBar
          ariaLabel={t("governance.tabs.records", "全部记录")}
          value={type}
          onValueChange={(next) => setChosen({ type: next, focus })}
          items={[
            { value: "all", label: t("governance.filters.all", "全部") },
            ...MEMORY_TYPES.map((value) => ({ value, label: memoryTypeLabel(value) })),
          ]}
        />
        <span className="flex-1" />
        <ForgetAll scope={scope} agentName={agent.name} />
      </div>
      {type === "diary" ? (
        <AgentDiaryFeed agent={agent} />
      ) : (
        <RecordList
          key={`${type} ${focus}`}
          scope={scope}
          type={type === "all" ? undefined : type}
          highlightMemoryId={highlightMemoryId}
        />
      )}
    </>
  );
}

function RecordList({
  scope,
  type,
  highlightMemoryId,
}: {
  scope: MemoryScope;
  /**
   * Undefined stands for all types.
   */
  type: MemoryType | undefined;
  highlightMemoryId: string | null;
}) {
  const { t } = useTranslation("agentMemory");
  const list = useAgentMemoryList(scope, type);
  // Ids are compared as numbers, since as text "9" would come after "10". Looking for 55 with 80
  // as the last loaded id, 80 > 55 asks for another page. If that page ends at 50, the search
  // stops, whether or not 55 was in it.
  const { memos, hasMore, isLoadingMore, hasFailed, loadMore } = list;
  // the newest stand first, and have the highest numbers
  const isFurtherDown =
    memos?.length && highlightMemoryId && Number(memos.at(-1)!.id) > Number(highlightMemoryId);
  // hasFailed ends the automatic loading, else a failing page would be requested again after each
  // render.
  const loadsOn = Boolean(isFurtherDown) && hasMore && !isLoadingMore && !hasFailed;
  // There is no dependency list, so this runs after every render and each finished page can lead
  // to the next. The test for isLoadingMore in loadsOn keeps a render during a load from starting
  // a second one.
  useEffect(() => {
    if (loadsOn) void loadMore();
  });
  return (
    <MemoryListFrame
      list={list}
      texts={{
        failed: t("governance.records.loadFailedTitle", "加载记忆失败"),
        empty: t("governance.records.emptyTitle", "这个 AI 分身还没有记忆记录"),
        emptyHint: t("governance.records.emptyHint", "和 TA 协作后，记录会自动出现在这里"),
        forget: t("governance.forgetTitle", "让这个 AI 分身忘记这条记忆？"),
      }}
    >
      {(shown) => (
        <>
          <ul className="mt-1 divide-y divide-line">
            {shown.map((memo) => (
              <MemoryRecordCard
                key={memo.id}
                memo={memo}
                busy={memo.id === list.busyId}
                isHighlighted={memo.id === highlightMemoryId}
                onUseful={() => void list.handleUseful(memo.id)}
                onCorrect={list.handleCorrect}
                onForget={() => list.setForgetTarget(memo)}
              />
            ))}
          </ul>
          <p className="border-t border-line px-4 py-2 text-sm text-muted">
            {t("governance.records.hint", "纠正或忘记条目后，「概览」里的综合理解会在下次整理时更新。")}
          </p>
        </>
      )}
    </MemoryListFrame>
  );
}

interface MemoryRecordCardProps {
  memo: MemoryRecord;
  busy: boolean;
  /**
   * Draws the outline and triggers the scroll. RecordList sets it on the card whose id equals
   * highlightMemoryId.
   */
  isHighlighted: boolean;
  onUseful: () => void;
  onCorrect: (memoryId: string, content: string) => Promise<void>;
  onForget: () => void;
}

function MemoryRecordCard({
  memo,
  busy,
  isHighlighted,
  onUseful,
  onCorrect,
  onForget,
}: MemoryRecordCardProps) {
  // The editing state belongs to this card, so another card's text is not affected. onCorrect gets
  // the note's id and the new content.
  const { editing, startEdit, ...edit } = useMemoryInlineEdit(memo, onCorrect);
  const row = useRef<HTMLLIElement>(null);
  // Runs on mount and when isHighlighted changes. A note that arrives with a later page is
  // therefore scrolled to as soon as its card mounts, while other renders leave the person's
  // scroll position alone.
  useEffect(() => {
    if (isHighlighted) row.current?.scrollIntoView({ block: "center" });
  }, [isHighlighted]);
  const tags = plainTagsOf(memo.tags).slice(0, MOST_TAGS);
  return (
    <li
      ref={row}
      className={cx(
        "group relative flex min-h-9 items-start gap-3 px-4 py-2 focus-within:bg-hover hover:bg-hover",
        isHighlighted && "outline-2 -outline-offset-2 outline-ring",
      )}
    >
      {editing ? (
        <MemoryEditForm {...edit} />
      ) : (
        <>
          <div className="min-w-0 flex-1">
            <MemoryText content={memo.content} />
            <p className="flex flex-wrap gap-x-2 text-sm text-faint empty:hidden">
              {tags.map((tag) => (
                <span key={tag}>#{tag}</span>
              ))}
            </p>
          </div>
          <span
            title={memoryTypeLabel(memo.memory_type)}
            className="mt-0.5 w-32 shrink-0 truncate text-xs text-muted"
          >
            {memoryTypeLabel(memo.memory_type)}
          </span>
          <span className="mt-0.5 flex w-11 shrink-0">
            <ImportanceStars importance={memo.importance} />
          </span>
          <Age
            time={memo.created_at}
            words={formatDiaryRelativeTime}
            className="mt-0.5 w-18 text-right group-focus-within:invisible group-hover:invisible"
          />
          <span className="absolute top-1.5 right-2 flex opacity-0 group-focus-within:opacity-100 group-hover:opacity-100">
            <MemoryActionBar
              memo={memo}
              busy={busy}
              onUseful={onUseful}
              onEdit={startEdit}
              onForget={onForget}
            />
          </span>
        </>
      )}
    </li>
  );
}
