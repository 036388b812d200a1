/*
 * Lets a person switch voice input on or off, choose its shortcut, and keep two lists: hotwords
 * and replacement rules. The voice settings store is the one source for all of it: the parts read
 * from it and write back through changeVoiceSettings with just the fields that change, so nothing
 * waits for a save button. Local state holds what is being typed and whether the built-in words
 * are unfolded. Both lists are replaced by new arrays, and an entry that differs from an existing
 * one only in case is refused, which keeps the React keys distinct.
 */
import { useQuery } from "@tanstack/react-query";
import { ArrowRight, X } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { Button, IconButton } from "#src/ui/button.tsx";
import { Chip } from "#src/ui/chips.tsx";
import { Input } from "#src/ui/input.tsx";
import { useKitTexts } from "#src/ui/kitTexts.ts";
import { StatusNotice } from "#src/ui/notices.tsx";
import { Card, Page, SettingsRow, TitledCard } from "#src/ui/page.tsx";
import { Switch } from "#src/ui/switch.tsx";
import type { Replacement } from "./applyReplacements.ts";
import { ShortcutField } from "./shortcutField.tsx";
import { hearingQuery } from "./speech.ts";
import {
  changeVoiceSettings,
  DEFAULT_VOICE_SHORTCUT,
  LONGEST_WORD,
  MOST_HOTWORDS,
  MOST_RULES,
  PLATFORM_HOTWORDS,
  useVoiceSettingsStore,
} from "./useVoiceSettingsStore.ts";

/** Speaking in place of typing: whether, by which keys, and the words that the person uses. */
export default function VoiceSettingsPanel() {
  const { t, i18n } = useTranslation("settings");
  // Undefined until the query has an answer. The notice below tests for false, so it doesn't flash
  // up in the meantime, and the settings can be changed even where the device can't listen.
  const { data: isPossible } = useQuery(hearingQuery(i18n.language));
  // With enabled off, the rows for the shortcut and the dialog context go away, but the switch
  // changes enabled alone. The two lists below stay open to changes either way.
  const { enabled, enableDialogContext, voiceShortcut } = useVoiceSettingsStore();
  return (
    <Page title={t("sections.voiceHabits", "语音习惯")} subtitle={t("voice.description")}>
      {isPossible === false && (
        <StatusNotice
          title={t("voice.missingTitle", "这台设备无法识别你所用语言的语音")}
          description={t("voice.missingHint", "这里的设置会用于你的其他设备。")}
        />
      )}
      <Card className="divide-y divide-line">
        <SettingsRow title={t("voice.enableLabel", "启用语音输入")} hint={t("voice.enableDesc")}>
          <Switch
            aria-label={t("voice.enableLabel")}
            checked={enabled}
            onCheckedChange={(next) => changeVoiceSettings({ enabled: next })}
          />
        </SettingsRow>
        {enabled && (
          <SettingsRow title={t("voice.shortcutLabel", "快捷键")} hint={t("voice.usageRules")}>
            <ShortcutField
              id="chat.voice"
              label={t("voice.shortcutLabel")}
              value={voiceShortcut}
              defaultValue={DEFAULT_VOICE_SHORTCUT}
              onChange={(keys) => changeVoiceSettings({ voiceShortcut: keys })}
            />
          </SettingsRow>
        )}
        {enabled && (
          <SettingsRow title={t("voice.contextDialogTitle", "当前对话")} hint={t("voice.contextHint")}>
            <Switch
              aria-label={t("voice.contextDialogTitle")}
              checked={enableDialogContext}
              onCheckedChange={(next) => changeVoiceSettings({ enableDialogContext: next })}
            />
          </SettingsRow>
        )}
      </Card>
      <Hotwords />
      <Replacements />
    </Page>
  );
}

/**
 * The person's own words, with the built-in ones on request. Button, message and add all go by the
 * same three values: is there a word, is it known, is the list full.
 */
