import type { ComponentType } from "react";
import type { ContentBlock } from "#protocol/agent/messages.ts";
import { isRecord, text } from "#src/bridge/values.ts";
import type { TextKey } from "#src/locales/textKey.ts";
import i18n from "#src/services/i18n.ts";

/** Something that people fill in above their message, and that shapes it: gaps in a text, or a small form. */
export interface PresetForm {
  /** The form's title: a key of the texts, or the words themselves. */
  labelKey: string;
  /** The words that the agent gets, with `{{key}}` for each variable. */
  promptTemplate?: string;
  variables?: readonly ComposerPresetField[];
  fields?: readonly ComposerPresetField[];
  /** More fields, which the person can add. */
  addons?: readonly ComposerPresetAddon[];
  /** Draws it in place of its gaps and fields: "skillQuickUsePreview", or what `registerComposerRenderer` was given. */
  renderer?: string;
  /** The agent reads this skill first. */
  skillKey?: string;
  /** Whether the preset can be taken back, but not folded. */
  readOnly?: boolean;
}

export interface ComposerPresetDescriptor extends PresetForm {
  id: string;
  /** Whose preset it is: "skill", "expert", "kivslide". */
  category: string;
  canSubmit?: (state: PresetState) => boolean;
  /** Makes the block that is sent, in place of what `buildPresetPayload` makes. */
  serializeForSend?: (state: PresetState, triggerContext: TriggerContext | undefined) => ContentBlock;
}

export interface ComposerPresetField {
  key: string;
  /** "input", "textarea", "number", "select", "multiselect", "toggle", "slider", "upload", … */
  type: string;
  label?: string;
  labelKey?: string;
  placeholder?: string;
  description?: string;
  defaultValue?: unknown;
  required?: boolean;
  options?: readonly { value: string; label: string }[];
  validate?: { min?: number; max?: number; maxLength?: number; pattern?: string; type?: "integer" };
  /** What is said of a wrong value, in place of all that can be wrong with it. */
  errorMessage?: string;
  /** How many of twelve columns the field takes. */
  col?: number;
  visibleWhen?: { field: string; equals: unknown };
  config?: Readonly<Record<string, unknown>>;
}

interface ComposerPresetAddon {
  key: string;
  label: string;
  defaultActive?: boolean;
  fields: readonly ComposerPresetField[];
}

export type PresetState = Readonly<Record<string, unknown>>;
type TriggerContext = Readonly<Record<string, unknown>>;

/** A preset that stands in a composer, with what the person has filled in. */
export interface ComposerPresetEntry {
  instanceId: string;
  presetId: string;
  /** Kept with it: after a restart, or on another device, nobody may have registered it yet. */
  form: PresetForm;
  state: PresetState;
  activeAddonKeys: readonly string[];
  triggerContext?: TriggerContext;
  collapsed?: boolean;
}

const descriptors = new Map<string, ComposerPresetDescriptor>();

/** A later registration takes the place of an earlier one. */
export const registerComposerPreset = (descriptor: ComposerPresetDescriptor): void =>
  void descriptors.set(descriptor.id, descriptor);

export const getComposerPreset = (id: string): ComposerPresetDescriptor | undefined => descriptors.get(id);

/** The presets of one category, or all. */
export const listComposerPresets = (category?: string): ComposerPresetDescriptor[] =>
  [...descriptors.values()].filter((descriptor) => !category || descriptor.category === category);

/** A function where the state may have changed meanwhile, as when a file has arrived. */
export type PresetChange = PresetState | ((before: PresetState) => PresetState);

export interface ComposerRendererProps {
  preset: ComposerPresetEntry;
  onChange: (change: PresetChange) => void;
}

const renderers = new Map<string, ComponentType<ComposerRendererProps>>();

export const registerComposerRenderer = (key: string, renderer: ComponentType<ComposerRendererProps>): void =>
  void renderers.set(key, renderer);

export const getComposerRenderer = (key = ""): ComponentType<ComposerRendererProps> | undefined =>
  renderers.get(key);

export interface PresetActivation {
  presetId: string;
  /** What brought the preset there; goes along with the message. */
  triggerContext?: TriggerContext;
  /** What the form begins with; counts before the defaults. */
  initialState?: PresetState;
}

