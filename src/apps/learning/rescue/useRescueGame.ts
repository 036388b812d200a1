import { useEffect, useState } from "react";
import { createInitialRescueState, type RescueGameState } from "#protocol/agent/rescue.ts";
import type { RescueGameKey } from "#protocol/host/rescueGame.ts";
import { messageOf } from "#src/bridge/values.ts";
import { norvane } from "#src/bridge/host.ts";
import i18n from "#src/services/i18n.ts";

const PAUSE_MS = 1_000;

const PREVIEW = createInitialRescueState("preview", "player-1");

/** A game that hasn't changed stays the very same, so that nothing is drawn anew. */
const keepSameGame = (shown: RescueGameState, next: RescueGameState): RescueGameState =>
  shown.gameId === next.gameId && shown.revision === next.revision ? shown : next;

/** The game of a conversation, as its agent plays it. Without a conversation the board as it begins. */
export function useRescueGame(key: RescueGameKey | null) {
  const [game, setGame] = useState(PREVIEW);
  const [isConnected, setConnected] = useState(false);
  const [error, setError] = useState("");
  const { organizationId, spaceId, threadId } = key ?? {};

  useEffect(() => {
    if (!organizationId || !spaceId || !threadId) return;
    let isOver = false;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const poll = async () => {
      try {
        const next = await operations().read!({ organizationId, spaceId, threadId });
        if (isOver) return;
        setGame((shown) => keepSameGame(shown, next));
        setConnected(true);
        setError("");
      } catch (failure) {
        if (isOver) return;
        setConnected(false);
        setError(messageOf(failure));
      }
      timer = setTimeout(() => void poll(), PAUSE_MS);
    };
    void poll();
    return () => {
      isOver = true;
      clearTimeout(timer);
    };
  }, [organizationId, spaceId, threadId]);

  return {
    game,
    isConnected,
    error,
    /** Begins the game anew. Fails with what keeps it from that. */
    async restart() {
      const { gameId, revision } = game;
      setGame(await operations().restart!({ ...key!, gameId, revision }));
    },
  };
}

function operations() {
  const found = norvane()?.rescueGame;
  if (found?.read && found.restart) return found;
  throw new Error(i18n.t("context:rescue.notLoaded", "游戏运行模块尚未加载，请重启Norvane开发版后再打开。"));
}
