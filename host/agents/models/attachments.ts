import type { LanguageModelV4FilePart } from "@ai-sdk/provider";
import { existsSync } from "node:fs";
import { mkdir, readFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { MessageAttachment, StoredMessage } from "#protocol/agent/messages.ts";
import { isPicture, snapshotIn } from "#protocol/agent/pictures.ts";
import { STORAGE } from "#protocol/api/storage.ts";
import { errorCode, messageOf } from "../../core/failure.ts";
import { writeAtomically } from "../../core/files.ts";
import type { Log } from "../../core/log.ts";
import { safeName } from "../../core/safeName.ts";
import type { SendRequest } from "../../requests/client.ts";
import type { OwnRequests } from "../../requests/ownRequests.ts";
import type { SessionRef } from "../contracts.ts";
import { contextBlock } from "./contextBlock.ts";
import { ATTACHMENTS } from "../permissions/describeCall.ts";
import { sessionFolder } from "../sessionFolder.ts";
import { asFit, type FitPicture, fitPicture } from "../tools/fitPicture.ts";

/** What is longer is better read piece by piece. */
const MAX_INLINE_BYTES = 20_000;
const MAX_FILE_BYTES = 50 * 1024 * 1024;
/** The part of the session's folder for attached pictures as models see them. */
const SHOWN = "shown-pictures";

interface AttachmentOptions {
  accounts: string;
  requests: Pick<OwnRequests, "call">;
  send: SendRequest;
  log: Log;
}

export type Attachments = ReturnType<typeof createAttachments>;

/** What people send with their messages, kept beside the conversation for the model and its tools. */
export function createAttachments({ accounts, requests, send, log }: AttachmentOptions) {
  return {
    /** What the model is told of a message's files: short texts whole, of the others where they lie. */
    async describe(session: SessionRef, attachments: readonly MessageAttachment[]): Promise<string> {
      const told = await Promise.all(attachments.map((one) => describe(session, one)));
      return told.length > 0 ? contextBlock("attachments", told.join("\n\n")) : "";
    },

    describeOne: describe,

    /** Fetches what other devices have sent along, before an agent looks for it. */
    async bring(session: SessionRef, messages: readonly StoredMessage[]) {
      const all = messages.flatMap(({ attachments_json = [] }) => attachments_json);
      await Promise.all(all.map((one) => existsSync(pathOf(session, one)) || read(session, one)));
    },

    /** The pictures that came with these messages, for models that see. */
    async pictures(session: SessionRef, messages: readonly StoredMessage[]) {
      const parts = new Map<string, LanguageModelV4FilePart[]>();
      for (const { id, attachments_json: attachments = [], content_blocks_json: blocks = [] } of messages) {
        const pictures = await Promise.all([
          ...attachments.filter(isPicture).map((one) => show(session, one)),
          ...blocks.flatMap((block) => snapshotIn(block) ?? []).map(showSnapshot),
        ]);
        const found = pictures.flatMap((picture): LanguageModelV4FilePart[] =>
          picture
            ? [{ type: "file", mediaType: picture.mediaType, data: { type: "data", data: picture.data } }]
            : [],
        );
        if (found.length > 0) parts.set(id, found);
      }
      return parts;
    },

    /** Whether an attachment's words aren't in the message, so that the model must open the file to know them. */
    async needsTools(session: SessionRef, attachment: MessageAttachment): Promise<boolean> {
      const content = await read(session, attachment);
      return content !== null && inlineText(content) === null;
    },
  };

  async function describe(session: SessionRef, attachment: MessageAttachment): Promise<string> {
    const { filename, mime_type, size } = attachment;
    const title = `${filename} (${mime_type}, ${size} bytes)`;
    const content = await read(session, attachment);
    if (!content) return `${title}: could not be fetched.`;
    const name = nameOf(attachment);
    const place = `${title} lies at ${ATTACHMENTS}/${name}, for commands at "$ATTACHMENTS/${name}"`;
    const text = isPicture(attachment) ? null : inlineText(content);
    return text === null ? place : `${place}:\n${text}`;
  }

  /** Makes a picture fit once: the model sees it with every request. */
  async function show(session: SessionRef, attachment: MessageAttachment): Promise<FitPicture | null> {
    const path = join(sessionFolder(accounts, session), SHOWN, nameOf(attachment));
    const known = await readFile(path).catch(() => null);
    if (known) return asFit(known);
    const content = await read(session, attachment);
    const picture = content && (await fitPicture(content));
    if (picture) await write(path, picture.data);
    return picture;
  }

  function showSnapshot(address: string): Promise<FitPicture | null> {
    return fitPicture(Buffer.from(address.slice(address.indexOf(",") + 1), "base64"));
  }

  /** Fetched once: the model reads the conversation again and again. */
  async function read(session: SessionRef, attachment: MessageAttachment): Promise<Uint8Array | null> {
    if (!attachment.file_id) return null;
    const path = pathOf(session, attachment);
    try {
      return await readFile(path).catch(async (error) => {
        if (errorCode(error) !== "ENOENT") throw error;
        const content = await fetchFile(session.userId, attachment.file_id!);
        await write(path, content);
        return content;
      });
    } catch (error) {
      log.write("warn", "agents", `an attachment can't be had: ${messageOf(error)}`, {
        file: attachment.file_id,
      });
      return null;
    }
  }

  function pathOf(session: SessionRef, attachment: MessageAttachment): string {
    return join(sessionFolder(accounts, session), ATTACHMENTS, nameOf(attachment));
  }

  async function fetchFile(userId: string, fileId: string): Promise<Uint8Array> {
    const { access_url: url, file_size: size } = await requests.call(userId, STORAGE.FILE(fileId), {
      method: "GET",
    });
    if (size > MAX_FILE_BYTES) throw new Error("It is too large.");
    const { status, body } = await send({ url, method: "GET", headers: {} });
    const content = new Uint8Array(await body.arrayBuffer());
    if (status !== 200) throw new Error(`The storage answers ${status}.`);
    return content;
  }
}

async function write(path: string, content: Uint8Array) {
  await mkdir(dirname(path), { recursive: true, mode: 0o700 });
  await writeAtomically(path, content, 0o600);
}

/** A name for an attachment, so that two files of one name stay apart. */
const nameOf = ({ file_id = "", filename }: MessageAttachment) =>
  `${file_id.slice(0, 8)}-${safeName(filename)}`;

/** The text of a file; nothing for what is none, or a long one. */
function inlineText(content: Uint8Array): string | null {
  if (content.length > MAX_INLINE_BYTES) return null;
  try {
    const text = new TextDecoder("utf-8", { fatal: true }).decode(content);
    return text.includes("\0") ? null : text;
  } catch {
    return null;
  }
}
