import type { ComponentType } from "react";
import { create } from "zustand";
import { registerStoreReset } from "#src/services/resets.ts";

/** Something that a message can name: "/weekly-report". */
export interface SlashOption {
  /** The command as it stands in the text, with its "/". */
  token: string;
  label: string;
  description?: string | undefined;
  /** Other words by which the command is found. */
  terms?: readonly string[] | undefined;
  /** Where the command comes from. */
  source?: string | undefined;
  /** Whether the command is there, but not for this agent: who types it is told so. */
  isOff?: boolean;
}

export interface SlashSourceProps {
  /** The agent that works. */
  agentId: string | null;
  spaceId: string;
}

/** The commands that can be named now, by the room that knows them. */
export const useSlashCommandStore = create<Record<string, readonly SlashOption[]>>()(() => ({}));

registerStoreReset("slash-commands", useSlashCommandStore);

const sources = new Map<string, ComponentType<SlashSourceProps>>();

/**
 * Registers a source of commands. It stands beside a composer while somebody types one there, draws nothing, and keeps
 * `useSlashCommandStore[id]`.
 */
export const registerSlashCommands = (id: string, Source: ComponentType<SlashSourceProps>): void =>
  void sources.set(id, Source);

export const slashSources = (): [id: string, Source: ComponentType<SlashSourceProps>][] => [...sources];
