import { glob, rm } from "node:fs/promises";
import { join } from "node:path";
import type { RewindRequest } from "#protocol/api/chat.ts";
import { readJson, writePrivately } from "../../core/files.ts";
import type { SessionRef } from "../contracts.ts";
import type { Move } from "../fileHistory/putBack.ts";
import { sessionFolder } from "../sessionFolder.ts";

/**
 * Lies beside the conversation while it goes back or forth in time: files first, then the messages in one request, which
 * decides. Whoever finds it after a crash asks the backend how that went.
 */
export interface Note {
  session: SessionRef;
  moves: Move[];
  /** The id of the rewind that is undone; else there is a `request`. */
  undoes?: string;
  request?: RewindRequest;
  /** The first message that goes was written then. */
  since?: string;
  /** The messages that go. */
  messageIds: string[];
}

const NOTE = "rewind.json";

const fileOf = (accounts: string, session: SessionRef) => join(sessionFolder(accounts, session), NOTE);

export const readNote = (accounts: string, session: SessionRef) => readJson<Note>(fileOf(accounts, session));
export const writeNote = (accounts: string, note: Note) =>
  writePrivately(fileOf(accounts, note.session), note);
export const removeNote = (accounts: string, { session }: Note) =>
  rm(fileOf(accounts, session), { force: true });

/** Conversations that a crash has left in between. */
export async function unsettled(accounts: string): Promise<SessionRef[]> {
  const found = new Array<SessionRef>();
  for await (const path of glob(join("*", "*", "sessions", "*", NOTE), { cwd: accounts })) {
    const note = await readJson<Note>(join(accounts, path));
    if (note) found.push(note.session);
  }
  return found;
}
