/*
 * Asks the host which files of a skill have changed since it was switched on, and shows a diff for
 * each.
 */
import { useQuery } from "@tanstack/react-query";
import type { SkillRecord } from "#protocol/api/skills.ts";
import { norvane } from "#src/bridge/host.ts";
import { VersionDiffView } from "#src/versions/versionDiffView.tsx";
import { skillQueryKeys } from "../catalog/keys.ts";
import { skillKeyOf } from "../catalog/records.ts";

/** What somebody has changed in the working folder since the person switched the skill on. */
export function SkillChanges({ skill, organizationId }: { skill: SkillRecord; organizationId: string }) {
  const skillKey = skillKeyOf(skill);
  // The hash of the text is part of the key, so another text in the folder gets an answer of its
  // own instead of the cached one.
  const { data: changes } = useQuery({
    queryKey: skillQueryKeys.changes(skillKey, String(skill.meta?.["content_hash"])),
    // React Query takes undefined for a failure, and the optional calls yield just that without a
    // host. Null then renders nothing.
    queryFn: async () => (await norvane()?.skill?.changesSince?.({ organizationId, skillKey })) ?? null,
  });
  return changes?.map(({ path, before, now }) => (
    <section key={path} aria-label={path}>
      <h3 className="font-mono text-sm">{path}</h3>
      {(before !== null || now !== null) && <VersionDiffView previous={before ?? ""} current={now ?? ""} />}
    </section>
  ));
}
