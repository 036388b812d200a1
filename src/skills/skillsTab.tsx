/*
 * Shows the skill panel for one agent in a scrolling, centred column, with the space taken from
 * the context hook and not from the props.
 */
import { useSkillLibraryContextSpaceId } from "./catalog/contextSpace.ts";
import type { CapabilityTabProps } from "./marketTabs.ts";
import { SkillPanel } from "./panel/skillPanel.tsx";

export default function SkillsTab({ agent }: CapabilityTabProps) {
  const spaceId = useSkillLibraryContextSpaceId();
  return (
    <div className="min-h-0 flex-1 overflow-y-auto [scrollbar-gutter:stable]">
      <div className="mx-auto max-w-[1080px] px-5 py-6">
        <SkillPanel spaceId={spaceId} agent={agent} />
      </div>
    </div>
  );
}
