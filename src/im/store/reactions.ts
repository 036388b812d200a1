/*
 * Works out a message's reactions after one person's goes on or off, returning a new message and
 * leaving the given one untouched.
 */
import { without } from "#src/services/byId.ts";
import type { IMMessage } from "../model/messages.ts";

/** The message with one person's reaction more or less. `count`, when the server says how many there are. */
export function withReaction(
  message: IMMessage,
  emoji: string,
  userId: string,
  isOn: boolean,
  count?: number,
): IMMessage {
  const before = message.reactions[emoji] ?? [];
  // Taken out first even when adding, so a repeated reaction doesn't list the person twice.
  const others = before.filter((id) => id !== userId);
  const users = isOn ? [...others, userId] : others;
  const counted = message.reaction_counts[emoji] ?? before.length;
  // The count may exceed the listed users: 5 counted with 2 listed becomes 5 + 3 - 2 = 6 after an
  // addition. It never falls below the list.
  const next = Math.max(count ?? counted + users.length - before.length, users.length);
  return {
    ...message,
    reactions: withEntry(message.reactions, emoji, users.length > 0 ? users : undefined),
    reaction_counts: withEntry(message.reaction_counts, emoji, next || undefined),
  };
}

function withEntry<Value>(
  map: Record<string, Value>,
  key: string,
  value: Value | undefined,
): Record<string, Value> {
  return value === undefined ? without(map, key) : { ...map, [key]: value };
}
