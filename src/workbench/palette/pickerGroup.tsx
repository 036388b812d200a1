/*
 * Turns a sign at the last word into a group of rows: workspaces, agents or types of results whose
 * names match what is typed behind it. The candidates come from the stores or from the fixed list
 * of types, and opening a row hands a single choice to `choose`, which leaves it to the caller to
 * cut the query and merge the narrowing. When there is no group, the caller takes the words for an
 * ordinary search.
 */
import { Bot, Folder } from "lucide-react";
import { useEffect } from "react";
import { useTranslation } from "react-i18next";
import type { SearchResultType } from "#protocol/api/search.ts";
import { termsOf } from "#protocol/search/terms.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { createLogger } from "#src/services/log.ts";
import { useAgentStore } from "#src/spaces/useAgentStore.ts";
import { useSpaceStore, workspacesOf } from "#src/spaces/useSpaceStore.ts";
import { HIT_TYPE_NAMES, HIT_TYPES } from "./hitTypes.ts";
import { markTitle, matching, type PaletteEntry, type PaletteGroup } from "./paletteEntry.ts";
import { detectSearchPicker } from "./picker.ts";

/**
 * The name travels with the id, so that the chip in the search field can show it without asking a
 * store.
 */
interface Named {
  id: string;
  name: string;
}

/** What a search is narrowed to: only there, and only of them. */
export interface Narrowing {
  space?: Named | undefined;
  agent?: Named | undefined;
}

const log = createLogger("Search");

/**
 * What can be chosen behind "in:", "@" and "#"; nothing while the last word is none of these, or names none of the
 * choices: whoever types "#42" looks for that.
 */
export function usePickerGroup(
  query: string,
  choose: (chosen: Narrowing & { type?: SearchResultType }) => void,
): PaletteGroup | null {
  const { t } = useTranslation("globalSearch");
  const { picker, pickerQuery } = detectSearchPicker(query);
  const organizationId = useOrganizationStore((state) => state.getEffectiveOrganizationId()) ?? "";
  const spaces = useSpaceStore((state) => state.spaces);
  const { agents, loadAgents } = useAgentStore();
  // Agents are loaded only once "@" is typed. Rows are made from whatever the store holds
  // meanwhile, and a failure is just logged, so those already known can still be chosen.
  useEffect(() => {
    if (picker === "agent")
      loadAgents(organizationId).catch((error) =>
        log.warn("only the agents met so far can be chosen:", error),
      );
  }, [picker, organizationId, loadAgents]);
  // Has to stay below the hooks, which React needs in the same order on each render.
  if (!picker) return null;
  const group = choicesOf(picker);
  // A bare sign keeps its group even without entries, as "@" does before any agent has loaded.
  // "#42" matches no type and gives null, so it is searched for.
  return group.entries.length > 0 || pickerQuery === "" ? group : null;

  function entriesOf(
    items: readonly Named[],
    entryOf: (item: Named) => Pick<PaletteEntry, "icon" | "open">,
  ): PaletteEntry[] {
    // The id begins with the picker, which keeps a space and an agent apart even if their own ids
    // were equal. `staysOpen` makes a pick change the search without closing the palette.
    return matching(items, termsOf(pickerQuery), ({ name }) => name).map((item) => ({
      ...entryOf(item),
      id: `${picker}:${item.id}`,
      title: markTitle(item.name, pickerQuery),
      staysOpen: true,
    }));
  }

  function choicesOf(kind: NonNullable<typeof picker>): PaletteGroup {
    switch (kind) {
      case "space":
        return {
          id: kind,
          label: t("picker.space", "在哪个工作空间中搜索"),
          entries: entriesOf(workspacesOf(spaces, organizationId), ({ id, name }) => ({
            icon: <Folder />,
            open: () => choose({ space: { id, name } }),
          })),
        };
      case "agent": {
        // The store's agents are narrowed to the active ones of the current organization before
        // names are compared.
        const own = Object.values(agents).filter(
          (agent) => agent.organization_id === organizationId && agent.is_active,
        );
        return {
          id: kind,
          label: t("picker.agent", "搜索哪个 Agent 的内容"),
          entries: entriesOf(own, ({ id, name }) => ({
            icon: <Bot />,
            open: () => choose({ agent: { id, name } }),
          })),
        };
      }
      case "type": {
        // The translated label serves as the name, so people type the type as they see it on its
        // tab, 消息 for messages.
        const types = HIT_TYPE_NAMES.map((id) => ({ id, name: t(HIT_TYPES[id].label) }));
        return {
          id: kind,
          label: t("picker.type", "搜索哪种内容"),
          entries: entriesOf(types, ({ id }) => {
            // `entriesOf` knows ids only as strings. The cast holds because these ids all come
            // from `HIT_TYPE_NAMES` above.
            const { icon: Icon } = HIT_TYPES[id as SearchResultType];
            return { icon: <Icon />, open: () => choose({ type: id as SearchResultType }) };
          }),
        };
      }
    }
  }
}
