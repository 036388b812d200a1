/*
 * The lab pane collects abilities and a question, puts them into the composer as a preset, and
 * then follows the session that answers. Sending is left to the person: the pane only learns of it
 * when the session becomes busy. From then on it is a view of the chat stores, whose messages are
 * turned into steps that drive the robot, the pulsing ability, the log and the reading aloud. Its
 * own state holds no more than the choice, the question and the hint to press send.
 */
import { Volume2 } from "lucide-react";
import { useEffect, useMemo, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { AGENT_LAB_PRESET_ID } from "#protocol/agent/lab.ts";
import { useSessionBusy } from "#src/chat/runtime/runState.ts";
import { useChatRuntimeStore } from "#src/chat/runtime/useChatRuntimeStore.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { AGENT_LAB } from "#src/chat/sessions/openAgentLab.ts";
import { useHasSearchConnector } from "#src/connectors/useHasSearchConnector.ts";
import { getCurrentLanguage } from "#src/services/i18n.ts";
import { scopeSessionId } from "#src/shell/conversationScopes.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { Textarea } from "#src/ui/input.tsx";
import { putIntoComposer } from "../putIntoComposer.ts";
import { AGENT_LAB_CAPABILITIES, type LabCapability } from "./capabilities.ts";
import { AgentLabRobot } from "./labRobot.tsx";
import { type LabStep, labSteps } from "./labSteps.ts";

/** A child gives an agent something that it can do, asks it, and sees how it thinks, decides and acts. */
export default function AgentLabPane({ tabScopeKey }: { tabScopeKey: string }) {
  const { t } = useTranslation("context");
  const sessionId = scopeSessionId(tabScopeKey);
  const isBusy = useSessionBusy(sessionId);
  const steps = useSteps(sessionId);
  const canSearch = useHasSearchConnector();
  // Search is offered only with a connector for it, which is why the choice below begins with an
  // ability that is there in either case.
  const offered = AGENT_LAB_CAPABILITIES.filter(({ id }) => id !== "search" || canSearch);
  // The choice may become empty; describeAbilities then says that the agent only chats. The order
  // of pressing has no effect on the prompt, since that function goes by the fixed list.
  const [chosen, setChosen] = useState<readonly LabCapability[]>(["image"]);
  const [question, setQuestion] = useState("");
  // True from a successful ask until the session is busy. It is cleared while rendering, and the
  // condition there asks for isReady as well, so the repeated render does not set it again.
  const [isReady, setReady] = useState(false);
  // The first call without a result. A lab_translate call that still waits gives "translate" here:
  // the robot's lamp lights, that ability pulses, and the robot stops thinking although the
  // session is busy.
  const open = steps.find((step) => step.isOpen);
  // it has been sent
  if (isBusy && isReady) setReady(false);
  useReadAloud(steps, isBusy);

  // The hint follows what putIntoComposer returns: false means that there was no workspace for a
  // new task, so no form waits to be sent.
  const ask = () => {
    const initialState = { question: question.trim(), capabilities: chosen };
    setReady(putIntoComposer(tabScopeKey, AGENT_LAB, { presetId: AGENT_LAB_PRESET_ID, initialState }));
  };
  return (
    <div className="h-full overflow-y-auto">
      <div className="mx-auto flex max-w-[640px] flex-col gap-5 p-5">
        <header className="flex items-center gap-4">
          <AgentLabRobot
            thinking={isBusy && !open}
            calling={open !== undefined}
            face={!isBusy && steps.at(-1)?.kind === "answer" ? "wow" : undefined}
          />
          <div>
            <h2 className="text-lg font-semibold">{t("agentLab.title", "Agent 实验室")}</h2>
            <p className="text-muted">
              {t("agentLab.intro", "给你的小 Agent 选几个能力，问它一个问题，看看它怎么想、怎么做。")}
            </p>
          </div>
        </header>
        <section aria-labelledby="lab-abilities" className="flex flex-col gap-2">
          <h3 id="lab-abilities" className="font-semibold">
            {t("agentLab.abilities", "它会什么")}
          </h3>
          <ul className="grid grid-cols-[repeat(auto-fill,minmax(9rem,1fr))] gap-2">
            {offered.map(({ id, emoji, accent }) => {
              // Both branches of the press build a new list, because React skips an update that
              // hands it the same array.
              const isOn = chosen.includes(id);
              return (
                <li key={id} className="flex">
                  <button
                    type="button"
                    aria-pressed={isOn}
                    onClick={() => setChosen(isOn ? chosen.filter((other) => other !== id) : [...chosen, id])}
                    style={isOn ? { borderColor: accent } : undefined}
                    className={cx(
                      "flex w-full flex-col items-start gap-0.5 rounded-card border-2 p-3 text-left outline-none focus-visible:ring-2 focus-visible:ring-ring",
                      isOn ? "bg-hover" : "border-line text-muted",
                      open?.capability === id && "animate-pulse",
                    )}
                  >
                    <span aria-hidden className={cx("text-xl", !isOn && "opacity-40 grayscale")}>
                      {emoji}
                    </span>
                    <span className="font-semibold">{t(`agentLab.capabilities.${id}.name`)}</span>
                    <span className="text-sm text-muted">{t(`agentLab.capabilities.${id}.description`)}</span>
                  </button>
                </li>
              );
            })}
          </ul>
        </section>
        <section className="flex flex-col gap-2">
          <Textarea
            rows={2}
            aria-label={t("agentLab.question", "我的问题")}
            placeholder={t("agentLab.placeholder", "例如：画一只会飞的猫")}
            value={question}
            onChange={({ target }) => setQuestion(target.value)}
          />
          <div className="flex items-center gap-3">
            <Button variant="primary" disabled={!question.trim() || isBusy} onClick={ask}>
              {t("rescue.toComposer", "放入聊天框")}
            </Button>
            <p role="status" className="text-sm text-muted">
              {isReady && t("agentLab.ready", "在聊天框里按「发送」，它就开始。")}
            </p>
          </div>
        </section>
        {steps.length > 0 && (
          <ol aria-label={t("agentLab.log", "它做了什么")} className="flex flex-col gap-2">
            {steps.map((step) => (
              <Step key={step.key} step={step} />
            ))}
          </ol>
        )}
      </div>
    </div>
  );
}

/**
 * The Record type asks for a colour for each kind, so a kind added to the steps fails type
 * checking until it has one here.
 */
const COLORS: Record<LabStep["kind"], string> = {
  think: "hsl(var(--chart-4))",
  decide: "hsl(var(--chart-1))",
  call: "hsl(var(--chart-2))",
  result: "hsl(var(--chart-3))",
  answer: "hsl(var(--chart-5))",
};

function Step({ step: { kind, words, capability } }: { step: LabStep }) {
  const { t } = useTranslation("context");
  // Thoughts, texts and calls of other tools have no capability, so nothing is found and the words
  // stand without a sign.
  const sign = AGENT_LAB_CAPABILITIES.find(({ id }) => id === capability)?.emoji;
  return (
    <li className="flex gap-3 border-l-4 pl-3" style={{ borderColor: COLORS[kind] }}>
      <span className="w-16 shrink-0 font-semibold">{t(`agentLab.steps.${kind}`)}</span>
      <span className="line-clamp-4 min-w-0 flex-1 break-words whitespace-pre-wrap">
        {sign && <span aria-hidden>{sign} </span>}
        {words}
      </span>
      {kind === "result" && capability === "tts" && (
        <IconButton size="small" label={t("agentLab.again", "再读一遍")} onClick={() => readAloud(words)}>
          <Volume2 size={14} />
        </IconButton>
      )}
    </li>
  );
}

/**
 * Stored messages come first and those still open follow, because labSteps takes keys and the
 * split between decisions and answers from the order of the blocks. The fallbacks to empty lists
 * are made inside the memo; made outside, they would be new at each render and the steps would be
 * worked out again with each typed letter.
 */
function useSteps(sessionId: string | null): LabStep[] {
  const messages = useChatStore((state) => state.messagesBySessionId[sessionId ?? ""]);
  const coming = useChatRuntimeStore((state) => state.openMessagesBySessionId[sessionId ?? ""]);
  return useMemo(
    () =>
      labSteps([
        ...(messages ?? []).map((message) => ({
          ...message,
          content_blocks_json: message.blocks?.map(({ block }) => block) ?? message.content_blocks_json,
        })),
        ...Object.values(coming ?? {}).map(({ message, blocks }) => ({
          ...message,
          content_blocks_json: blocks.map(({ block }) => block),
        })),
      ]),
    [messages, coming],
  );
}

/** What the agent reads aloud while the child watches; nothing of earlier turns. */
function useReadAloud(steps: readonly LabStep[], isBusy: boolean) {
  // The key of the last result read in this run. It has to be forgotten when the run ends: keys
  // are places within one turn, so the next turn's result can have the key "3" again and would
  // otherwise stay silent.
  const heard = useRef<string | undefined>(undefined);
  const said = steps.findLast(({ kind, capability }) => kind === "result" && capability === "tts");
  // The effect depends on these two strings and not on the step, which is a new object whenever
  // the messages change.
  const [key, words] = [said?.key, said?.words];
  // Nothing is read while the session rests, so opening an old conversation makes no sound. During
  // a run each new key is noted before it is spoken, so later renders do not repeat it.
  useEffect(() => {
    if (!isBusy) heard.current = undefined;
    else if (key && words && heard.current !== key) {
      heard.current = key;
      readAloud(words);
    }
  }, [key, words, isBusy]);
  // Speech belongs to the window and would go on after the pane has closed. Cancelling also drops
  // what is still queued.
  useEffect(() => () => window.speechSynthesis?.cancel(), []);
}

/**
 * Speaking adds to the browser's queue, so a repeat asked for during speech waits its turn. The
 * repeat button comes here directly, past the memory of what was heard, and so works after the run
 * too.
 */
function readAloud(words: string) {
  const spoken = new SpeechSynthesisUtterance(words);
  spoken.lang = getCurrentLanguage();
  window.speechSynthesis.speak(spoken);
}
