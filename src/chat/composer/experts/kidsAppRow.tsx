import { useState } from "react";
import { useTranslation } from "react-i18next";
import { addPreset } from "#src/chat/runtime/addPreset.ts";
import { createExpertPreset, type Expert, isForChildren, listExperts } from "#src/chat/runtime/experts.ts";
import { registerComposerPreset } from "#src/chat/runtime/presets.ts";
import { openAgentLab } from "#src/chat/sessions/openAgentLab.ts";
import { CHILD_LEARNING_FEATURES_ENABLED } from "#src/services/featureFlags.ts";
import { Button } from "#src/ui/button.tsx";
import { ComposerMascot } from "./composerMascot.tsx";
import { callExpert, type ExpertPlace } from "./callExpert.ts";
import { useWorkingAgentId } from "./useWorkingAgentId.ts";
import { useKidsModeStore } from "./useKidsModeStore.ts";

/** Large buttons, each of which begins something with a companion. */
export default function KidsAppRow(place: ExpertPlace) {
  const { scopeKey, sessionId } = place;
  const { t } = useTranslation("context");
  const isOn = useKidsModeStore((state) => state.isOn);
  const companions = isOn ? listExperts().filter(isForChildren) : [];
  const agentId = useWorkingAgentId(place);
  const [isBusy, setBusy] = useState(false);
  if (companions.length === 0) return null;
  const begin = async (expert: Expert) => {
    setBusy(true);
    const isThere = await callExpert(expert, { ...place, agentId });
    setBusy(false);
    if (!isThere) return;
    const descriptor = createExpertPreset(expert);
    registerComposerPreset(descriptor);
    addPreset(scopeKey, { presetId: descriptor.id });
  };
  return (
    <div className="flex items-end gap-2">
      <div className="flex min-w-0 flex-1 flex-wrap gap-2">
        {CHILD_LEARNING_FEATURES_ENABLED && (
          <Button variant="primary" size="large" className="rounded-full" onClick={() => openAgentLab()}>
            <span aria-hidden>🤖</span>
            {t("agentLab.title", "Agent 实验室")}
          </Button>
        )}
        {companions.map((expert) => (
          <Button
            key={expert.id}
            size="large"
            className="rounded-full"
            disabled={isBusy}
            onClick={() => void begin(expert)}
          >
            {expert.emoji && <span aria-hidden>{expert.emoji}</span>}
            {expert.name}
          </Button>
        ))}
      </div>
      {sessionId === null && <ComposerMascot />}
    </div>
  );
}