/** A form as it begins; nothing for one that nobody has registered. */
export function newPreset({
  presetId,
  triggerContext,
  initialState,
}: PresetActivation): ComposerPresetEntry | null {
  const descriptor = getComposerPreset(presetId);
  if (!descriptor) return null;
  const form = formOf(descriptor);
  const active = (form.addons ?? []).filter(({ defaultActive }) => defaultActive);
  return {
    instanceId: crypto.randomUUID().slice(0, 8),
    presetId,
    form,
    state: { ...defaultsOf(form), ...initialState },
    activeAddonKeys: active.map(({ key }) => key),
    ...(triggerContext && { triggerContext }),
  };
}

/** What can leave the window: of its files those that are stored, without their bytes. */
export const storedState = (state: PresetState): PresetState =>
  Object.fromEntries(
    Object.entries(state).map(([key, value]) => [
      key,
      Array.isArray(value) ? value.flatMap(storedEntry) : isRecord(value) ? storedState(value) : value,
    ]),
  );

function storedEntry(entry: unknown): unknown[] {
  if (!isRecord(entry)) return [entry];
  const { file: _file, ...stored } = entry;
  return stored["fileId"] ? [stored] : [];
}

/** A preset's form with the files that only this window has, as they haven't arrived. */
export function withComingFiles(state: PresetState, own: PresetState): PresetState {
  const coming = Object.entries(own).flatMap(([key, value]) => {
    const stored = state[key];
    if (isRecord(value)) return isRecord(stored) ? [[key, withComingFiles(stored, value)]] : [];
    const files = Array.isArray(value) ? value.filter((entry) => isRecord(entry) && !entry["fileId"]) : [];
    return files.length > 0 ? [[key, [...(Array.isArray(stored) ? stored : []), ...files]]] : [];
  });
  return { ...state, ...Object.fromEntries(coming) };
}

/** Whether a form has nothing in it but what it came with. */
export function isUntouched({ form, state }: ComposerPresetEntry): boolean {
  const defaults = defaultsOf(form);
  return Object.entries(state).every(([key, value]) => !value || value === defaults[key]);
}

/** The words themselves, or what their key says. */
export const presetTitle = ({ form: { labelKey } }: Pick<ComposerPresetEntry, "form">): string =>
  i18n.exists(labelKey) ? i18n.t(labelKey as TextKey) : labelKey;

/** A preset as a message carries it: words for the model, and the form for whoever writes it anew. */
export function buildComposerPresetBlock(preset: ComposerPresetEntry, params: PresetState): ContentBlock {
  const { presetId, triggerContext = {} } = preset;
  return {
    type: "composer_preset",
    preset_id: presetId,
    params,
    ...(Object.keys(triggerContext).length > 0 && { trigger_context: triggerContext }),
    composer: preset,
  };
}

/** The form that a block brings, if it brings one. */
export function presetOfBlock(block: ContentBlock): ComposerPresetEntry | undefined {
  const { composer } = block as { composer?: unknown };
  if (!isPresetBlock(block) || !isRecord(composer)) return undefined;
  const { instanceId, presetId, form, state, activeAddonKeys } = composer;
  const isWhole =
    text(instanceId) && text(presetId) && isRecord(form) && isRecord(state) && Array.isArray(activeAddonKeys);
  return isWhole ? (composer as unknown as ComposerPresetEntry) : undefined;
}

/** What a preset in a message says to the agent, where that is a text. */
export function promptOfPreset(block: ContentBlock): string | undefined {
  const { params } = block as { params?: unknown };
  return isPresetBlock(block) && isRecord(params) ? text(params["rendered_prompt"]) : undefined;
}

/**
 * The words by which people know the message again: a form of fields has no whole text, but what they have written in
 * it.
 */
export function wordsOfPreset(block: ContentBlock): string | undefined {
  const { form, state = {} } = presetOfBlock(block) ?? {};
  const written = (form?.fields ?? []).filter(({ type }) => type === "input" || type === "textarea");
  return promptOfPreset(block) ?? written.flatMap(({ key }) => text(state[key]) ?? [])[0];
}

export const isPresetBlock = ({ type }: ContentBlock): boolean =>
  type === "composer_preset" || type === "norvane_composer_preset";

function formOf(descriptor: ComposerPresetDescriptor): PresetForm {
  const { id: _id, category: _category, canSubmit: _can, serializeForSend: _serialize, ...form } = descriptor;
  return form;
}

function defaultsOf({ variables = [], fields = [], addons = [] }: PresetForm): PresetState {
  const active = addons.filter(({ defaultActive }) => defaultActive);
  const all = [...variables, ...fields, ...active.flatMap((addon) => addon.fields)];
  const given = all.filter(({ defaultValue }) => defaultValue !== undefined);
  return Object.fromEntries(given.map(({ key, defaultValue }) => [key, defaultValue]));
}