function Hotwords() {
  const { t } = useTranslation("settings");
  const hotwords = useVoiceSettingsStore((state) => state.hotwords);
  const [typed, setTyped] = useState("");
  const [showsOwn, setShowsOwn] = useState(false);
  // Trimmed once here, so that spaces alone count as nothing typed, and " Ada " is both compared
  // and stored as "Ada".
  const word = typed.trim();
  // Built-in words count as known too, so a copy of one can't take a place in the person's list.
  // Case is ignored: with "Ada" stored, "ada" is refused.
  const isKnown = [...hotwords, ...PLATFORM_HOTWORDS].some((one) => isSame(one, word));
  // Built-in words don't count towards the limit. A stored list that is already longer than the
  // limit is full as well, hence not a test for equality.
  const isFull = hotwords.length >= MOST_HOTWORDS;
  const add = () => {
    // Enter in the field comes here without passing the button, so the button being disabled
    // wouldn't be enough to keep out an empty, known or surplus word.
    if (!word || isKnown || isFull) return;
    changeVoiceSettings({ hotwords: [...hotwords, word] });
    // A refused word never gets this far and stays in the field, where it can be corrected.
    setTyped("");
  };
  return (
    <TitledCard title={t("voice.vocabSection", "热词")} aside={t("voice.vocabHint")}>
      <div className="flex flex-col gap-3 px-4 py-3">
        <div className="flex gap-2">
          <Input
            value={typed}
            maxLength={LONGEST_WORD}
            aria-label={t("voice.vocabPlaceholder", "添加词语")}
            placeholder={t("voice.vocabPlaceholder")}
            onChange={({ target }) => setTyped(target.value)}
            onEnter={add}
            boxClassName="min-w-0 flex-1"
          />
          <Button disabled={!word || isKnown || isFull} onClick={add}>
            {t("voice.add", "添加")}
          </Button>
        </div>
        {(isFull || (word && isKnown)) && (
          <p role="status" className="text-sm text-muted">
            {isFull ? t("voice.vocabFull", { max: MOST_HOTWORDS }) : t("voice.vocabDuplicate", { word })}
          </p>
        )}
        {hotwords.length === 0 ? (
          <p className="text-muted">{t("voice.vocabEmpty", "还没有词语")}</p>
        ) : (
          <ul className="flex flex-wrap gap-1.5">
            {hotwords.map((one) => (
              <li key={one} className="flex min-w-0">
                <Chip
                  label={one}
                  onRemove={() =>
                    changeVoiceSettings({ hotwords: hotwords.filter((other) => other !== one) })
                  }
                />
              </li>
            ))}
          </ul>
        )}
        <div>
          <Button
            variant="ghost"
            size="small"
            aria-expanded={showsOwn}
            onClick={() => setShowsOwn(!showsOwn)}
            className="-ml-2"
          >
            {t("voice.vocabPlatformToggle", { count: PLATFORM_HOTWORDS.length })}
          </Button>
          {showsOwn && (
            <p className="text-sm text-muted">
              {PLATFORM_HOTWORDS.join(" · ")}
              <br />
              {t("voice.vocabPlatformFooter", "内置词语始终生效，无法修改")}
            </p>
          )}
        </div>
      </div>
    </TitledCard>
  );
}

/**
 * The person's rules in the order they were added: a new one goes to the end, and one that is
 * switched off keeps its place.
 */
