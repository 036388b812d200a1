/*
 * Takes the deck to a conversation and puts the form for a new deck into its composer. The scope
 * key from takeToChat leads the later steps, and without one nothing more happens. The form is
 * registered before it is added, because addPreset is given only its id.
 */
import { addPreset } from "#src/chat/runtime/addPreset.ts";
import { composerContent } from "#src/chat/runtime/composerState.ts";
import { type PresetState, registerComposerPreset } from "#src/chat/runtime/presets.ts";
import { takeToChat } from "#src/opening/takeToChat.ts";
import i18n from "#src/services/i18n.ts";
import type { TabContext } from "#src/shell/contextRegistry.ts";
import { toast } from "#src/ui/toast.tsx";
import { createSlidePreset } from "./createSlidePreset.ts";

interface SlideRequest {
  slideId: string;
  slideTitle: string;
  source?: string;
  initialState?: PresetState;
}

/** Opens the conversation with a form in which people say what kind of deck they want. */
export function requestSlideAgent(
  { tabScopeKey }: TabContext,
  { slideId: id, slideTitle: title, source = "editor_toolbar", initialState }: SlideRequest,
): void {
  const scopeKey = takeToChat({ type: "kivslide", id, title }, tabScopeKey);
  if (!scopeKey) return;
  // Asked before addPreset runs: afterwards the composer would hold the new form, and the notice
  // could no longer tell whether an earlier one was replaced.
  if (composerContent(scopeKey).preset)
    toast({
      title: i18n.t("kivslide:requestAgent.replacingPreset.title"),
      description: i18n.t("kivslide:requestAgent.replacingPreset.desc"),
    });
  const preset = createSlidePreset();
  registerComposerPreset(preset);
  addPreset(scopeKey, {
    presetId: preset.id,
    triggerContext: { source, current_slide_id: id, ...(title && { current_slide_title: title }) },
    ...(initialState && { initialState }),
  });
}
