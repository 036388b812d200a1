/*
 * Shows the form held in one composer's content and writes what people do in it back there. Edits
 * go through changePreset as updates of the entry as it then is, so the components keep no answers
 * of their own. The body is drawn by a registered renderer if there is one, otherwise from the
 * template, the fields and the addons that are switched on. When the count of refusals rises,
 * problems are marked and the first invalid control gets the focus.
 */
import { ChevronDown, X } from "lucide-react";
import { useEffect, useId, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { changePreset } from "#src/chat/runtime/addPreset.ts";
import { useComposerContent } from "#src/chat/runtime/composerState.ts";
import { isTeacherForm } from "#src/chat/runtime/experts.ts";
import {
  type ComposerPresetEntry,
  getComposerRenderer,
  type PresetChange,
  presetTitle,
} from "#src/chat/runtime/presets.ts";
import {
  answersAround,
  FieldBox,
  FieldGroupList,
  type FieldValues,
  filesIn,
  ProblemsShown,
  shownFields,
  stopFormUpload,
} from "#src/chat/view/formFields.tsx";
import { Button, IconButton } from "#src/ui/button.tsx";
import { ToggleChip } from "#src/ui/chips.tsx";
import { cx } from "#src/ui/className.ts";
import { useRefusalsOf } from "./refusals.ts";
import { removeForm, wordsInForm } from "./removeForm.ts";
import { InlinePromptTemplate } from "./inlinePromptTemplate.tsx";
import { asFormFields, valuesIn } from "#src/chat/view/presetFields.ts";
import "./quickUsePreview.tsx";

/** What people have told a teacher outlives the form. */
const keptWords = (preset: ComposerPresetEntry): string =>
  isTeacherForm(preset.presetId) ? wordsInForm(preset) : "";

/** What is filled in above the words of the next message. */
export default function ComposerPresetCard({ scopeKey }: { scopeKey: string }) {
  const preset = useComposerContent(scopeKey, (content) => content.preset);
  // The instance id as key makes each form start with a fresh card. Without it, the renderer that
  // Body picks once and the refusals already seen would carry over to the next form.
  return preset && <Card key={preset.instanceId} scopeKey={scopeKey} preset={preset} />;
}

function Card({ scopeKey, preset }: { scopeKey: string; preset: ComposerPresetEntry }) {
  const { t } = useTranslation(["composerPreset", "context"]);
  const [titleId, bodyId] = [useId(), useId()];
  const { instanceId, form, collapsed = false } = preset;
  // The instance is named in each update, so a late one, such as from an upload, reaches this form
  // and not another that has taken its place.
  const change = (update: (preset: ComposerPresetEntry) => ComposerPresetEntry) =>
    changePreset(scopeKey, instanceId, update);
  const body = useRef<HTMLDivElement>(null);
  const refusals = useRefusalsOf(instanceId);
  // Starts with the count at mounting: a card that is mounted again after a refusal still marks
  // its problems, but doesn't take the focus.
  const seenRefusals = useRef(refusals);
  useEffect(() => {
    if (refusals === seenRefusals.current) return;
    seenRefusals.current = refusals;
    // Works only after the render that unfolds the card and marks the controls, as nothing inside
    // a hidden element can be focused. showProblems unfolds the form before it raises the count.
    body.current?.querySelector<HTMLElement>("[aria-invalid=true]")?.focus();
  }, [refusals]);
  const kept = keptWords(preset);
  const remove = () => {
    // Goes through the whole state, so files in fields that don't show at the moment are stopped,
    // too. This comes before the form is taken away.
    for (const { id } of filesIn(valuesIn(preset.state))) stopFormUpload(id);
    removeForm(scopeKey, kept);
  };
  // Folding hides the body but leaves it mounted, so the ref above still finds its controls. A
  // read-only form has one button to cancel instead of those to fold and close.
  return (
    <section aria-labelledby={titleId} className="border-b border-line">
      <header className="flex items-center gap-1 py-1 pr-1 pl-3">
        <h2 id={titleId} className="min-w-0 flex-1 truncate font-semibold">
          {presetTitle(preset)}
        </h2>
        {form.readOnly ? (
          <Button size="small" onClick={remove}>
            {t("context:skills.quickUse.cancelAction", "取消使用")}
          </Button>
        ) : (
          <>
            <IconButton
              size="small"
              label={collapsed ? t("card.expand", "展开") : t("card.collapse", "折叠")}
              aria-expanded={!collapsed}
              aria-controls={bodyId}
              onClick={() => change((now) => ({ ...now, collapsed: !collapsed }))}
            >
              <ChevronDown size={14} className={cx("transition-transform", !collapsed && "rotate-180")} />
            </IconButton>
            <IconButton
              size="small"
              label={
                kept ? t("card.closeExpertForm", "关闭表单，内容保留到输入框") : t("card.remove", "移除")
              }
              onClick={remove}
            >
              <X size={14} />
            </IconButton>
          </>
        )}
      </header>
      <div ref={body} id={bodyId} hidden={collapsed} className="max-h-90 overflow-y-auto px-3 pb-3">
        <ProblemsShown value={refusals > 0}>
          <Body preset={preset} change={change} />
        </ProblemsShown>
      </div>
    </section>
  );
}

interface BodyProps {
  preset: ComposerPresetEntry;
  change: (update: (preset: ComposerPresetEntry) => ComposerPresetEntry) => void;
}

function Body({ preset, change }: BodyProps) {
  const { renderer, promptTemplate, variables, fields = [], addons = [] } = preset.form;
  // Merges a part into the newest state: { pages: 5 } on { topic: "Lamps", pages: 10 } gives {
  // topic: "Lamps", pages: 5 }. Keys that aren't named stay, so no key can be removed this way.
  const onChange = (update: PresetChange) =>
    change((now) => {
      const changed = typeof update === "function" ? update(now.state) : update;
      return { ...now, state: { ...now.state, ...changed } };
    });
  // it stays the same as long as the card stands
  const [Renderer] = useState(() => getComposerRenderer(renderer));
  if (Renderer) return <Renderer preset={preset} onChange={onChange} />;

  const active = addons.filter(({ key }) => preset.activeAddonKeys.includes(key));
  // The form's own fields and those of active addons are handed to shownFields together, not group
  // by group; list then picks the share of each group.
  const all = asFormFields([...fields, ...active.flatMap((addon) => addon.fields)]);
  const values = valuesIn(preset.state);
  const shown = shownFields(all, values);
  // Fields are matched to their group by key alone, so keys have to differ between the form and
  // its addons.
  const list = (own: readonly { key: string }[]) => ({
    fields: shown.filter(({ key }) => own.some((field) => field.key === key)),
    values,
    around: answersAround(all, shown, values),
    // Unlike onChange above, this takes the whole new state: a key that the update leaves out is
    // gone.
    onChange: (update: (before: FieldValues) => FieldValues) =>
      change((now) => ({ ...now, state: update(valuesIn(now.state)) })),
  });
  /** Switches a group on or off. What was in one that is taken away goes with it. */
  const toggle = (key: string) =>
    change((now) => {
      // Switching on adds the key and writes no values for the new fields.
      if (!now.activeAddonKeys.includes(key))
        return { ...now, activeAddonKeys: [...now.activeAddonKeys, key] };
      // With an addon whose one field is avoid, { topic: "Lamps", avoid: "numbers" } becomes {
      // topic: "Lamps" }. Key and answers go in the same update, so no answer is left without its
      // group.
      const gone = addons.find((addon) => addon.key === key)?.fields.map((field) => field.key) ?? [];
      return {
        ...now,
        activeAddonKeys: now.activeAddonKeys.filter((other) => other !== key),
        state: Object.fromEntries(Object.entries(now.state).filter(([name]) => !gone.includes(name))),
      };
    });
  return (
    <div className="flex flex-col gap-3">
      {promptTemplate && variables && (
        <InlinePromptTemplate
          template={promptTemplate}
          variables={variables}
          state={preset.state}
          onChange={onChange}
        />
      )}
      {fields.length > 0 && <FieldGroupList {...list(fields)} />}
      {active.map(({ key, label, fields: own }) => (
        <FieldBox key={key} title={label}>
          <FieldGroupList {...list(own)} />
        </FieldBox>
      ))}
      {addons.length > 0 && (
        <div className="flex flex-wrap gap-1.5">
          {addons.map(({ key, label }) => (
            <ToggleChip key={key} isOn={preset.activeAddonKeys.includes(key)} onToggle={() => toggle(key)}>
              {label}
            </ToggleChip>
          ))}
        </div>
      )}
    </div>
  );
}
