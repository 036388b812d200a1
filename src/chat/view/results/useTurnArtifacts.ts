import { useMemo } from "react";
import type { ChatMessage } from "#src/chat/runtime/types.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { buildMessageRows } from "../list/rows.ts";
import { artifactsOfTurn, earlierArtifacts, type TurnArtifact, type TurnArtifacts } from "./turnArtifacts.ts";

interface Conversation {
  folder: string | undefined;
  /** The places of turns, by the last message of each. */
  places: ReadonlyMap<string, number>;
  turns: readonly TurnArtifacts[];
}

/** What turns have made, read once for all turns in sight. */
const known = new WeakMap<readonly ChatMessage[], Conversation>();

function readConversation(messages: readonly ChatMessage[], folder: string | undefined): Conversation {
  const before = known.get(messages);
  if (before && before.folder === folder) return before;
  const turns = wholeTurns(messages);
  const read: Conversation = {
    folder,
    places: new Map(turns.map((turn, place) => [turn.at(-1)!.id, place])),
    turns: turns.map((turn) => artifactsOfTurn(turn, folder)),
  };
  known.set(messages, read);
  return read;
}

/** A turn in whose middle something was told has several rows, and the last of them knows the others. */
function wholeTurns(messages: readonly ChatMessage[]): ChatMessage[][] {
  const rows = buildMessageRows(messages).filter((row) => row.kind === "turn");
  return rows.flatMap(({ earlier, messages: own }, place) =>
    rows[place + 1]?.earlier.length ? [] : [[...earlier, ...own]],
  );
}

const NONE: readonly ChatMessage[] = [];

/** What the turn that ends with this message has made, and what the loaded ones before it have. */
export function useTurnArtifacts(
  sessionId: string,
  lastMessageId: string,
  folder: string | undefined,
): { own: readonly TurnArtifact[]; earlier: readonly TurnArtifact[] } {
  const messages = useChatStore((state) => state.messagesBySessionId[sessionId] ?? NONE);
  return useMemo(() => {
    const { places, turns } = readConversation(messages, folder);
    const place = places.get(lastMessageId) ?? -1;
    const { own = [], all = [] } = turns[place] ?? {};
    return { own, earlier: own.length > 0 ? earlierArtifacts(turns.slice(0, place), all) : [] };
  }, [messages, lastMessageId, folder]);
}
