/*
 * Shows an agent's diary notes grouped under day headings, each note as a card that can be marked
 * useful, corrected or forgotten. useAgentMemoryList supplies the notes and the actions,
 * MemoryListFrame receives that same list and hands the notes back to the render function, and
 * groupDiaryByDay splits them into sections. Actions travel the other way, from the card's
 * callbacks to the list object, which also says which note is busy.
 */
import { useTranslation } from "react-i18next";
import type { MemoryRecord } from "#protocol/api/memory.ts";
import i18n, { getCurrentLanguage } from "#src/services/i18n.ts";
import { AgentAvatar } from "#src/spaces/agentAvatar.tsx";
import type { Agent } from "#src/spaces/useAgentStore.ts";
import { Age } from "#src/ui/age.tsx";
import { dateText } from "#src/ui/times.ts";
import {
  emotionOf,
  formatDiaryRelativeTime,
  ImportanceStars,
  MemoryText,
  memoryTypeLabel,
  plainTagsOf,
} from "./agentMemoryShared.tsx";
import { MemoryListFrame } from "./memoryListFrame.tsx";
import { MemoryActionBar, MemoryEditForm, useMemoryInlineEdit } from "./memoryActions.tsx";
import { useAgentMemoryList } from "./useAgentMemoryList.ts";

/**
 * The limit for a card's tags, applied after the emotion tag has been taken out.
 */
const MOST_TAGS = 5;

/** How an agent has found its days with the person. */
export function AgentDiaryFeed({ agent }: { agent: Agent }) {
  const { t } = useTranslation("agentMemory");
  // One list object serves both the frame and the cards. A second call for the cards would risk a
  // busyId or forget target that the frame does not share.
  const list = useAgentMemoryList({ organizationId: agent.organization_id, agentId: agent.id }, "diary");
  return (
    <MemoryListFrame
      list={list}
      texts={{
        failed: t("diary.loadFailedTitle", "加载成长记录失败"),
        empty: t("diary.emptyTitle", "还没有成长记录"),
        emptyHint: t("diary.emptyHint", "和 TA 协作后，工作日记会自动出现在这里"),
        forget: t("diary.forgetTitle", "让这个 AI 分身忘记这条记录？"),
      }}
    >
      {(memos) =>
        groupDiaryByDay(memos).map(({ day, label, entries }) => (
          <section key={day} aria-label={label} className="px-4 pt-3 last-of-type:pb-2">
            <h4 className="text-sm font-semibold text-muted">{label}</h4>
            <ul>
              {entries.map((memo) => (
                <DiaryEntryCard
                  key={memo.id}
                  memo={memo}
                  agent={agent}
                  busy={memo.id === list.busyId}
                  onLike={() => void list.handleUseful(memo.id)}
                  onCorrect={list.handleCorrect}
                  onForget={() => list.setForgetTarget(memo)}
                />
              ))}
            </ul>
          </section>
        ))
      }
    </MemoryListFrame>
  );
}

interface DiaryEntryCardProps {
  memo: MemoryRecord;
  agent: Pick<Agent, "name" | "avatar">;
  /**
   * True while the list names this note as its busyId, so the other cards stay usable.
   */
  busy: boolean;
  onLike: () => void;
  onCorrect: (memoryId: string, content: string) => Promise<void>;
  onForget: () => void;
}

function DiaryEntryCard({ memo, agent, busy, onLike, onCorrect, onForget }: DiaryEntryCardProps) {
  // The hook holds the editing state for this card. What remains in edit goes unchanged to
  // MemoryEditForm, which takes the place of the text, while the action bar is hidden.
  const { editing, startEdit, ...edit } = useMemoryInlineEdit(memo, onCorrect);
  const { emoji, label } = emotionOf(memo.tags);
  // Filtering comes before slicing, so an emotion tag does not use up a place: one emotion and six
  // plain tags still show five plain ones.
  const tags = plainTagsOf(memo.tags).slice(0, MOST_TAGS);
  return (
    <li className="group flex gap-3 py-2">
      <AgentAvatar avatar={agent.avatar} size={24} />
      <div className="min-w-0 flex-1">
        <div className="flex h-6 items-center gap-2 text-sm text-muted">
          <span className="truncate font-semibold text-foreground">{agent.name}</span>
          <span>{memoryTypeLabel(memo.memory_type)}</span>
          <Age time={memo.created_at} words={formatDiaryRelativeTime} />
          <span role="img" aria-label={label} title={label}>
            {emoji}
          </span>
          <span className="flex-1" />
          {!editing && (
            <span className="flex opacity-0 group-focus-within:opacity-100 group-hover:opacity-100">
              <MemoryActionBar
                memo={memo}
                busy={busy}
                onUseful={onLike}
                onEdit={startEdit}
                onForget={onForget}
              />
            </span>
          )}
        </div>
        {editing ? (
          <MemoryEditForm {...edit} />
        ) : (
          <>
            <MemoryText content={memo.content} />
            <p className="flex flex-wrap gap-2 text-sm text-faint empty:hidden">
              {tags.map((tag) => (
                <span key={tag}>#{tag}</span>
              ))}
              <ImportanceStars importance={memo.importance} />
            </p>
          </>
        )}
      </div>
    </li>
  );
}

interface DiaryDay {
  /** "2027-01-02" */
  day: string;
  /**
   * The heading that people read, also used as the section's accessible name. The key for React is
   * day, since labels carry no year and could repeat.
   */
  label: string;
  entries: MemoryRecord[];
}

/** Notes by days, in the order in which they come. A day is one of this computer's. */
export function groupDiaryByDay(entries: readonly MemoryRecord[], now = new Date()): DiaryDay[] {
  // Counts back by calendar day, not by 24 hours, which could miss the date when clocks change.
  // Day 0 rolls over to the month before: on 1 January 2027 this gives 31 December 2026.
  const yesterday = new Date(now.getFullYear(), now.getMonth(), now.getDate() - 1);
  // Map.groupBy keeps its keys in the order of first appearance, so notes that come newest first
  // give the newest day first. Notes of one day end up together even if others stand between them.
  // A group exists only once it has an entry, which is why ofDay[0] can be read for the label.
  return [...Map.groupBy(entries, ({ created_at }) => dateText(new Date(created_at)))].map(
    ([day, ofDay]) => ({
      day,
      entries: ofDay,
      label:
        day === dateText(now)
          ? i18n.t("agentMemory:time.today", "今天")
          : day === dateText(yesterday)
            ? i18n.t("agentMemory:time.yesterday", "昨天")
            : new Date(ofDay[0]!.created_at).toLocaleDateString(getCurrentLanguage(), {
                month: "long",
                day: "numeric",
                weekday: "short",
              }),
    }),
  );
}
