/*
 * Shows three selects for one animation: effect, trigger and duration. Each select takes its value
 * from the animation passed in and reports only the field that was changed, so the row holds no
 * draft and shows a new value once the caller has stored it.
 */
import { useTranslation } from "react-i18next";
import { getAnimationPresetGroups } from "#protocol/slides/animations.ts";
import type { AnimationTrigger, SlideAnimation } from "#protocol/slides/model.ts";
import { Select } from "#src/ui/select.tsx";
import { Setting } from "../edit/settings.tsx";

/**
 * This order is the order of the choices. The check with satisfies rejects a value that is no
 * trigger, but doesn't notice one that is left out.
 */
const TRIGGERS = ["click", "meantime", "auto"] as const satisfies AnimationTrigger[];
/** Milliseconds. */
const DURATIONS = [200, 300, 500, 800, 1000, 1500, 2000, 3000, 5000];

export interface AnimationOptionRowProps {
  anim: SlideAnimation;
  /**
   * Gets one field per call, such as a new duration alone; the caller merges it into the
   * animation.
   */
  onUpdate: (changes: Partial<Pick<SlideAnimation, "effect" | "trigger" | "duration">>) => void;
  /**
   * Must have a text for every trigger, as each choice looks its own up here.
   */
  triggerLabels: Readonly<Record<AnimationTrigger, string>>;
  /** `label` is what an effect is called where the catalogue of texts has no name for it. */
  resolveEffectLabel: (name: string, label: string) => string;
  effectLabel: string;
  triggerLabel: string;
  durationLabel: string;
}

/** How an animation looks, when it begins, and how long it takes. */
export function AnimationOptionRow({ anim, onUpdate, ...texts }: AnimationOptionRowProps) {
  const { t } = useTranslation("kivslide");
  const { effectLabel, triggerLabel, durationLabel, triggerLabels, resolveEffectLabel } = texts;
  // one from an office file may take any time
  const durations = [...new Set([...DURATIONS, anim.duration])].sort((one, other) => one - other);
  // A duration of 750 gives ten choices, with 750 between 500 and 800; one of 500 leaves nine,
  // because the set drops the double. The current value therefore has a choice to match. The
  // select works with strings, so durations are turned into text for it and back into numbers for
  // the update.
  return (
    <div className="flex flex-col gap-1 pt-1 pr-2 pb-2 pl-8">
      <Setting label={effectLabel}>
        <Select
          aria-label={effectLabel}
          className="w-34"
          value={anim.effect}
          onValueChange={(effect) => onUpdate({ effect })}
          options={getAnimationPresetGroups(anim.type).map(({ groupKey, groupName, effects }) => ({
            heading: t(`animation.group.${groupKey}` as "animation.group.fade", groupName),
            options: effects.map(({ name, label }) => ({
              value: name,
              label: resolveEffectLabel(name, label),
            })),
          }))}
        />
      </Setting>
      <Setting label={triggerLabel}>
        <Select
          aria-label={triggerLabel}
          className="w-34"
          value={anim.trigger}
          onValueChange={(trigger) => onUpdate({ trigger })}
          options={TRIGGERS.map((value) => ({ value, label: triggerLabels[value] }))}
        />
      </Setting>
      <Setting label={durationLabel}>
        <Select
          aria-label={durationLabel}
          className="w-34"
          value={String(anim.duration)}
          onValueChange={(duration) => onUpdate({ duration: Number(duration) })}
          options={durations.map((duration) => ({ value: String(duration), label: `${duration}ms` }))}
        />
      </Setting>
    </div>
  );
}
