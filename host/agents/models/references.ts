/*
 * Turns the references that a message makes to other conversations into text for the model and
 * into copies inside the current session's folder. Each reference is taken from the message
 * blocks, read through the transcripts, and written as one JSON object a line, with its own files
 * copied beside it. Describing a message copies afresh each time and quotes the last words, while
 * bringing along copies only what has no messages file yet. A copy that fails is logged and comes
 * back as null, so one unreadable conversation doesn't stop the others.
 */
import { existsSync } from "node:fs";
import { cp, mkdir } from "node:fs/promises";
import { join } from "node:path";
import { type ContentBlock, isBlock, isNobodysWord, type StoredMessage } from "#protocol/agent/messages.ts";
import { shorten } from "#protocol/shorten.ts";
import { errorCode, messageOf } from "../../core/failure.ts";
import { writeAtomically } from "../../core/files.ts";
import type { Log } from "../../core/log.ts";
import { safeName } from "../../core/safeName.ts";
import type { SessionRef, Transcripts } from "../contracts.ts";
import { ARCHIVE, OWN_FILES } from "../permissions/describeCall.ts";
import { sessionFolder } from "../sessionFolder.ts";
import { contextBlock } from "./contextBlock.ts";

/** So much of another conversation comes along with the message; the rest lies beside it. */
const LAST_MESSAGES = 20;
/**
 * The limit holds for each quoted message, not for the whole text.
 */
const MAX_WORDS = 1_000;

interface ReferenceOptions {
  accounts: string;
  transcripts: Pick<Transcripts, "open">;
  log: Log;
}

/**
 * Other conversations of the person, to which their messages point: copies that this one's agent can read, and never
 * the conversations themselves. The backend says whose they are.
 */
export function createReferences({ accounts, transcripts, log }: ReferenceOptions) {
  return {
    /** What the model is told of those that come with a message. */
    async describe(session: SessionRef, blocks: readonly ContentBlock[]): Promise<string> {
      // The texts keep the order of the references, though the copies run at once; without
      // references the result is an empty string.
      const told = await Promise.all(referencesIn(blocks).map((reference) => describe(session, reference)));
      return told.join("\n\n");
    },

    /** Brings along what a conversation refers to, for an agent that goes on with it on another computer. */
    async bring(session: SessionRef, messages: readonly StoredMessage[]) {
      const all = referencesIn(messages.flatMap(({ content_blocks_json: blocks = [] }) => blocks));
      // An existing messages file counts as brought, so later changes in the source aren't fetched
      // here.
      const missing = all.filter(
        ({ sessionId }) => !existsSync(join(folderOf(session, sessionId), MESSAGES)),
      );
      await Promise.all(missing.map((reference) => copy(session, reference)));
    },
  };

  async function describe(session: SessionRef, reference: Reference): Promise<string> {
    const { sessionId } = reference;
    const messages = await copy(session, reference);
    const name = safeName(sessionId);
    // Messages without words are dropped before the last ones are taken: of 30 messages with 8
    // silent ones, 22 remain and 20 are quoted.
    const text = messages
      ? `The last messages of conversation ${sessionId}. All of them lie at ${ARCHIVE}/${name}/${MESSAGES}, a JSON object ` +
        `a line, and what they name as ${OWN_FILES}/… at ${OWN_FILES}/${name}/….\n\n` +
        messages.flatMap(wordsOf).slice(-LAST_MESSAGES).join("\n\n")
      : `Conversation ${sessionId} can't be read: it was deleted, or isn't this person's.`;
    return contextBlock("referenced_conversation", text);
  }

  /** Copies a conversation; nothing for one that isn't there, or isn't the person's. */
  async function copy(session: SessionRef, { sessionId, organizationId }: Reference) {
    // A conversation that refers to itself would have its files copied into a folder within those
    // same files.
    if (sessionId === session.sessionId) return null;
    // The reference's organization replaces the session's if there is one; the user stays that of
    // the session.
    const source = { ...session, sessionId, ...(organizationId && { organizationId }) };
    try {
      const messages = await (await transcripts.open(source)).read();
      if (messages.length === 0) return null;
      const folder = folderOf(session, sessionId);
      await mkdir(folder, { recursive: true, mode: 0o700 });
      const lines = messages.map((message) => `${JSON.stringify(message)}\n`).join("");
      await writeAtomically(join(folder, MESSAGES), lines, 0o600);
      // Source first, then target: both follow the same folder layout.
      const [from, to] = [source, session].map((one) => join(sessionFolder(accounts, one), OWN_FILES));
      // The subfolder named after the source keeps its files apart from this session's own. A
      // conversation without files gives ENOENT, which is fine; other errors reach the outer catch
      // and make the whole copy null.
      await cp(from!, join(to!, safeName(sessionId)), { recursive: true }).catch((error) => {
        if (errorCode(error) !== "ENOENT") throw error;
      });
      return messages;
    } catch (error) {
      log.write("warn", "agents", `a conversation can't be referred to: ${messageOf(error)}`, {
        session: sessionId,
      });
      return null;
    }
  }

  function folderOf(session: SessionRef, sessionId: string): string {
    return join(sessionFolder(accounts, session), ARCHIVE, safeName(sessionId));
  }
}

const MESSAGES = "messages.jsonl";

interface Reference {
  sessionId: string;
  organizationId?: string;
}

const referencesIn = (blocks: readonly ContentBlock[]): Reference[] =>
  blocks.flatMap((block) => {
    if (block.type !== "conversation_reference" || !("session_id" in block)) return [];
    const { session_id: sessionId, organization_id: organizationId } = block;
    if (typeof sessionId !== "string" || !sessionId) return [];
    // An empty organization is left out, so that the copy falls back to the session's.
    return [{ sessionId, ...(typeof organizationId === "string" && organizationId && { organizationId }) }];
  });

/** What people would read of a message. */
function wordsOf(message: StoredMessage): string[] {
  const { role, content = "", content_blocks_json: blocks = [] } = message;
  const text =
    role === "user"
      ? content
      : blocks.flatMap((block) => (isBlock(block, "text") ? block.text : [])).join("\n");
  // An agent's message without text blocks falls back to its plain content: only a tool call in
  // the blocks and "Done" as content gives "Agent: Done".
  const words = (text || content).trim();
  if (!words || role === "system" || isNobodysWord(message)) return [];
  return [`${role === "user" ? "Person" : "Agent"}: ${shorten(words, MAX_WORDS)}`];
}
