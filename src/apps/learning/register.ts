/*
 * One call enters two teaching tools, the agent lab and the rescue game, into three registries.
 * The context registry gets a tab for each, the preset registry a form that becomes a prompt on
 * sending, and the card registry the looks of their tool calls. The parts meet through shared ids:
 * a pane puts its preset into the composer by the id registered here, and the cards are found by
 * tool name. Labels and prompts are translated inside callbacks, thus in the language in use when
 * these run.
 */
import { FlaskConical, Trees } from "lucide-react";
import { createElement } from "react";
import { AGENT_LAB_PRESET_ID } from "#protocol/agent/lab.ts";
import { RESCUE_GAME, RESCUE_GAME_PRESET_ID } from "#protocol/agent/rescue.ts";
import { text } from "#src/bridge/values.ts";
import { type PresetState, registerComposerPreset } from "#src/chat/runtime/presets.ts";
import { registerToolCards } from "#src/chat/runtime/toolCards.tsx";
import { AGENT_LAB } from "#src/chat/sessions/openAgentLab.ts";
import i18n from "#src/services/i18n.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { late } from "#src/ui/late.ts";
import { describeAbilities } from "./lab/capabilities.ts";

/**
 * Dynamic imports keep both panes out of what this module loads at the start.
 */
const AgentLabPane = late(() => import("./lab/agentLabPane.tsx"));
const RescueGamePane = late(() => import("./rescue/rescueGamePane.tsx"));

/** What teaches children how agents work. */
export function registerLearning(): void {
  contextRegistry.register({
    type: AGENT_LAB,
    appId: AGENT_LAB,
    persistOnly: true,
    // The scope as key makes React mount a new pane for another conversation, so a half-written
    // question or a choice of abilities does not move along.
    renderPane: (_tab, { tabScopeKey }) => createElement(AgentLabPane, { key: tabScopeKey, tabScopeKey }),
    getTabLabel: () => i18n.t("context:agentLab.title", "Agent 实验室"),
    getTabIcon: () => createElement(FlaskConical, { size: 16 }),
    create: async () => ({ id: AGENT_LAB, title: "" }),
    quickAction: {
      icon: createElement(FlaskConical, { size: 16 }),
      labelKey: "context:agentLab.title",
      shortLabelKey: "context:agentLab.title",
    },
  });
  contextRegistry.register({
    type: RESCUE_GAME,
    appId: RESCUE_GAME,
    persistOnly: true,
    // The space is not part of the key: when only it changes, the same pane gets a new prop and
    // keeps its state.
    renderPane: (_tab, { tabScopeKey, spaceId }) =>
      createElement(RescueGamePane, { key: tabScopeKey, tabScopeKey, spaceId }),
    getTabLabel: () => i18n.t("context:rescue.title", "森林救援"),
    getTabIcon: () => createElement(Trees, { size: 16 }),
    create: async () => ({ id: RESCUE_GAME, title: "" }),
    quickAction: {
      icon: createElement(Trees, { size: 16 }),
      labelKey: "context:rescue.title",
      shortLabelKey: "context:rescue.title",
    },
  });

  const { t } = i18n;
  registerComposerPreset({
    id: RESCUE_GAME_PRESET_ID,
    category: RESCUE_GAME,
    labelKey: "context:rescue.preset",
    fields: [
      { key: "instruction", type: "textarea", labelKey: "context:rescue.instruction", required: true },
    ],
    canSubmit: hasWords("instruction"),
    // The prompt is the rules, a blank line and the order, while the bare instruction is sent
    // beside it as a parameter of its own.
    serializeForSend: ({ instruction }) => {
      const words = text(instruction) ?? "";
      const rules = t(
        "context:rescue.rules",
        "这是Norvane森林救援教学游戏。仅使用 rescue_observe、rescue_move、rescue_collect、rescue_build_bridge 操作当前对话的游戏。先观察最新状态，串行调用，每次用返回的新 revision。不要用终端或直接改存档来完成任务。用简短易懂的话说明行动及真实结果。到达我指定的本阶段目标就停下，等待我发出下一个指令。",
      );
      // The replacement is a function because a string would have its dollar patterns interpreted:
      // an instruction with "$&" would get the placeholder back in that spot.
      const order = t("context:rescue.order", "我的指令：[instruction]").replace(
        "[instruction]",
        () => words,
      );
      return {
        type: "composer_preset",
        preset_id: RESCUE_GAME_PRESET_ID,
        params: { instruction: words, rendered_prompt: `${rules}\n\n${order}` },
      };
    },
  });
  registerComposerPreset({
    id: AGENT_LAB_PRESET_ID,
    category: AGENT_LAB,
    labelKey: "context:agentLab.title",
    fields: [{ key: "question", type: "textarea", labelKey: "context:agentLab.question", required: true }],
    canSubmit: hasWords("question"),
    // The capabilities are no declared field of the form; they come from the initial state that
    // the lab pane hands over. When they are no list, describeAbilities falls back to its line
    // about only chatting.
    serializeForSend({ question, capabilities }) {
      const words = text(question) ?? "";
      const rules = t(
        "context:agentLab.rules",
        "你是孩子在实验室里搭的小 Agent。先用一句话说出你的打算，再动手，每次只用一个能力。用小学生能听懂的短句回答。你现在会的：",
      );
      return {
        type: "composer_preset",
        preset_id: AGENT_LAB_PRESET_ID,
        params: {
          question: words,
          rendered_prompt: `${rules}\n${describeAbilities(capabilities)}\n\n${words}`,
        },
      };
    },
  });
  // The keys have to match the tools' names. For lab_translate and lab_speak, capabilityOf relies
  // on the same names.
  registerToolCards({
    rescue_observe: { icon: Trees, labelKey: "context:rescue.actions.observe" },
    rescue_move: {
      icon: Trees,
      labelKey: "context:rescue.actions.move",
      doing: "context:rescue.moved",
      done: "context:rescue.moved",
      // A direction outside the table gives undefined and thus no arrow.
      compactSummary: ({ direction }) => DIRECTIONS[text(direction) ?? ""],
    },
    rescue_collect: { icon: Trees, labelKey: "context:rescue.actions.collect" },
    rescue_build_bridge: { icon: Trees, labelKey: "context:rescue.actions.build_bridge" },
    lab_translate: {
      icon: FlaskConical,
      labelKey: "context:agentLab.capabilities.translate.name",
      compactSummary: ({ translation }) => text(translation),
    },
    lab_speak: {
      icon: FlaskConical,
      labelKey: "context:agentLab.capabilities.tts.name",
      compactSummary: ({ text: words }) => text(words),
    },
  });
}

/**
 * Takes the key of a field and gives a check for the form's state, which fails for blanks alone.
 * As a const below its use, it is ready only once the module has been evaluated, so
 * registerLearning must not be called earlier.
 */
const hasWords = (field: string) => (state: PresetState) => Boolean(text(state[field])?.trim());

const DIRECTIONS: Partial<Record<string, string>> = { up: "↑", down: "↓", left: "←", right: "→" };
