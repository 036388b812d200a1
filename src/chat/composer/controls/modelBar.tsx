/*
 * Shows two quiet controls for the next turn: a list to choose the model from, and a menu for its
 * thinking effort and response profile. Both read the current choice from useTurnModel and write
 * through chooseModel or chooseAnswers, so neither keeps a choice of its own. The menu follows
 * from the model, since the model decides which efforts and profiles exist.
 */
import { ChevronDown, Plus, RotateCw } from "lucide-react";
import { useMemo } from "react";
import { useTranslation } from "react-i18next";
import { DEFAULT_PROFILE } from "#protocol/api/llm.ts";
import { useSessionBusy } from "#src/chat/runtime/runState.ts";
import { type ModelParamChange, getReasoningControl, thinkingValue } from "#src/chat/runtime/thinking.ts";
import { useModelStore } from "#src/chat/runtime/useModelStore.ts";
import { Button } from "#src/ui/button.tsx";
import { ComboboxSelect } from "#src/ui/combobox.tsx";
import {
  Menu,
  MenuContent,
  MenuLabel,
  MenuRadioGroup,
  MenuRadioItem,
  MenuSeparator,
  MenuTrigger,
} from "#src/ui/menu.tsx";
import { PopoverClose } from "#src/ui/popover.tsx";
import { useModelSettings } from "#src/chat/view/settingsPages.ts";
import { contextSize, EFFORT_NAMES, groupModelsByProvider } from "./models.ts";
import { chooseAnswers, chooseModel, useTurnModel, type WritingPlace } from "./turnModel.ts";

/** Chooses the model with which the conversation goes on, and how long that one thinks; below the composer. */
export function ModelBar(place: WritingPlace) {
  // One flag locks both controls while an agent works in this conversation.
  const isBusy = useSessionBusy(place.sessionId);
  return (
    <>
      <ModelParamChange place={place} disabled={isBusy} />
      <ModelParamPopover place={place} disabled={isBusy} />
    </>
  );
}

interface ChoiceProps {
  place: WritingPlace;
  disabled: boolean;
}

/** From how many models on a list is quicker to search than to read. */
const SEARCHED_FROM = 12;

function ModelParamChange({ place, disabled }: ChoiceProps) {
  const { t } = useTranslation("chat");
  const available = useModelStore((state) => state.availableModels);
  const { model } = useTurnModel(place);
  // one of another device stands there for as long as the conversation goes on with it
  const isOffered = !model || available.includes(model);
  // A model that is not on the list is put in front: with x and y available and z in use, the list
  // is z, x, y. Without it the select would have a value that matches no option.
  const models = useMemo(
    () => (isOffered ? available : [model, ...available]),
    [available, isOffered, model],
  );
  const connect = useModelSettings();
  // Groups keep the order in which their services first appear, and no group is empty, so the
  // first entry can name it. Global models get a common translated heading instead of a provider's
  // name. The keywords add the technical name and the provider to what the search can match.
  const options = useMemo(
    () =>
      groupModelsByProvider(models).map((group) => ({
        heading:
          group[0]!.provider_scope === "global" ? t("model.source.global") : group[0]!.provider_display_name,
        options: group.map((entry) => ({
          value: entry.id,
          label: entry.display_name,
          keywords: `${entry.model_name} ${entry.provider_display_name}`,
          suffix: contextSize(entry.context_window_tokens),
        })),
      })),
    [models, t],
  );
  // Comes after the hooks, which have to run whether or not a model is known.
  if (!model) return <MissingModels />;
  return (
    <ComboboxSelect
      variant="quiet"
      size="small"
      value={model.id}
      options={options}
      onSelect={(modelId) => void chooseModel(place, modelId)}
      disabled={disabled}
      aria-label={t("model.choice", "模型：{{model}}", { model: model.display_name })}
      searchPlaceholder={t("model.search", "搜索模型")}
      noResults={t("model.notFound", "没有匹配的模型")}
      searchFrom={SEARCHED_FROM}
      popoverWidth={280}
      footer={
        connect && (
          <PopoverClose>
            <Button
              variant="ghost"
              icon={<Plus size={16} />}
              onClick={connect}
              className="w-full justify-start px-2"
            >
              {t("model.connectService", "连接模型服务")}
            </Button>
          </PopoverClose>
        )
      }
    />
  );
}

