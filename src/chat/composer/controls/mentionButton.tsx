import { AtSign } from "lucide-react";
import { useMemo } from "react";
import { useTranslation } from "react-i18next";
import { changeComposer, useComposerContent } from "#src/chat/runtime/composerState.ts";
import type { ComposerContextRef } from "#src/chat/runtime/types.ts";
import { useTabScope } from "#src/shell/useSpaceContextTabsStore.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { IconButton } from "#src/ui/button.tsx";
import { Menu, MenuContent, MenuTrigger } from "#src/ui/menu.tsx";
import { MenuEntries } from "#src/ui/menuEntries.tsx";
import { ContextRefIcon } from "./contextRefIcon.tsx";
import { openTabRefs } from "../openTabRefs.ts";

/** Points the agent to what stands open beside the conversation. */
export function MentionButton({ scopeKey, spaceId }: { scopeKey: string; spaceId: string }) {
  const { t } = useTranslation("chat");
  const tabs = useTabScope(scopeKey);
  const contextRefs = useComposerContent(scopeKey, (content) => content.contextRefs);
  const spaceName = useSpaceStore(({ spaces }) => spaces.find(({ id }) => id === spaceId)?.name);
  const refs = useMemo(() => openTabRefs(tabs, { id: spaceId, name: spaceName }), [tabs, spaceId, spaceName]);
  if (refs.length === 0) return null;
  const isChosen = ({ id }: ComposerContextRef) => contextRefs.some((chosen) => chosen.id === id);
  const toggle = (ref: ComposerContextRef) =>
    changeComposer(scopeKey, (content) => ({
      ...content,
      contextRefs: isChosen(ref)
        ? content.contextRefs.filter(({ id }) => id !== ref.id)
        : [...content.contextRefs, ref],
    }));
  return (
    <Menu>
      <MenuTrigger>
        <IconButton label={t("input.mention", "引用打开的内容")}>
          <AtSign size={16} />
        </IconButton>
      </MenuTrigger>
      <MenuContent>
        <MenuEntries
          entries={refs.map((ref) => ({
            label: ref.label,
            icon: <ContextRefIcon type={ref.type} />,
            checked: isChosen(ref),
            onSelect: () => toggle(ref),
          }))}
        />
      </MenuContent>
    </Menu>
  );
}
