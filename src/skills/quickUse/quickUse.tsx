/*
 * Draws a button for each ready-made task of a skill. Pressing one puts the skill's command before
 * the task's words and opens a task, either with the plain prompt or with a registered preset
 * whose gaps the person fills.
 */
import type { SkillRecord } from "#protocol/api/skills.ts";
import { registerComposerPreset } from "#src/chat/runtime/presets.ts";
import { openTaskWith } from "#src/chat/sessions/openTaskWith.ts";
import { Button } from "#src/ui/button.tsx";
import { getSkillCommand } from "../catalog/search.ts";
import { collectQuickUsePresets, type QuickUseDescriptor } from "./presets.ts";

/** Ready-made tasks of a skill, which begin a new one with their words. */
export function QuickUse({ skill, onUsed }: { skill: SkillRecord; onUsed: () => void }) {
  const presets = collectQuickUsePresets(skill);
  const use = (preset: QuickUseDescriptor) => {
    // Called before anything opens, whichever way the task begins.
    onUsed();
    const prompt = `${getSkillCommand(skill)} ${preset.promptTemplate}`;
    // without gaps there is nothing to fill
    if (preset.variables.length === 0) return openTaskWith({ prompt });
    // Has to come before openTaskWith, which is given only the id. The copy carries the prompt
    // with the command in front.
    registerComposerPreset({ ...preset, promptTemplate: prompt });
    return openTaskWith({ preset: { presetId: preset.id } });
  };
  // Nothing is drawn for a skill without tasks, not even the empty box.
  if (presets.length === 0) return null;
  return (
    <div className="flex flex-wrap gap-2">
      {presets.map((preset) => (
        <Button key={preset.id} onClick={() => use(preset)}>
          {preset.labelKey}
        </Button>
      ))}
    </div>
  );
}
