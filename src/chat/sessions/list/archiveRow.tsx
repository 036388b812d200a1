/*
 * Draws the sidebar row of one archived conversation and opens it on a press. While the opening
 * runs, local state marks the row as busy and makes further presses do nothing, so one archive
 * isn't opened twice from here.
 */
import { History } from "lucide-react";
import { useState } from "react";
import type { ExternalArchiveRef } from "#protocol/host/import.ts";
import { SidebarRow } from "#src/ui/sidebarRow.tsx";
import { openExternalArchiveAsConversation } from "../imports/openExternalArchiveAsConversation.ts";
import { externalSourceLabel } from "../imports/sourceLabels.ts";
import { LIST_ROW } from "./rowKeys.ts";

interface ArchiveRowProps {
  organizationId: string;
  archive: ExternalArchiveRef;
}

/** A conversation from another program; a press goes on with it in a task. */
export function ArchiveRow({ organizationId, archive }: ArchiveRowProps) {
  const [isOpening, setOpening] = useState(false);
  const program = externalSourceLabel(archive.source);
  // An empty title falls back too, not just a missing one; an untitled Codex conversation is
  // labelled "Codex".
  const title = archive.title || program;
  const open = async () => {
    setOpening(true);
    await openExternalArchiveAsConversation(organizationId, archive);
    setOpening(false);
  };
  return (
    <SidebarRow
      {...LIST_ROW}
      label={title}
      title={`${title}\n${program}`}
      leading={<History />}
      aria-busy={isOpening}
      onClick={() => isOpening || void open()}
    />
  );
}
