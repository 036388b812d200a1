import { GraduationCap, Star } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { useComposerContent } from "#src/chat/runtime/composerState.ts";
import { type Expert, expertIn, isForChildren, listExperts } from "#src/chat/runtime/experts.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { ComboboxSelect } from "#src/ui/combobox.tsx";
import { Switch } from "#src/ui/switch.tsx";
import { callExpert, type ExpertPlace } from "./callExpert.ts";
import { useWorkingAgentId } from "./useWorkingAgentId.ts";
import { useKidsModeStore } from "./useKidsModeStore.ts";

const NOBODY = "nobody";

/** Who answers from the next message on: the agent as itself, or as one of the experts. */
export default function ExpertSwitch({ scopeKey, sessionId, spaceId }: ExpertPlace) {
  const { t } = useTranslation("context");
  const experts = listExperts();
  const agentId = useWorkingAgentId({ scopeKey, sessionId });
  const inConversation = useChatStore((state) => expertIn(state.messagesBySessionId[sessionId ?? ""])?.id);
  const chosen = useComposerContent(scopeKey, ({ expert }) => expert);
  const current = (chosen ? chosen.id : inConversation) ?? null;
  const [isBusy, setBusy] = useState(false);
  const isKidsMode = useKidsModeStore((state) => state.isOn);

  const choose = async (expert: Expert | undefined) => {
    if ((expert?.id ?? null) === current) return;
    setBusy(true);
    await callExpert(expert, { scopeKey, sessionId, spaceId, agentId });
    setBusy(false);
  };
  return (
    <ComboboxSelect
      variant="quiet"
      size="small"
      disabled={isBusy}
      value={current}
      placeholder={t("experts.menuTitle")}
      placeholderIcon={<GraduationCap size={15} strokeWidth={1.75} aria-hidden />}
      // where there is little room, who answers counts more than that somebody could
      className={current ? undefined : "@max-[560px]/composer:[&>span]:hidden"}
      aria-label={t("experts.menuTitle", "专家")}
      searchPlaceholder={t("experts.menuTitle", "专家")}
      noResults={t("experts.noResults", "没有匹配的专家")}
      popoverWidth={320}
      options={[
        ...(current
          ? [{ value: NOBODY, label: t("experts.nobody", "不使用专家"), icon: <GraduationCap size={16} /> }]
          : []),
        ...experts.map(({ id, name, summary, tags, searchAliases = [], isFavorite }) => ({
          value: id,
          label: name,
          icon: <GraduationCap size={16} />,
          description: tags.join(" · "),
          suffix: isFavorite && <Star size={14} fill="currentColor" aria-hidden />,
          keywords: [summary, ...searchAliases].join(" "),
        })),
      ]}
      onSelect={(id: string) => void choose(experts.find((expert) => expert.id === id))}
      footer={
        <div className="space-y-1 px-2 py-1 text-sm text-muted">
          <p>{t("experts.handoffHint", "所选专家将从你的下一条消息开始接手")}</p>
          {experts.some(isForChildren) && (
            <label className="flex items-center justify-between gap-2">
              {t("experts.kidsMode", "儿童模式")}
              <Switch
                checked={isKidsMode}
                onCheckedChange={(next) => useKidsModeStore.setState({ isOn: next })}
              />
            </label>
          )}
        </div>
      }
    />
  );
}
