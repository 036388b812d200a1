/*
 * Answers whether there is no model to talk to, and shows a card that leads to the model settings
 * if so. The composer's sheet asks the same question to hold back its send button, so card and
 * button agree.
 */
import { Plug } from "lucide-react";
import { useTranslation } from "react-i18next";
import { useModelStore } from "#src/chat/runtime/useModelStore.ts";
import { useModelSettings } from "#src/chat/view/settingsPages.ts";
import { useAgentStore } from "#src/spaces/useAgentStore.ts";
import { Button } from "#src/ui/button.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";

/** The organisation has no model that the person could talk to. */
export const useHasNoModel = (): boolean => useModelStore(hasNoModel);

/**
 * An empty list counts only after a load: with modelsLoadedAt null the answer is false, so the
 * card does not flash up at the start.
 */
export const hasNoModel = ({
  modelsLoadedAt,
  availableModels,
}: Pick<ReturnType<typeof useModelStore.getState>, "modelsLoadedAt" | "availableModels">): boolean =>
  modelsLoadedAt !== null && availableModels.length === 0;

/** What a newcomer does first. */
export function ConnectModelCard() {
  const { t } = useTranslation("chat");
  const agentName = useAgentStore((state) => state.selectedAgent?.name);
  const open = useModelSettings();
  // The card appears even when there is no way to open the settings; it then lacks its button.
  if (!useHasNoModel()) return null;
  return (
    <StatusNotice
      className="mb-1.5"
      icon={<Plug size={16} aria-hidden />}
      title={t("model.connectFirst", "先连接一个模型")}
      description={t(
        "model.connectHint",
        "{{agentName}} 用你选择的模型思考：可以填写 API 密钥，也可以使用这台电脑上的服务。",
        {
          agentName: agentName ?? t("input.defaultAgentName", "Agent"),
        },
      )}
      actions={
        open && (
          <Button variant="primary" onClick={open}>
            {t("model.connect", "连接模型")}
          </Button>
        )
      }
    />
  );
}
