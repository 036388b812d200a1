import { create } from "zustand";
import { registerStoreReset } from "#src/services/resets.ts";
import type { ComposerContextRef } from "./types.ts";

/** What people can point an agent to besides what stands open, by the room that knows it. */
export const useFurtherMentions = create<Record<string, readonly ComposerContextRef[]>>()(() => ({}));

registerStoreReset("further-mentions", useFurtherMentions);
