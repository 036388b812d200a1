/*
 * Shows an agent's portrait of its person, with controls to have it written anew and to send a
 * hint about it. useUserPortrait supplies the portrait and its state, and both actions write their
 * answer back into that same query, so the view follows without a further read. Results of an
 * action appear as a passing notice, while a failed or slow writing has a standing one of its own.
 * The old text stays in place under a veil while a new one is being written.
 */
import { Sprout } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import type { Portrait } from "#protocol/api/memory.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import type { Agent } from "#src/spaces/useAgentStore.ts";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { Markdown } from "#src/ui/markdown.tsx";
import { type NoticeTone, StatusNotice } from "#src/ui/notices.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { ScrollArea } from "#src/ui/scrollArea.tsx";
import { formatDiaryRelativeTime } from "./agentMemoryShared.tsx";
import { PortraitHintInput } from "./portraitHintInput.tsx";
import { useAgentMemoryList } from "./useAgentMemoryList.ts";
import { useUserPortrait } from "./useUserPortrait.ts";

interface Notice {
  tone: NoticeTone;
  text: string;
}

/** How long the notice stays: long enough to read two lines. */
const NOTICE_MS = 6_000;

/** What an agent thinks of who its person is, who can have it made anew and say what is wrong. */
export function UserPortraitSection({ agent, onShowRecords }: { agent: Agent; onShowRecords: () => void }) {
  const { t } = useTranslation(["space", "agentMemory"]);
  // The notes are read just to know whether there are any; if so, an empty portrait offers the way
  // to them.
  const { memos } = useAgentMemoryList({ organizationId: agent.organization_id, agentId: agent.id });
  const { portrait, isLoading, loadError, isDistilling, isStillDistilling, ...service } = useUserPortrait({
    organizationId: agent.organization_id,
    agentId: agent.id,
  });
  const [notice, setNotice] = useState<Notice>();
  // Each new notice gets its full time: the cleanup stops the timer of the one before, which would
  // otherwise take the new one away early.
  useEffect(() => {
    if (!notice) return;
    const timer = setTimeout(() => setNotice(undefined), NOTICE_MS);
    return () => clearTimeout(timer);
  }, [notice]);
  // An empty name falls back too, not just a missing one.
  const name = agent.name || t("userPortrait.defaultAgentName", "Pellor");
  const hasFailed = portrait?.last_distill_status === "failed";
  // Held in one place because the notice with this text is recognised by comparing against it
  // further down. A second wording for the same news would slip past that test.
  const scheduled = t("userPortrait.distillScheduled", "已开始整理这一份画像，请稍候…");

  const submitHint = async (text: string) => {
    setNotice(undefined);
    try {
      // A warning goes before the news that work has begun, since there is room for one notice.
      // With neither, none is shown.
      const { soft_warning: warning, distill_dispatched: isAtWork } = await service.submitHint(text);
      if (warning) setNotice({ tone: "warning", text: warning });
      else if (isAtWork) setNotice({ tone: "info", text: scheduled });
    } catch (error) {
      const failed = t("userPortrait.hintInput.submitFailed", "提交失败，刚才的内容已保留，可以再发一次。");
      // The fallback is empty so that brackets appear only around a real reason.
      const reason = failureText(error, "");
      setNotice({ tone: "danger", text: reason ? `${failed} (${reason})` : failed });
      // PortraitHintInput keeps the typed text only if this rejects; swallowing the error here
      // would clear the field although nothing was taken.
      throw error;
    }
  };
  const distill = async () => {
    setNotice(undefined);
    try {
      const { accepted, message } = await service.triggerDistill();
      const skipped = t("userPortrait.distillSkipped", "暂无新内容，本次跳过整理。");
      // The server's own message wins. Without one, accepted decides: true says that the work has
      // begun, false that there was nothing new and it was skipped.
      setNotice({ tone: "info", text: message ?? (accepted ? scheduled : skipped) });
    } catch (error) {
      // Not thrown on, because the buttons that call this hold no input that would have to be
      // kept.
      setNotice({ tone: "danger", text: failureText(error, t("userPortrait.errors.fallback")) });
    }
  };

  // Applies only while there is no portrait at all. When a later read fails, the one already
  // loaded stays on screen.
  if (loadError && !portrait)
    return (
      <StatusNotice
        tone="danger"
        className="m-4"
        title={t("userPortrait.loadFailed.title", "画像加载失败")}
        description={failureText(loadError, t("userPortrait.loadFailed.hint"))}
        actions={
          <Button size="small" disabled={isLoading} onClick={service.refresh}>
            {t("userPortrait.loadFailed.retry", "重试")}
          </Button>
        }
      />
    );
  // The notice that work has begun shows only while the status is pending, so it goes as soon as
  // the portrait is ready, even within its six seconds. Once the writing takes longer than usual,
  // isDistilling turns false: the veil lifts, and the button and the hint field can be used again
  // beside the notice about the delay. The key on the hint field gives each agent a fresh one, so
  // a running send does not carry over to the next agent.
  return (
    <div className="flex flex-col gap-3 px-4 py-3">
      <div className="flex min-h-6 items-center gap-2 text-sm text-muted">
        {portrait && (
          <span>
            {t("userPortrait.lastDistilled", "上次整理：")} {formatLastDistilled(portrait.last_distilled_at)}
          </span>
        )}
        <span className="flex-1" />
        <Button size="small" disabled={!portrait || isDistilling} onClick={() => void distill()}>
          {t("userPortrait.distillNow", "立即整理")}
        </Button>
      </div>
      {isStillDistilling && (
        <StatusNotice
          title={t("userPortrait.stillDistilling.title", "仍在处理中")}
          description={t("userPortrait.stillDistilling.hint")}
          actions={
            <Button size="small" disabled={isLoading} onClick={service.refresh}>
              {t("userPortrait.stillDistilling.refresh", "刷新一下")}
            </Button>
          }
        />
      )}
      {hasFailed && (
        <StatusNotice
          tone="warning"
          title={t("userPortrait.failed.title", "上次整理失败")}
          description={t(
            `userPortrait.errors.distillFailureKinds.${portrait.last_distill_failure ?? "unexpected"}`,
          )}
          actions={
            <Button size="small" onClick={() => void distill()}>
              {t("userPortrait.failed.retry", "重试")}
            </Button>
          }
        />
      )}
      {notice && (notice.text !== scheduled || portrait?.last_distill_status === "pending") && (
        <StatusNotice tone={notice.tone} description={notice.text} />
      )}
      <div className="relative min-h-[200px]">
        <PortraitText portrait={portrait} name={name}>
          {memos && memos.length > 0 && (
            <Button size="small" onClick={onShowRecords}>
              {t("agentMemory:governance.tabs.records", "全部记录")}
            </Button>
          )}
        </PortraitText>
        {isDistilling && (
          <div className="absolute inset-0 flex items-center justify-center bg-surface/85">
            <EmptyState
              icon={<Spinner />}
              title={t("userPortrait.distilling.title", { name })}
              description={t("userPortrait.distilling.hint", "通常很快，慢的时候可能要一分钟左右")}
            />
          </div>
        )}
      </div>
      <PortraitHintInput
        key={agent.id}
        agentId={agent.id}
        agentName={name}
        onSubmit={submitHint}
        disabled={!portrait || isDistilling}
      />
    </div>
  );
}

