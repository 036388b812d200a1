import { Bot, File, Folder, type LucideIcon, MessageSquareText, MessagesSquare } from "lucide-react";
import type { SearchResultType } from "#protocol/api/search.ts";
import type { TextKey } from "#src/locales/textKey.ts";

/** The types of hits in the order of their groups: those of which there are most stand last. */
export const HIT_TYPES = {
  resource: { icon: File, label: "globalSearch:types.resource" },
  agent: { icon: Bot, label: "globalSearch:types.agent" },
  space: { icon: Folder, label: "globalSearch:types.space" },
  message: { icon: MessageSquareText, label: "globalSearch:types.message" },
  im: { icon: MessagesSquare, label: "globalSearch:types.im" },
} as const satisfies Record<SearchResultType, { icon: LucideIcon; label: TextKey }>;

export const HIT_TYPE_NAMES = Object.keys(HIT_TYPES) as SearchResultType[];
