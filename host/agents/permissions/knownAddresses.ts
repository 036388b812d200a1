import { isPrivateHost } from "#machine/privateAddresses.ts";
import { isBlock, type StoredMessage } from "#protocol/agent/messages.ts";
import { readJson } from "#protocol/values.ts";
import type { WebFindings } from "../contracts.ts";

/**
 * Whether this very address stands in what the person has written, or in a public page that was read. An address can
 * carry something out, and one that others have written carries nothing of what the agent has read. So it must have
 * stood there before the agent itself wrote it anywhere.
 */
export function isKnownAddress(url: string, messages: readonly StoredMessage[]): boolean {
  let isOwn = false;
  const calls = new Map<string, { name: string; input: Record<string, unknown> }>();
  for (const message of messages) {
    if (isOfPerson(message) && names(message.content ?? "", url)) return true;
    for (const block of message.role === "assistant" ? (message.content_blocks_json ?? []) : []) {
      if (isBlock(block, "tool_result")) {
        const call = calls.get(block.tool_use_id);
        const isPublic = call?.name === "web_page_fetch" && isPublicAddress(String(call.input["url"]));
        if (isPublic && !isOwn && names(block.content, url)) return true;
        if (call?.name === "web_search" && !isOwn && foundIn(block.content).includes(url)) return true;
      } else if (isBlock(block, "tool_use")) {
        calls.set(block.id, block);
        isOwn ||= names(JSON.stringify(block.input), url);
      } else if (isBlock(block, "text")) isOwn ||= names(block.text, url);
    }
  }
  return false;
}

/** Pages that a search has listed. The words beside them may repeat what the agent has asked. */
function foundIn(answer: string): string[] {
  const { data } = (readJson(answer) ?? {}) as { data?: Partial<WebFindings> };
  return data?.results?.map(({ url }) => url).filter(isPublicAddress) ?? [];
}

/** Norvane tells agents things in the same way, and those may be the words of programs. */
const isOfPerson = ({ role, sender_user_id, metadata }: StoredMessage): boolean =>
  role === "user" && sender_user_id !== undefined && !metadata?.triggered_by && !metadata?.asker;

/** As a whole: a part of a longer address is another one. */
function names(text: string, url: string): boolean {
  const bare = url.replace(/\/$/, "");
  for (let at = text.indexOf(bare); at >= 0; at = text.indexOf(bare, at + 1)) {
    const rest = text.slice(at + bare.length).replace(/^\//, "");
    if (!/^[\w%&=+~#?/@:-]|^[.,;!][\w%]/.test(rest)) return true;
  }
  return false;
}

const isPublicAddress = (url: string): boolean => URL.canParse(url) && !isPrivateHost(url);
