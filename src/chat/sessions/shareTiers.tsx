/*
 * Translates between the two permissions of a shared task, copying and chatting, and one named
 * tier with its icon and words. The badge starts from the two flags, while the picker's options
 * start from the tier, pass through the permission table and come back as a description, so both
 * directions have to agree. The picker keeps no state of its own: it shows the value it is given
 * and reports each choice through its callback.
 */
import { Eye, GitFork, MessagesSquare, Forward } from "lucide-react";
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import i18n from "#src/services/i18n.ts";
import { Checkbox } from "#src/ui/choice.tsx";
import { Select, type SelectOption } from "#src/ui/select.tsx";
import { Tooltip } from "#src/ui/tooltip.tsx";

/** What a colleague may do in somebody's task: follow it, copy it as well, or speak to its agent. */
export type ShareTier = "view" | "fork" | "control";

/** "continue": the colleague goes on in a task of their own. */
export type ShareIntentTier = ShareTier | "continue";

/**
 * The way back from these flags is `tierOf`; a changed row here needs the same change there, or an
 * option would show another tier's words.
 */
export const TIER_PERMISSIONS: Record<ShareTier, { canFork: boolean; canChat: boolean }> = {
  view: { canFork: false, canChat: false },
  fork: { canFork: true, canChat: false },
  control: { canFork: false, canChat: true },
};

/**
 * Chatting outweighs copying: (true, false) gives "fork", but (true, true) gives "control", just
 * as (false, true) does.
 */
const tierOf = (canFork: boolean, canChat: boolean): ShareTier =>
  canChat ? "control" : canFork ? "fork" : "view";

const ICONS = { view: Eye, fork: GitFork, control: MessagesSquare };

export function describeShareTier(canFork: boolean, canChat: boolean) {
  const level = tierOf(canFork, canChat);
  // Looked up at each call, so that the words follow the current language; a constant of the
  // module would keep the language of its first load.
  const texts = {
    view: [
      i18n.t("chat:shareTier.viewTitle", "实时查看"),
      i18n.t("chat:shareTier.viewDesc", "跟进任务进展，不能操作你的现场。"),
    ],
    fork: [
      i18n.t("chat:shareTier.forkTitle", "查看并抄走"),
      i18n.t("chat:shareTier.forkDesc", "可实时查看，并复制成自己的任务继续推进。"),
    ],
    control: [
      i18n.t("chat:shareTier.controlTitle", "实时协作"),
      i18n.t("chat:shareTier.controlDesc", "可在你的任务里发言驱动 Agent；执行、审批与费用仍在你这边。"),
    ],
  } as const;
  const [title, description] = texts[level];
  return { level, title, description };
}

export function ShareTierBadge({ canFork, canChat }: { canFork: boolean; canChat: boolean }) {
  // Called for its effect alone: it renders the badge again when the language changes, which
  // `describeShareTier` can't do, as it reads `i18n` directly.
  useTranslation("chat");
  const { level, title, description } = describeShareTier(canFork, canChat);
  const Icon = ICONS[level];
  return (
    <Tooltip content={description} side="top" align="start" delay={300}>
      <span className="inline-flex min-w-0 items-center gap-1 text-sm text-muted">
        <Icon size={12} aria-hidden className="shrink-0" />
        <span className="truncate">{title}</span>
      </span>
    </Tooltip>
  );
}

/** Whether a colleague who follows the task may copy it is asked by itself. */
function buildShareIntentOptions(): SelectOption<Exclude<ShareIntentTier, "fork">>[] {
  // "fork" is missing on purpose, as the picker shows it as "view" with a ticked box.
  const tiers = (["view", "control"] as const).map((value) => {
    const { canFork, canChat } = TIER_PERMISSIONS[value];
    const { title, description } = describeShareTier(canFork, canChat);
    const Icon = ICONS[value];
    return option(value, <Icon size={14} />, title, description);
  });
  // "continue" grants nothing in the running task, so it has no row in `TIER_PERMISSIONS` and
  // brings its own words.
  return [
    ...tiers,
    option(
      "continue",
      <Forward size={14} />,
      i18n.t("chat:shareSession.intentContinue", "交给同事继续"),
      i18n.t("chat:shareSession.intentContinueHint", "冻结上下文，创建对方自己的任务"),
    ),
  ];
}

/**
 * The type parameter keeps each value a literal such as "view"; with a plain string the list would
 * no longer fit its declared type.
 */
function option<Value extends string>(value: Value, icon: ReactNode, label: string, description: string) {
  return { value, icon, label, description };
}

interface ShareTierPickerProps {
  /**
   * For "fork" the select shows "view" and the box is ticked. Going from "fork" to "control" and
   * back reports "view", so the permission to copy has to be ticked anew.
   */
  value: ShareIntentTier;
  onChange: (value: ShareIntentTier) => void;
  disabled?: boolean;
}

/** How a colleague shall have a task. Whoever only follows it may be let copy it. */
export function ShareTierPicker({ value, onChange, disabled = false }: ShareTierPickerProps) {
  const { t } = useTranslation(["chat", "kivchat"]);
  const label = t("shareSession.tierLabel", "协作方式");
  return (
    <section className="flex flex-wrap items-center gap-x-3 gap-y-2">
      <span className="shrink-0 font-semibold">{label}</span>
      <Select
        aria-label={label}
        value={value === "fork" ? "view" : value}
        onValueChange={onChange}
        options={buildShareIntentOptions()}
        disabled={disabled}
        className="min-w-0 flex-1"
      />
      {(value === "view" || value === "fork") && (
        <Checkbox
          checked={value === "fork"}
          disabled={disabled}
          onCheckedChange={(mayCopy) => onChange(mayCopy ? "fork" : "view")}
          className="w-full"
        >
          {t("kivchat:sessionShareAllowFork", "允许复制")}
        </Checkbox>
      )}
    </section>
  );
}
