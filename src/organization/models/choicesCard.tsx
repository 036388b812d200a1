/*
 * Draws a card with one model picker per kind of choice and hands a pick to `choose`. The card
 * decides which kinds appear, and a picker joins the entries for following somebody else, this
 * computer's models and the listed services' models into one list. What a picker shows is looked
 * up in order: the pick still being saved, then a usable model of this computer, then the
 * settings. The settings come in as a prop and are never changed here, so a saved pick stays
 * visible only through the reload that `choose` waits for.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { ModelRecord, ModelSettings } from "#protocol/api/llm.ts";
import { isDeviceModel } from "#protocol/host/openaiCodex.ts";
import { useDeviceModels } from "#src/chat/runtime/deviceModels.ts";
import { useModelStore } from "#src/chat/runtime/useModelStore.ts";
import { TitledCard } from "#src/ui/page.tsx";
import { Select, type SelectOption, type SelectSection } from "#src/ui/select.tsx";
import {
  type ChoiceKind,
  choose,
  chosenHere,
  chosenIn,
  FOLLOW_MAIN,
  FOLLOW_ORGANIZATION,
} from "./choices.ts";

interface ChoicesCardProps {
  organizationId: string;
  isPersonal: boolean;
  /** Whether the person may choose for the whole organisation. */
  mayShare: boolean;
  settings: ModelSettings;
}

/** Which models answer where nobody has chosen one in the conversation. */
export function ChoicesCard({ organizationId, isPersonal, mayShare, settings }: ChoicesCardProps) {
  const { t } = useTranslation("organization");
  // The order of this array is the order on the card: the person's own choices stand first, the
  // shared ones are appended.
  const kinds: ChoiceKind[] = ["own", "ownSubagents"];
  // somebody's own models answer nobody else
  if (mayShare && settings.models.some(({ provider_scope }) => provider_scope !== "user"))
    kinds.push("shared", "sharedSubagents");
  // Names all four kinds even if only two are shown; the `Record` type makes a kind without a name
  // a type error.
  const names: Record<ChoiceKind, string> = {
    own: isPersonal ? t("llm.defaultConfig.agents", "Agent") : t("llm.default.userLabel"),
    shared: t("llm.default.organizationLabel"),
    ownSubagents: t("llm.defaultConfig.subagents", "子 Agent"),
    sharedSubagents: t("llm.defaultConfig.sharedSubagents", "团队的子 Agent"),
  };
  return (
    <TitledCard title={t("llm.defaultConfig.title", "默认模型")}>
      <ul className="grid grid-cols-[repeat(auto-fit,minmax(18rem,1fr))] gap-x-6 gap-y-3 p-4">
        {kinds.map((kind) => (
          <li key={kind}>
            <ModelChoice
              label={names[kind]}
              kind={kind}
              organizationId={organizationId}
              isPersonal={isPersonal}
              settings={settings}
            />
          </li>
        ))}
      </ul>
    </TitledCard>
  );
}

interface ModelChoiceProps extends Omit<ChoicesCardProps, "mayShare"> {
  label: string;
  kind: ChoiceKind;
}

function ModelChoice({ label, kind, organizationId, isPersonal, settings }: ModelChoiceProps) {
  const { t } = useTranslation("organization");
  /** What was just chosen shows at once. */
  const [pending, setPending] = useState<string>();
  const isShared = kind === "shared" || kind === "sharedSubagents";
  const isForSubagents = kind === "ownSubagents" || kind === "sharedSubagents";
  // Which entries come in depends on the kind. In a team, "own" gets the organisation and
  // "ownSubagents" gets the organisation, then the main agent. In a personal organisation "own"
  // gets nothing and "ownSubagents" only the main agent, so `follow[0]` below is the main agent or
  // undefined.
  const follow: SelectOption<string>[] = [];
  if (!isShared && !isPersonal)
    follow.push({ value: FOLLOW_ORGANIZATION, label: t("llm.defaultConfig.subagentInheritOrganization") });
  if (isForSubagents) follow.push({ value: FOLLOW_MAIN, label: t("llm.defaultConfig.subagentInherit") });

  // A shared choice must not offer models of scope "user"; the person's own choices may use the
  // whole list.
  const usable = settings.models.filter(({ provider_scope }) => !isShared || provider_scope !== "user");
  // Undefined for the shared kinds, which have no choice kept on this computer.
  const here = useDeviceModels((choices) => chosenHere(choices, organizationId, kind));
  const all = useModelStore((state) => state.availableModels);
  const ofDevice = isShared ? [] : all.filter(({ id }) => isDeviceModel(id));
  // one whose plan is signed out answers nobody
  const isHere = ofDevice.some(({ id }) => id === here);
  // Say "codex:a" is chosen here: while `ofDevice` contains it, it wins over the settings; once it
  // is gone, `chosenIn` decides again, though the choice stays stored.
  const chosen = pending ?? (isHere ? here : chosenIn(settings, kind));
  // somebody's own organisation has nobody else to follow
  const shown = isPersonal && chosen === FOLLOW_ORGANIZATION ? follow[0]?.value : chosen;
  return (
    <div className="flex flex-col gap-1">
      <span className="text-sm font-semibold">{label}</span>
      <Select<string>
        aria-label={label}
        value={shown}
        disabled={pending !== undefined}
        placeholder={
          isForSubagents ? t("llm.defaultConfig.pickSubagentModel") : t("llm.defaultConfig.pick", "选择模型")
        }
        options={[
          ...follow,
          ...(ofDevice.length > 0
            ? [
                {
                  heading: t("llm.defaultConfig.deviceModelGroup", "本机模型 · ChatGPT"),
                  options: ofDevice.map(({ id, display_name }) => ({
                    value: id,
                    label: `${display_name} · ${t("llm.defaultConfig.currentDevice", "仅当前设备")}`,
                  })),
                },
              ]
            : []),
          ...sectionsOf(usable, headingOf),
        ]}
        onValueChange={(next) => {
          // Setting `pending` also disables the picker, so a second pick can't overtake the first.
          // It is cleared only after `choose` has reloaded the models; after a failed save the
          // picker thus falls back to what the settings hold.
          setPending(next);
          void choose(organizationId, kind, next).then(() => setPending(undefined));
        }}
      />
    </div>
  );

  // Has to be a hoisted function declaration: it stands after the `return` that uses it, where a
  // `const` would never get its value.
  function headingOf({ provider_scope, provider_display_name }: ModelRecord): string {
    const source = t(`chat:model.source.${provider_scope}`);
    // by which service they come concerns only whoever runs the installation
    if (provider_scope === "global") return source;
    return isPersonal ? provider_display_name : `${source} · ${provider_display_name}`;
  }
}

/** Each service with its models, in the order of the list. */
function sectionsOf(
  models: readonly ModelRecord[],
  headingOf: (model: ModelRecord) => string,
): SelectSection<string>[] {
  // `Map.groupBy` keeps the order of first appearance and makes no empty groups, so `group[0]`
  // exists. Models of providers a, b, a give two sections: a with two models, then b with one. The
  // first model speaks for its group in the heading, and models that aren't ready stay visible but
  // can't be picked.
  return [...Map.groupBy(models, ({ provider_id }) => provider_id).values()].map((group) => ({
    heading: headingOf(group[0]!),
    options: group.map(({ id, display_name, is_ready }) => ({
      value: id,
      label: display_name,
      disabled: !is_ready,
    })),
  }));
}
