/*
 * Draws a rescue game beside its conversation and turns what the person types into a draft for the
 * chat composer. The pane works out which game it shows from the tab, the organization and the
 * space, hands that key to useRescueGame, and draws the stage, counters, board and journal from
 * the state that comes back. An instruction goes no further than the composer; what the agent then
 * does with it arrives through the hook's polling. Restarting is the one step that changes the
 * game from here, and it is held back while the agent works.
 */
import { Check, Footprints, RotateCcw, TreePine } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import {
  RESCUE_GAME,
  RESCUE_GAME_PRESET_ID,
  type RescueEvent,
  rescueStageIndex,
  WOOD_FOR_BRIDGE,
} from "#protocol/agent/rescue.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { messageOf } from "#src/bridge/values.ts";
import { isSessionBusy, useSessionBusy } from "#src/chat/runtime/runState.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { scopeSessionId } from "#src/shell/conversationScopes.ts";
import { Button } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { Textarea } from "#src/ui/input.tsx";
import { putIntoComposer } from "../putIntoComposer.ts";
import { RescueBoard } from "./rescueBoard.tsx";
import { useRescueGame } from "./useRescueGame.ts";

/**
 * The order counts: a place in this list is compared with the number from rescueStageIndex. The
 * ids also end the translation keys for stage names and hints, so a renamed id needs new texts.
 */
const RESCUE_STAGES = ["observe", "command", "rescue"] as const;

interface RescueGamePaneProps {
  /**
   * Leads both to the conversation whose game is shown and to the composer that receives the
   * instruction.
   */
  tabScopeKey: string;
  /**
   * Used only when the conversation is unknown to the chat store or has no space of its own.
   */
  spaceId: string | null;
}

