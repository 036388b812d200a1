import { type ReactNode, useState } from "react";
import type { SkillRecord } from "#protocol/api/skills.ts";
import type { MenuEntry } from "#src/ui/menuEntries.tsx";
import { useSkillActions } from "../actions/useSkillActions.tsx";
import { useSkillConfigsQuery } from "../catalog/queries.ts";
import { skillKeyOf } from "../catalog/records.ts";
import { SkillSheet } from "../detail/skillSheet.tsx";
import { type SkillStatus, useSkillStatus } from "./useSkillStatus.ts";

interface SkillList {
  statusOf: (skill: SkillRecord) => SkillStatus;
  entriesFor: (skill: SkillRecord) => MenuEntry[];
  /** Opens the skill with this key. */
  show: (skillKey: string | null) => void;
  /** The dialogs for the list, which belong beside it. */
  overlays: ReactNode;
}

/** What lists of skills have in common: how each one is, what can be done with it, and all about the open one. */
export function useSkillList(organizationId: string | null, skills: readonly SkillRecord[]): SkillList {
  const { data: configs } = useSkillConfigsQuery(organizationId);
  const statusOf = useSkillStatus(configs, skills);
  const [shownKey, show] = useState<string | null>(null);
  const { configure, entriesFor, dialogs } = useSkillActions({
    organizationId: organizationId ?? "",
    skills,
    configs,
    onShow: show,
  });
  const shown = skills.find((skill) => skillKeyOf(skill) === shownKey);
  const overlays = (
    <>
      {shown && organizationId && (
        <SkillSheet
          key={skillKeyOf(shown)}
          skill={shown}
          organizationId={organizationId}
          status={statusOf(shown)}
          entries={entriesFor(shown)}
          onConfigure={() => configure(shown)}
          onClose={() => show(null)}
        />
      )}
      {dialogs}
    </>
  );
  return { statusOf, entriesFor, show, overlays };
}
