/*
 * Draws a chip for something referenced in a message and decides what a press on it does. The
 * block is first read as a context reference, and from its type come the icon and the way to open
 * it. Quoted text takes the press and shows in a popover, which then offers the way to the source
 * as a button; without a quote the press goes straight to the source. Web addresses, paths and
 * other resources are turned into one address for the resource router, while conversations are
 * entered directly.
 */
import {
  Bot,
  File,
  FileCode,
  FileText,
  Folder,
  Globe,
  Link2,
  type LucideIcon,
  MessagesSquare,
  Presentation,
  Table2,
  Video,
} from "lucide-react";
import { useTranslation } from "react-i18next";
import type { ContentBlock } from "#protocol/agent/messages.ts";
import { text } from "#src/bridge/values.ts";
import { contextRefFromBlock } from "#src/chat/runtime/contextReferences.ts";
import type { ComposerContextRef } from "#src/chat/runtime/types.ts";
import { enterChatSession } from "#src/chat/sessions/enterSession.ts";
import { serializeSelfFormat } from "#src/opening/resourcePointer.ts";
import { openResourceUrlInSpace } from "#src/opening/resourceRouter.ts";
import { Button } from "#src/ui/button.tsx";
import { Chip } from "#src/ui/chips.tsx";
import { Popover, PopoverAnchor, PopoverContent } from "#src/ui/popover.tsx";
import { useState } from "react";
import { isOpenable } from "../tools/webAddress.ts";

/**
 * Types that are not listed get the plain link icon.
 */
const ICONS: Partial<Record<string, LucideIcon>> = {
  table: Table2,
  table_selection: Table2,
  field: Table2,
  document: FileText,
  doc_selection: FileText,
  memo: FileText,
  code_file: FileCode,
  code_selection: FileCode,
  file: File,
  folder: Folder,
  webpage: Globe,
  web_selection: Globe,
  web_annotation: Globe,
  site: Globe,
  slide: Presentation,
  video: Video,
  conversation_reference: MessagesSquare,
  desktop_device: Bot,
};

export interface ContextChipProps {
  block: ContentBlock;
  tabScopeKey: string | null;
}

/** Something that the person pointed the agent to. What was quoted of it shows on a press, else the thing itself. */
export function ContextChip({ block, tabScopeKey }: ContextChipProps) {
  const { t } = useTranslation("chat");
  const [isOpen, setOpen] = useState(false);
  const reference = contextRefFromBlock(block);
  // Comes after the hooks, so that they run in the same order whether or not the block can be read
  // as a reference.
  if (!reference) return null;
  const Icon = ICONS[reference.type] ?? Link2;
  const open = openerOf(reference, tabScopeKey);
  // A preview of nothing but spaces becomes an empty string and counts as no quote.
  const quoted = reference.preview?.trim();
  // Stays undefined if there is neither a quote nor a way to open the thing; the chip then gets no
  // press handler.
  const press = quoted ? () => setOpen(true) : open;
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverAnchor asChild>
        <Chip icon={<Icon aria-hidden />} label={reference.label} {...(press && { onPress: press })} />
      </PopoverAnchor>
      <PopoverContent align="end" className="w-90 space-y-2">
        <p className="max-h-60 overflow-y-auto font-mono text-sm [overflow-wrap:anywhere] whitespace-pre-wrap">
          {quoted}
        </p>
        {open && (
          <Button size="small" onClick={open}>
            {t("contextRef.navigate", "跳转到来源")}
          </Button>
        )}
      </PopoverContent>
    </Popover>
  );
}

/** Nothing for what has no place of its own. */
function openerOf(
  { type, resourceId, spaceId, label, meta }: ComposerContextRef,
  tabScopeKey: string | null,
): (() => void) | undefined {
  if (type === "mcp_server") return undefined;
  if (type === "conversation_reference")
    return () => void enterChatSession(spaceId ?? null, resourceId, { verifySessionExists: true });
  // A missing or unreadable line number gives NaN, and that and 0 both become undefined, so no
  // line mark is added.
  const line = Number(meta?.startLine) || undefined;
  const isAddress = ["web_selection", "web_annotation", "webpage"].includes(type);
  // Web types carry their address as the resource id. One that isOpenable turns down gets no
  // opener, so it is never passed to the router.
  if (isAddress && !isOpenable(resourceId)) return undefined;
  const isPath = ["code_file", "code_selection", "folder"].includes(type);
  const address = isAddress
    ? resourceId
    : isPath
      ? pathFrom(text(meta?.rootPath), resourceId) + (line ? `#L${line}` : "")
      : serializeSelfFormat({ type, id: resourceId, meta: { title: label } });
  return () => void openResourceUrlInSpace(address, tabScopeKey);
}

/**
 * Only a relative path is put under the folder. One that starts with "/" or with a drive such as
 * "C:" is already complete, and without a folder the path stays as it is.
 */
const pathFrom = (folder: string | undefined, path: string) =>
  folder && !path.startsWith("/") && !/^[a-z]:/i.test(path) ? `${folder}/${path}` : path;
