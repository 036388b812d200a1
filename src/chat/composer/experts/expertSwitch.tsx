import { GraduationCap, Star } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { changeComposer, useComposerContent } from "#src/chat/runtime/composerState.ts";
import {
  type Expert,
  expertIn,
  isForChildren,
  listExperts,
  prepareExpert,
} from "#src/chat/runtime/experts.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { failureText } from "#src/services/failureText.ts";
import { ComboboxSelect } from "#src/ui/combobox.tsx";
import { Switch } from "#src/ui/switch.tsx";
import { toast } from "#src/ui/toast.tsx";
import { focusComposer } from "../focusComposer.ts";
import { removeExpertForm } from "../presets/removeForm.ts";
import { useWorkingAgentId } from "./useWorkingAgentId.ts";
import { useKidsModeStore } from "./useKidsModeStore.ts";

interface ExpertPlace {
  scopeKey: string;
  sessionId: string | null;
  spaceId: string;
}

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
    if (expert) {
      if (!agentId) return void toast.error(t("experts.noAgent", "没有可用的 Agent 来担任该专家"));
      setBusy(true);
      try {
        await prepareExpert(expert, { agentId, spaceId, scopeKey });
      } catch (error) {
        return void toast.error(failureText(error, t("experts.switchFailed", "专家切换失败")));
      } finally {
        setBusy(false);
      }
    }
    removeExpertForm(scopeKey);
    const before = experts.find(({ id }) => id === current);
    const next = expert ?? { id: null, name: before?.name ?? "", skillKey: "" };
    // who works already needs no introduction
    const isSame = next.id === (inConversation ?? null);
    const { id, name, skillKey } = next;
    changeComposer(scopeKey, { expert: isSame ? undefined : { id, name, skillKey } });
    focusComposer(sessionId);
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
