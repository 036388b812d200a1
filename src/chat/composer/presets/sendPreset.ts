import type { ContentBlock } from "#protocol/agent/messages.ts";
import {
  getComposerPreset,
  buildComposerPresetBlock,
  type ComposerPresetEntry,
  storedState,
} from "#src/chat/runtime/presets.ts";
import type { ChatAttachment } from "#src/chat/runtime/types.ts";
import {
  answeredValues,
  type FieldValues,
  filesIn,
  isUploading,
  problemIn,
  valuesInSight,
} from "#src/chat/view/formFields.tsx";
import type { Obstacle } from "../send/obstacle.ts";
import { renderQuickUseTemplate } from "./renderQuickUseTemplate.ts";
import { activeFields, valuesIn } from "#src/chat/view/presetFields.ts";

export { showProblems } from "./refusals.ts";

/** What keeps a form from being sent. */
export function obstacleInPreset(preset: ComposerPresetEntry): Obstacle | null {
  if (isUploading(seenIn(preset))) return "uploading";
  const problem = problemIn(activeFields(preset), valuesIn(preset.state));
  if (problem) return { inForm: problem };
  const isReady = getComposerPreset(preset.presetId)?.canSubmit?.(preset.state) ?? true;
  return isReady ? null : { inForm: undefined };
}

/** Files in it go with the message, too, which makes them the conversation's. */
export function buildPresetPayload(preset: ComposerPresetEntry): {
  block: ContentBlock;
  files: readonly ChatAttachment[];
} {
  const { presetId, form, state, triggerContext } = preset;
  const values = valuesIn(state);
  const own = getComposerPreset(presetId)?.serializeForSend?.(state, triggerContext);
  const params = {
    ...answeredValues(activeFields(preset), values),
    ...fileIdsOf(seenIn(preset)),
    ...(form.skillKey && { skill_key: form.skillKey }),
    ...(form.promptTemplate && {
      rendered_prompt: renderQuickUseTemplate(form.promptTemplate, form.variables, state),
    }),
  };
  const stored = { ...preset, state: storedState(state) };
  return {
    block: own ? { ...own, composer: stored } : buildComposerPresetBlock(stored, params),
    files: filesIn(seenIn(preset)),
  };
}

/** What shows of a preset. A form with a look of its own may keep more than its fields. */
function seenIn(preset: ComposerPresetEntry): FieldValues {
  const values = valuesIn(preset.state);
  return { ...values, ...valuesInSight(activeFields(preset), values) };
}

/** The ids of files in a form's values, by which they can be read later: each stands beside its address. */
const fileIdsOf = (values: FieldValues) =>
  Object.fromEntries(
    Object.entries(values).flatMap(([key, value]) => {
      const ids = filesIn(value).flatMap(({ fileId }) => fileId ?? []);
      if (ids.length === 0) return [];
      return [ids.length === 1 ? [`${key}_file_id`, ids[0]] : [`${key}_file_ids`, ids]];
    }),
  );