/** A robot that only the agent of the conversation can lead: people learn to say what they want of it. */
export default function RescueGamePane({ tabScopeKey, spaceId }: RescueGamePaneProps) {
  const { t } = useTranslation("context");
  const organizationId = useOrganizationStore((state) => state.getEffectiveOrganizationId());
  const threadId = scopeSessionId(tabScopeKey);
  // The conversation's own space wins over the prop. With "a" in the session and "b" in the prop,
  // the game of "a" is read.
  const worksIn =
    useChatStore((state) => (threadId ? state.getSessionById(threadId)?.space_id : null)) ?? spaceId;
  // All three parts or no key at all; without one the hook keeps its preview board and doesn't
  // poll. The object is new at each render, which is harmless because the hook's effect depends on
  // the three strings inside it.
  const key = organizationId && worksIn && threadId ? { organizationId, spaceId: worksIn, threadId } : null;
  const { game, isConnected, error: lost, restart } = useRescueGame(key);
  // Follows the run state for drawing: it disables the composer button and replaces the notice
  // with the hint that the agent works.
  const isAgentBusy = useSessionBusy(threadId);
  const [isRestarting, setRestarting] = useState(false);
  const [notice, setNotice] = useState("");
  const [problem, setProblem] = useState("");
  const [instruction, setInstruction] = useState("");
  // Stages before this number get a check mark, the one equal to it is current. At 1, "observe" is
  // ticked, "command" is bold and "rescue" shows a plain 3.
  const stage = rescueStageIndex(game);
  // A problem from a click hides a lost connection. The two end differently: a problem stays until
  // the next success calls tell, while the hook empties its own error at the next read that works.
  const error = problem || lost;

  // Clears the problem too, since an error takes the place of the notice and would keep the new
  // words from being seen.
  const tell = (words: string) => {
    setNotice(words);
    setProblem("");
  };
  // Leaves the instruction in the text field, so that the person can change it and put it into the
  // composer again.
  const prompt = () => {
    const initialState = { instruction: instruction.trim() };
    const isThere = putIntoComposer(tabScopeKey, RESCUE_GAME, {
      presetId: RESCUE_GAME_PRESET_ID,
      initialState,
    });
    if (!isThere) return setProblem(t("rescue.noWorkspace", "请先选择一个工作空间。"));
    tell(t("rescue.inComposer", "已放入聊天框。点击左侧「发送」，看看 Agent 的观察与行动。"));
  };
  // Sets the loading state only after both checks, so that an early return can't leave the button
  // spinning.
  const startAnew = async () => {
    if (!key || !isConnected) return;
    // Asks the run state at the moment of the click. The restart button isn't disabled while the
    // agent works, so this check is what stops it.
    if (isSessionBusy(key.threadId))
      return setProblem(t("rescue.busy", "请先等待 Agent 完成，或在对话中停止执行，再重新开始。"));
    setRestarting(true);
    try {
      await restart();
      tell(t("rescue.restarted", "新一局已开始。请从观察环境重新出发。"));
    } catch (failure) {
      // Caught here so that the line after the block is reached on failure as well, and the button
      // can be used again.
      setProblem(messageOf(failure));
    }
    setRestarting(false);
  };

  // Relies on the game listing its own playerId among its players; the wood counter below reads
  // from this entry.
  const player = game.players[game.playerId]!;
  return (
    <div className="h-full overflow-y-auto">
      <div className="mx-auto flex max-w-[720px] flex-col gap-4 p-5">
        <div className="flex flex-wrap items-center gap-x-4 gap-y-2">
          <ol aria-label={t("rescue.stages", "学习阶段")} className="flex flex-wrap gap-4">
            {RESCUE_STAGES.map((id, place) => (
              <li
                key={id}
                aria-current={place === stage ? "step" : undefined}
                className={cx("flex items-center gap-1.5", place === stage ? "font-semibold" : "text-muted")}
              >
                <span
                  className={cx(
                    "flex size-5 items-center justify-center rounded-full border text-xs",
                    place < stage ? "border-success text-success" : "border-line-strong",
                  )}
                >
                  {place < stage ? <Check size={12} aria-label={t("rescue.done", "已完成")} /> : place + 1}
                </span>
                {t(`rescue.stage.${id}`)}
              </li>
            ))}
          </ol>
          <span className="flex-1" />
          <span className="flex items-center gap-1 text-muted tabular-nums" title={t("rescue.moves", "步数")}>
            <Footprints size={14} aria-label={t("rescue.moves", "步数")} />
            {game.moves}
          </span>
          <span className="flex items-center gap-1 text-muted tabular-nums" title={t("rescue.wood", "木材")}>
            <TreePine size={14} aria-label={t("rescue.wood", "木材")} />
            {player.wood} / {WOOD_FOR_BRIDGE}
          </span>
          {isConnected && (
            <Button
              size="small"
              icon={<RotateCcw size={14} />}
              loading={isRestarting}
              onClick={() => void startAnew()}
            >
              {t("rescue.restart", "重新开始")}
            </Button>
          )}
        </div>
        <RescueBoard game={game} />
        {game.completed && (
          <p className="font-semibold text-success">
            {t("rescue.completed", "救援成功！小动物安全到家了。")}
          </p>
        )}
        <section className="flex flex-col gap-2">
          <Textarea
            rows={2}
            aria-label={t("rescue.instruction", "我的指令")}
            placeholder={t(`rescue.hint.${RESCUE_STAGES[Math.min(stage, 2)]!}`)}
            value={instruction}
            onChange={({ target }) => setInstruction(target.value)}
          />
          <div className="flex items-center gap-3">
            <Button
              variant="primary"
              disabled={!instruction.trim() || isRestarting || isAgentBusy}
              onClick={prompt}
            >
              {t("rescue.toComposer", "放入聊天框")}
            </Button>
            {error ? (
              <p role="alert" className="text-sm text-danger">
                {error}
              </p>
            ) : (
              <p role="status" className="text-sm text-muted">
                {isAgentBusy
                  ? t("rescue.working", "Agent 正在执行，请看行动记录。等它完成后再发下一条指令。")
                  : notice}
              </p>
            )}
          </div>
        </section>
        {game.events.length > 0 && <Journal events={game.events} />}
      </div>
    </div>
  );
}

/**
 * Limits the rows drawn, not the events kept. Of 45 events, those at index 15 to 44 are shown.
 */
const MOST_SHOWN = 30;
/**
 * Needs an entry for each direction that an event can carry, as the journal looks the arrow up
 * without a fallback.
 */
const ARROWS = { up: "↑", down: "↓", left: "←", right: "→" };

/**
 * Expects the events oldest first and shows the newest on top. slice and toReversed both make
 * copies, so the game's own list keeps its order. The revision is the row's key and must differ
 * between events; an event without an obstacle counts as a success.
 */
function Journal({ events }: { events: readonly RescueEvent[] }) {
  const { t } = useTranslation("context");
  return (
    <section aria-label={t("rescue.journal", "行动记录")}>
      <h3 className="mb-1 font-semibold">{t("rescue.journal", "行动记录")}</h3>
      <ol className="divide-y divide-line">
        {events
          .slice(-MOST_SHOWN)
          .toReversed()
          .map(({ revision, action, direction, obstacle }) => (
            <li key={revision} className="flex min-h-7 items-center gap-2 py-1">
              <span className="w-8 shrink-0 text-xs text-faint tabular-nums">{revision}</span>
              <span>
                {t(`rescue.actions.${action}`)}
                {direction && ` ${ARROWS[direction]}`}
              </span>
              <span
                className={cx("min-w-0 flex-1 text-right text-sm", obstacle ? "text-danger" : "text-success")}
              >
                {obstacle ? t(`rescue.obstacle.${obstacle}`) : t("rescue.worked", "成功")}
              </span>
            </li>
          ))}
      </ol>
    </section>
  );
}
