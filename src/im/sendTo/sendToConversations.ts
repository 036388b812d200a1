/*
 * Sends a card, or a file with its card, to several targets in turn, followed by an optional note.
 * sendToTargets keeps one result per target, in the order given, and reports each change; sendTo
 * finds or makes the conversation and sends through sendOnce. Passing the results back as previous
 * resumes the work: finished targets are skipped, and the others keep their request ids and
 * whether the card is there.
 */
import { MESSAGE_TYPE, type MessageCard } from "#protocol/api/im.ts";
import { newId } from "#protocol/ids.ts";
import { uploadIMAttachment } from "#src/services/directUpload.ts";
import { createLogger } from "#src/services/log.ts";
import { useIMStore } from "../useIMStore.ts";
import { sendOnce } from "./sendOnce.ts";

/** Somebody of the organisation, by their id, or a group, by its conversation's. */
export interface SendToIMTarget {
  kind: "contact" | "group";
  id: string;
  label: string;
}

export interface SendToIMResult {
  target: SendToIMTarget;
  status: "pending" | "sending" | "success" | "partial" | "failed";
  /** The ids of the messages: with the same ones a second try doubles nothing. */
  requestIds: { card: string; note: string };
  /**
   * Kept apart from the status so that a further try after "partial" sends the note alone.
   */
  isCardSent: boolean;
}

interface Sending {
  organizationId: string;
  /** What came of the last try: whoever has everything gets nothing again. */
  previous?: readonly SendToIMResult[];
  /** Called after each of the messages. */
  onChange?: (results: readonly SendToIMResult[]) => void;
}

const log = createLogger("KivChat");

export interface Brought {
  card: MessageCard;
  /**
   * A function, so the file is fetched only when a card really has to go out, and again for each
   * such target.
   */
  file?: (() => Promise<File>) | undefined;
}

/** The same card to several people and groups, one after another, each with the note behind it. */
export async function sendToTargets(
  targets: readonly SendToIMTarget[],
  brought: Brought,
  note: string,
  { organizationId, previous = [], onChange }: Sending,
): Promise<readonly SendToIMResult[]> {
  let results = targets.map((target): SendToIMResult => {
    const last = previous.find((one) => one.target.id === target.id);
    // Targets are matched by id. A finished one keeps its old result, so it still counts as a
    // success in the new list.
    if (last?.status === "success") return last;
    const requestIds = last?.requestIds ?? { card: newId(), note: newId() };
    return { target, status: "pending", requestIds, isCardSent: last?.isCardSent ?? false };
  });
  const change = (place: number, changes: Partial<SendToIMResult>) => {
    // Makes a new array and a new entry each time, so a list handed to onChange earlier stays as
    // it was.
    results = results.with(place, { ...results[place]!, ...changes });
    onChange?.(results);
  };
  // Walks the array as it was at the start, though change replaces results meanwhile. That does no
  // harm, as a turn changes only its own place.
  for (const [place, result] of results.entries()) {
    if (result.status === "success") continue;
    change(place, { status: "sending" });
    // sendTo turns errors into a status, so one failing target doesn't keep the rest from their
    // turn.
    change(place, await sendTo(result, brought, note.trim(), organizationId));
  }
  return results;
}

async function sendTo(
  { target, requestIds, isCardSent: wasSent }: SendToIMResult,
  { card, file }: Brought,
  note: string,
  organizationId: string,
): Promise<Pick<SendToIMResult, "status" | "isCardSent">> {
  const { createConversationAndActivate } = useIMStore.getState();
  // Declared outside the try because the catch needs it: an error after the card has gone gives
  // "partial", one before it "failed".
  let isCardSent = wasSent;
  try {
    const convId =
      target.kind === "group"
        ? target.id
        : await createConversationAndActivate({
            organizationId,
            kind: "dm",
            memberIds: [target.id],
            activate: false,
          });
    // With the card already there, ||= skips the whole right side, so the file isn't uploaded a
    // second time either.
    isCardSent ||= await sendOnce({
      convId,
      messageType: file ? MESSAGE_TYPE.FILE : MESSAGE_TYPE.CARD,
      metadata: { card, ...(file && (await factsOf(await file(), convId))) },
      clientRequestId: requestIds.card,
    });
    // The note never goes without its card.
    if (!isCardSent) return { status: "failed", isCardSent };
    // An empty note counts as sent, so the card alone makes a success.
    const isNoteSent = !note || (await sendOnce({ convId, content: note, clientRequestId: requestIds.note }));
    return { status: isNoteSent ? "success" : "partial", isCardSent };
  } catch (error) {
    log.error("Sending to a conversation failed:", error);
    return { status: isCardSent ? "partial" : "failed", isCardSent };
  }
}

async function factsOf(file: File, conversationId: string) {
  // Takes the two addresses out of the upload's answer; what remains joins the card in the
  // message's metadata.
  const { access_url: _address, cdn_url: _cdn, ...facts } = await uploadIMAttachment(file, conversationId);
  return facts;
}
