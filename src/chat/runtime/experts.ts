import { type ContentBlock, isBlock, type StoredMessage } from "#protocol/agent/messages.ts";
import { isRecord, text } from "#src/bridge/values.ts";
import i18n from "#src/services/i18n.ts";
import type { ComposerPresetDescriptor } from "./presets.ts";

/** A skill as somebody to talk to: a teacher, an adviser, a companion for children. */
export interface Expert {
  id: string;
  name: string;
  tags: readonly string[];
  summary: string;
  /** Other names by which people look for the expert. */
  searchAliases?: readonly string[];
  skillKey: string;
  /** What somebody could ask the expert first. */
  starter: string;
  /** The expert's sign, for children, who read signs before words. */
  emoji?: string;
  /** Whether the expert is a favourite: those come first. */
  isFavorite?: boolean;
}

interface ExpertSource {
  /** The experts in the person's language now. */
  list(): readonly Expert[];
  /** Has the agent carry the expert's skill. */
  prepare(expert: Expert, place: { agentId: string; spaceId: string }): Promise<void>;
}

let source: ExpertSource | undefined;

/** Adds experts; composers offer them from then on. */
export const registerExperts = (own: ExpertSource): void => void (source = own);

/** All experts, favourites first. */
export const listExperts = (): Expert[] =>
  [...(source?.list() ?? [])].sort(
    (one, other) => Number(other.isFavorite ?? false) - Number(one.isFavorite ?? false),
  );

/** Composers for whose next message an expert gets ready. */
const awaiting = new Set<string>();
export const isExpertComing = (scopeKey: string): boolean => awaiting.has(scopeKey);

export async function prepareExpert(
  expert: Expert,
  { scopeKey, ...place }: Parameters<ExpertSource["prepare"]>[1] & { scopeKey: string },
): Promise<void> {
  awaiting.add(scopeKey);
  try {
    await source?.prepare(expert, place);
  } finally {
    awaiting.delete(scopeKey);
  }
}

/** Who takes over with the next message; without an id the agent itself again. */
export interface ExpertSelection {
  id: string | null;
  name: string;
  skillKey: string;
}

const SESSION = "expert.session";

/** The block that tells the agent from which message on it works as whom. */
export const buildExpertSessionPresetBlock = ({ id, name, skillKey }: ExpertSelection): ContentBlock => ({
  type: "composer_preset",
  preset_id: SESSION,
  params: {
    expert_id: id,
    expert_name: name,
    expert_skill_key: skillKey,
    rendered_prompt: id
      ? `From here on, work as the expert "${name}": read the skill "${skillKey}" first, and follow it.`
      : `The expert "${name}" has left. Work as yourself again.`,
  },
});

export function expertOfBlock(block: ContentBlock): ExpertSelection | undefined {
  const { preset_id, params } = block as { preset_id?: unknown; params?: unknown };
  if (preset_id !== SESSION || !isRecord(params)) return undefined;
  const [id, name, skillKey] = [params["expert_id"], params["expert_name"], params["expert_skill_key"]].map(
    text,
  );
  return { id: id ?? null, name: name ?? "", skillKey: skillKey ?? "" };
}

/** Who works in a conversation, as its last message about that says. */
export const expertIn = (messages: readonly StoredMessage[] = []): ExpertSelection | undefined =>
  messages
    .flatMap(({ content_blocks_json: blocks = [] }) => blocks)
    .flatMap((block) => (isBlock(block, "text") ? [] : (expertOfBlock(block) ?? [])))
    .at(-1);

export const isForChildren = ({ skillKey }: Expert): boolean => skillKey.startsWith("platform:kids/");

const TEACHER = "expert.teacher.";

/** A form that helps people to tell an expert what they need. */
export function createExpertPreset(expert: Expert): ComposerPresetDescriptor {
  const { id, name, starter } = expert;
  const isKid = isForChildren(expert);
  const { t } = i18n;
  const words = isKid
    ? {
        template: t(
          "context:experts.kid.prompt",
          "请以 [name] 的身份陪我一起做，用小学生能听懂的话交流。\n我想做的事：[request]\n补充说明：[background]",
        ),
        request: t("context:experts.kid.request", "想请伙伴帮你做什么"),
        background: t("context:experts.kid.background", "还有什么想告诉它的（可以不填）"),
        placeholder: t("context:experts.kid.placeholder", "例如：我几年级、我在哪里卡住了"),
        usual: t("context:experts.kid.usual", "没有啦，我们开始吧！"),
      }
    : {
        template: t(
          "context:experts.teacher.prompt",
          "请以 [name] 的专业方法协助我。\n我的需求：[request]\n背景与材料：[background]",
        ),
        request: t("context:experts.teacher.request", "希望专家帮你做什么"),
        background: t("context:experts.teacher.background", "补充背景与材料"),
        placeholder: t(
          "context:experts.teacher.placeholder",
          "例如学科、年级、教学主题，或需要解决的具体问题",
        ),
        usual: t("context:experts.teacher.usual", "请根据任务需要向我了解。"),
      };
  return {
    id: `${isKid ? "expert.kid." : TEACHER}${id}`,
    labelKey: name,
    category: "expert",
    renderer: "skillQuickUsePreview",
    skillKey: expert.skillKey,
    // i18next would fill these gaps itself
    promptTemplate: words.template.replace("[name]", name).replace(/\[(request|background)\]/g, "{{$1}}"),
    variables: [
      {
        key: "request",
        type: "textarea",
        required: true,
        label: words.request,
        defaultValue: starter,
        config: { rows: 3 },
      },
      {
        key: "background",
        type: "textarea",
        label: words.background,
        placeholder: words.placeholder,
        defaultValue: words.usual,
      },
    ],
  };
}

/** Whether what was filled in outlives the form. */
export const isTeacherForm = (presetId: string): boolean => presetId.startsWith(TEACHER);
export const isExpertForm = (presetId: string): boolean => /^expert\.(teacher|kid)\./.test(presetId);
