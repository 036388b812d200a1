import {
  Bot,
  File,
  FileCode,
  FileText,
  Folder,
  Globe,
  Link2,
  ListChecks,
  type LucideIcon,
  MessagesSquare,
  Presentation,
  Table2,
  Video,
} from "lucide-react";
import { useTranslation } from "react-i18next";
import type { ContentBlock } from "#protocol/agent/messages.ts";
import type { ResourceType } from "#protocol/api/resource.ts";
import { snapshotIn } from "#protocol/agent/pictures.ts";
import { text } from "#src/bridge/values.ts";
import { contextRefFromBlock } from "#src/chat/runtime/contextReferences.ts";
import { ResourceHoverCard } from "#src/sharing/resourceHoverCard.tsx";
import { Button } from "#src/ui/button.tsx";
import { Chip } from "#src/ui/chips.tsx";
import { Popover, PopoverAnchor, PopoverContent } from "#src/ui/popover.tsx";
import { useState } from "react";
import { openerOfReference } from "../openReference.ts";
import { SlideSnapshot } from "../slideSnapshot.tsx";

const ICONS: Partial<Record<string, LucideIcon>> = {
  plan: ListChecks,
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
  group_message: MessagesSquare,
  desktop_device: Bot,
};

/** Whose beginning shows under the pointer. */
const CARDS: Partial<Record<string, ResourceType>> = {
  table: "kivdata",
  table_selection: "kivdata",
  document: "kivdoc",
  doc_selection: "kivdoc",
};

export interface ContextReferenceChipProps {
  block: ContentBlock;
  tabScopeKey: string | null;
}

/** Something that the person pointed the agent to. What was quoted of it shows on a press, else the thing itself. */
export function ContextReferenceChip({ block, tabScopeKey }: ContextReferenceChipProps) {
  const { t } = useTranslation("chat");
  const [isOpen, setOpen] = useState(false);
  const reference = contextRefFromBlock(block);
  if (!reference) return null;
  const Icon = ICONS[reference.type] ?? Link2;
  const open = openerOfReference(reference, tabScopeKey);
  // an agent was given all of a plan
  const quoted = (text(reference.meta?.text) ?? reference.preview)?.trim();
  const snapshot = snapshotIn(block);
  const press = quoted || snapshot ? () => setOpen(true) : open;
  const cardType = CARDS[reference.type];
  const chip = (
    <PopoverAnchor asChild>
      <Chip
        icon={<Icon aria-hidden />}
        label={reference.label}
        {...(press && { onPress: press })}
        {...(cardType && { title: "" })}
      />
    </PopoverAnchor>
  );
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      {cardType ? (
        <ResourceHoverCard type={cardType} id={reference.resourceId} side="bottom">
          {chip}
        </ResourceHoverCard>
      ) : (
        chip
      )}
      <PopoverContent align="end" className="w-90 space-y-2">
        {snapshot && <SlideSnapshot address={snapshot} />}
        {quoted && (
          <p className="max-h-60 overflow-y-auto font-mono text-sm [overflow-wrap:anywhere] whitespace-pre-wrap">
            {quoted}
          </p>
        )}
        {open && (
          <Button size="small" onClick={open}>
            {t("contextRef.navigate", "跳转到来源")}
          </Button>
        )}
      </PopoverContent>
    </Popover>
  );
}