interface PortraitTextProps {
  portrait: Portrait | undefined;
  name: string;
  /** The way to what the agent knows already, while no portrait was made of it. */
  children: ReactNode;
}

/**
 * Knows three states: not loaded yet, a text to show, and a portrait without text, which alone
 * shows the children.
 */
function PortraitText({ portrait, name, children }: PortraitTextProps) {
  const { t } = useTranslation("space");
  if (!portrait)
    return (
      <div className="flex h-[200px] items-center justify-center">
        <Spinner />
      </div>
    );
  // Text of nothing but white space counts as no portrait, so the person sees the empty state and
  // not a blank area.
  if (portrait.content_md.trim())
    return (
      <ScrollArea className="max-h-[480px]">
        <Markdown text={portrait.content_md} />
      </ScrollArea>
    );
  return (
    <div className="flex min-h-[200px] items-center justify-center">
      <EmptyState
        icon={<Sprout size={28} strokeWidth={1.5} aria-hidden />}
        title={t("userPortrait.empty.title", { name })}
        description={<span className="whitespace-pre-line">{t("userPortrait.empty.hint", { name })}</span>}
        action={children}
      />
    </div>
  );
}

/**
 * Stands outside the components, where the translation hook cannot be called, so it asks i18n
 * directly and names the namespace in the key. Null means that no portrait has been made yet.
 */
const formatLastDistilled = (isoTime: string | null): string =>
  isoTime ? formatDiaryRelativeTime(isoTime) : i18n.t("space:userPortrait.neverDistilled", "尚未整理");