function Replacements() {
  const { t } = useTranslation("settings");
  const rules = useVoiceSettingsStore((state) => state.rules);
  const [from, setFrom] = useState("");
  const [to, setTo] = useState("");
  // The text to look for is the one required part. The replacement may be empty, and RuleRow then
  // shows the rule as a deletion.
  const sought = from.trim();
  // The first reason that applies is shown: list full, both texts equal, then a rule for the same
  // text. A full list is reported even before anything is typed. Equality is exact, so "ada" to
  // "Ada" is allowed and can correct capitals, while the search for duplicates ignores case, so a
  // second rule for "ADA" is then refused. Two empty fields are not called equal, because the
  // middle test needs a sought text first.
  const problem =
    rules.length >= MOST_RULES
      ? t("voice.rulesFull", { max: MOST_RULES })
      : sought && sought === to.trim()
        ? t("voice.rulesSame", "替换前后的文字相同")
        : rules.some((rule) => isSame(rule.from, sought))
          ? t("voice.rulesDuplicate", { from: sought })
          : "";
  // Takes the complete next list, not a single rule: adding, switching and removing each derive a
  // new array from the rules that are drawn now.
  const change = (next: readonly Replacement[]) => changeVoiceSettings({ rules: next });
  const add = () => {
    // Enter in either field leads here directly, so the button's conditions are tested again.
    if (!sought || problem) return;
    change([...rules, { from: sought, to: to.trim(), enabled: true }]);
    setFrom("");
    setTo("");
  };
  return (
    <TitledCard title={t("voice.rulesSection", "替换规则")} aside={t("voice.rulesHint")}>
      <div className="flex flex-col gap-3 px-4 py-3">
        <div className="flex items-center gap-2">
          <Input
            value={from}
            maxLength={LONGEST_WORD}
            aria-label={t("voice.rulesFromPlaceholder", "要替换的文字")}
            placeholder={t("voice.rulesFromPlaceholder")}
            onChange={({ target }) => setFrom(target.value)}
            onEnter={add}
            boxClassName="min-w-0 flex-1"
          />
          <ArrowRight size={14} aria-hidden className="shrink-0 text-muted" />
          <Input
            value={to}
            maxLength={LONGEST_WORD}
            aria-label={t("voice.rulesToPlaceholder", "替换为")}
            placeholder={t("voice.rulesToPlaceholder")}
            onChange={({ target }) => setTo(target.value)}
            onEnter={add}
            boxClassName="min-w-0 flex-1"
          />
          <Button disabled={!sought || problem !== ""} onClick={add}>
            {t("voice.add", "添加")}
          </Button>
        </div>
        {problem && (
          <p role="status" className="text-sm text-muted">
            {problem}
          </p>
        )}
        {rules.length === 0 && <p className="text-muted">{t("voice.rulesEmpty", "还没有替换规则")}</p>}
      </div>
      {rules.length > 0 && (
        <ul className="divide-y divide-line border-t border-line">
          {rules.map((rule) => (
            <RuleRow
              key={rule.from}
              rule={rule}
              onChange={(enabled) => change(rules.map((one) => (one === rule ? { ...rule, enabled } : one)))}
              onRemove={() => change(rules.filter((one) => one !== rule))}
            />
          ))}
        </ul>
      )}
    </TitledCard>
  );
}

/**
 * A row keeps no state and leaves the list to Replacements, which finds the rule by object
 * identity, so the rule passed in must be the very object from the list.
 */
interface RuleRowProps {
  rule: Replacement;
  /**
   * Gets the state that is wanted, not a request to flip the present one.
   */
  onChange: (enabled: boolean) => void;
  onRemove: () => void;
}

/**
 * Draws one rule. An empty replacement gets a muted placeholder, and a rule that is switched off
 * stays in the list with a mark, so that it can be used again without being typed anew.
 */
function RuleRow({ rule, onChange, onRemove }: RuleRowProps) {
  const { t } = useTranslation("settings");
  const kit = useKitTexts();
  const { from, to, enabled } = rule;
  return (
    <li className="flex items-center gap-2 px-4 py-2">
      <span className="truncate">{from}</span>
      <ArrowRight size={14} aria-hidden className="shrink-0 text-muted" />
      <span className="min-w-0 flex-1 truncate">
        {to || <span className="text-muted">{t("voice.rulesToEmpty", "（删除）")}</span>}
      </span>
      {!enabled && <span className="text-sm text-muted">{t("voice.rulesPaused", "已停用")}</span>}
      <Switch
        size="sm"
        aria-label={t("voice.rulesRemove", { from })}
        checked={enabled}
        onCheckedChange={onChange}
      />
      <IconButton label={kit("common.removeNamed", { name: from })} onClick={onRemove}>
        <X size={14} />
      </IconButton>
    </li>
  );
}

/**
 * Ignores case but not spaces, so callers trim what was typed first. "Ada" and "ADA" are the same,
 * "a b" and "ab" are not.
 */
const isSame = (one: string, other: string) => one.toLowerCase() === other.toLowerCase();
