/*
 * Draws a chip for something referenced in a message, with a popover for what was quoted or
 * pictured of it. The block yields the reference and, separately, a snapshot; either a quote or a
 * snapshot makes the press open the popover, and otherwise the press opens the thing itself. For
 * tables and documents the chip is also wrapped in a hover card that is given the resource's id.
 */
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
import { ContextRefIcon } from "../contextRefIcon.tsx";
import { openerOfReference } from "../openReference.ts";
import { SlideSnapshot } from "../slideSnapshot.tsx";

/** Kinds of things whose beginning shows under the pointer. */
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
  // Stands below the hooks, so that their order doesn't depend on the block.
  if (!reference) return null;
  // Used twice: as the press itself when there is nothing to show first, and as the button inside
  // the popover.
  const open = openerOfReference(reference, tabScopeKey);
  // an agent was given all of a plan
  const quoted = (text(reference.meta?.text) ?? reference.preview)?.trim();
  // Read from the block, not from the reference, so it can be there without any quoted text.
  const snapshot = snapshotIn(block);
  // A slide with a snapshot but no text still opens the popover. With neither, the press falls to
  // the opener, and if that is missing too, the chip has no press handler.
  const press = quoted || snapshot ? () => setOpen(true) : open;
  // Selections share the card of the whole they were taken from: a table_selection gets the same
  // card type as a table.
  const cardType = CARDS[reference.type];
  // Built once and placed in either branch below, so the chip and its anchor are the same with and
  // without a hover card.
  const chip = (
    <PopoverAnchor>
      <Chip
        icon={<ContextRefIcon type={reference.type} />}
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
