import type { ComponentType } from "react";
import { useEffect } from "react";
import { isRecord, text } from "#src/bridge/values.ts";
import { addPreset } from "#src/chat/runtime/addPreset.ts";
import {
  type ComposerPresetDescriptor,
  type ComposerRendererProps,
  getComposerPreset,
  listComposerPresets,
  type PresetActivation,
  registerComposerPreset,
  registerComposerRenderer,
} from "#src/chat/runtime/presets.ts";

/** What code in this page can call that is no part of the build, such as a browser extension's or a test's. */
const API = {
  register({ descriptor, renderer }: Registration) {
    registerComposerPreset(descriptor);
    if (renderer && descriptor.renderer) registerComposerRenderer(descriptor.renderer, renderer);
  },
  activate: (activation: PresetActivation) =>
    void window.dispatchEvent(new CustomEvent(ACTIVATED, { detail: activation })),
  get: getComposerPreset,
  list: listComposerPresets,
};

interface Registration {
  descriptor: ComposerPresetDescriptor;
  renderer?: ComponentType<ComposerRendererProps>;
}

const ACTIVATED = "norvane:composer-preset";

export const installComposerPresetApi = () => Object.assign(window, { norvaneComposerPresets: API });

/** What is activated by an event goes into the composer in sight. */
export function useComposerPresetEvents(scopeKey: string): void {
  useEffect(() => {
    const take = (event: Event) => {
      const detail: unknown = event instanceof CustomEvent ? event.detail : undefined;
      if (isRecord(detail) && text(detail["presetId"]))
        addPreset(scopeKey, detail as unknown as PresetActivation);
    };
    window.addEventListener(ACTIVATED, take);
    return () => window.removeEventListener(ACTIVATED, take);
  }, [scopeKey]);
}