/** Nothing while they load: the card above the composer says when there are none. */
function MissingModels() {
  const { t } = useTranslation("chat");
  // Without an error nothing is drawn, so a list that is still loading does not look like a
  // failure.
  const error = useModelStore((state) => state.modelLoadError);
  if (!error) return null;
  const retry = () => void useModelStore.getState().refreshModelsIfStale();
  return (
    <Button variant="quiet" size="small" icon={<RotateCw size={14} />} title={error} onClick={retry}>
      {t("model.loadAgain", "模型列表加载失败，点击重试")}
    </Button>
  );
}

/** How hard the model thinks, and how it answers, as far as one can choose. */
function ModelParamPopover({ place, disabled }: ChoiceProps) {
  const { t } = useTranslation("chat");
  const { model, overrides } = useTurnModel(place);
  // Gives nothing when the model offers no choice of thinking, and the effort part of the menu
  // then drops out.
  const thinking = useMemo(() => getReasoningControl(model), [model]);
  const profiles = model?.runtime_profile.performance_profiles ?? [];
  // With neither efforts nor profiles the menu would be empty, so the button goes too.
  if (!thinking && profiles.length === 0) return null;
  const nameOfEffort = (value: string) => {
    // An effort without a known name is shown by its raw value, so a new level from the catalogue
    // stays selectable.
    const key = EFFORT_NAMES[value];
    return key ? t(key) : value;
  };
  const effort = thinking && thinkingValue(thinking, overrides);
  // A stored profile counts only if this model offers it. One that was chosen for another model
  // and is missing here falls back to the default.
  const profile = profiles.find((known) => known === overrides?.performance_profile) ?? DEFAULT_PROFILE;
  // Takes the key first and returns the handler for the value, so both radio groups share it. The
  // key for thinking comes from the model's control, because it can differ between models.
  const choose = (key: ModelParamChange["key"]) => (value: string) =>
    void chooseAnswers(place, { key, value });
  // The button names the effort when there is one and otherwise the profile. The separator appears
  // only when both groups do.
  return (
    <Menu>
      <MenuTrigger>
        <Button variant="quiet" size="small" disabled={disabled}>
          {effort
            ? t("model.effort.current", "思考强度：{{level}}", { level: nameOfEffort(effort) })
            : t(`model.performanceProfile.${profile}`)}
          <ChevronDown size={12} aria-hidden className="text-faint" />
        </Button>
      </MenuTrigger>
      <MenuContent side="top">
        {thinking && (
          <MenuRadioGroup value={effort!} onValueChange={choose(thinking.key)}>
            {thinking.values.map((level) => (
              <MenuRadioItem key={level} value={level}>
                {nameOfEffort(level)}
              </MenuRadioItem>
            ))}
          </MenuRadioGroup>
        )}
        {thinking && profiles.length > 0 && <MenuSeparator />}
        {profiles.length > 0 && (
          <>
            <MenuLabel title={t("model.performanceProfile.tooltip", "影响整体响应偏好；与思考深度相互独立")}>
              {t("model.performanceProfile.section", "响应策略")}
            </MenuLabel>
            <MenuRadioGroup value={profile} onValueChange={choose("performance_profile")}>
              {profiles.map((known) => (
                <MenuRadioItem key={known} value={known}>
                  {t(`model.performanceProfile.${known}`)}
                </MenuRadioItem>
              ))}
            </MenuRadioGroup>
          </>
        )}
      </MenuContent>
    </Menu>
  );
}
