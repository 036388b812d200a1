/*
 * Renders the groups of settings as lists of buttons, each opening its section, with a short
 * preview of the current value where one exists. The groups and the open callback come from the
 * caller, and PREVIEWS picks the preview by section id. Each preview is a component that gets the
 * space and loads whatever else it needs through its own hooks.
 */
import { useQuery } from "@tanstack/react-query";
import { ChevronRight } from "lucide-react";
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { WORKSPACE } from "#protocol/api/workspace.ts";
import { useApprovalLimits } from "#src/chat/runtime/approvalLimits.ts";
import { apiService } from "#src/services/api.ts";
import { shortenPath } from "#src/services/paths.ts";
import type { AgentSettingsSection } from "#src/spaces/useAgentSettingsSheetStore.ts";
import type { SpaceRecord } from "#src/spaces/useSpaceStore.ts";
import { useWorkspaceRootHealth } from "#src/spaces/workingDirHealth.ts";
import { ListCard } from "#src/ui/page.tsx";

/**
 * The heading doubles as the React key of its list, so headings must differ within one set of
 * groups.
 */
export interface SectionGroup {
  heading: string;
  sections: readonly { id: AgentSettingsSection; title: string }[];
}

interface SectionRowsProps {
  space: SpaceRecord;
  groups: readonly SectionGroup[];
  onOpen: (section: AgentSettingsSection) => void;
}

/** All that can be set for the workspace, with what it is set to now. */
export function SectionRows({ space, groups, onOpen }: SectionRowsProps) {
  return groups.map(({ heading, sections }) => (
    <ListCard key={heading} title={heading}>
      {sections.map(({ id, title }) => {
        // Rendered as a component, not called as a function, so its hooks belong to that row. A
        // section without an entry shows its title alone.
        const Preview = PREVIEWS[id];
        return (
          <li key={id}>
            <button
              type="button"
              onClick={() => onOpen(id)}
              className="flex w-full items-center gap-3 px-4 py-2.5 text-left hover:bg-hover focus-visible:-outline-offset-2"
            >
              <span className="min-w-0 flex-1">
                {title}
                {Preview && <Preview space={space} />}
              </span>
              <ChevronRight size={16} aria-hidden className="shrink-0 text-faint" />
            </button>
          </li>
        );
      })}
    </ListCard>
  ));
}

type Preview = (props: { space: SpaceRecord }) => ReactNode;

/**
 * The previews are function declarations further down, hoisted and so usable here; const arrow
 * functions would throw on load.
 */
const PREVIEWS: Partial<Record<AgentSettingsSection, Preview>> = {
  "working-dir": WorkingDirPreview,
  "profile-rules": RulesPreview,
  security: ApprovalPreview,
  subagents: SubagentsPreview,
};

const PATH_LENGTH = 48;

function WorkingDirPreview({ space }: { space: SpaceRecord }) {
  const { t } = useTranslation("space");
  const { status } = useWorkspaceRootHealth(space);
  const folder = space.working_dir;
  // The health hook above runs before this return, as hooks must run on every render, even for a
  // workspace without a folder.
  if (!folder) return <Hint>{t("profilePane.previewHints.workingDirEmpty")}</Hint>;
  return (
    <>
      <Hint>
        <span title={folder} className="font-mono text-xs">
          {shortenPath(folder, PATH_LENGTH)}
        </span>
      </Hint>
      {status === "unreachable" && (
        <span className="block text-sm text-warning">
          {t("profilePane.previewHints.workingDirInvalid", "目录无法访问")}
        </span>
      )}
    </>
  );
}

const RULES_SHOWN = 2;

function RulesPreview({ space }: { space: SpaceRecord }) {
  const { t } = useTranslation("space");
  // Blank lines are dropped before counting, and both kinds of line ending are split. "Use tabs",
  // an empty line, "Reply in English" and "Add tests" make three rules: two are shown and the
  // count says 1 more.
  const rules = (space.custom_rules ?? "").split(/\r?\n/).filter((line) => line.trim());
  if (rules.length === 0) return <Hint>{t("profilePane.previewHints.rules")}</Hint>;
  const more = rules.length - RULES_SHOWN;
  return (
    <>
      {rules.slice(0, RULES_SHOWN).map((line, place) => (
        <Hint key={place} isCut>
          {line.trim()}
        </Hint>
      ))}
      {more > 0 && <Hint>{t("profilePane.previewHints.rulesMore", { count: more })}</Hint>}
    </>
  );
}

function ApprovalPreview({ space }: { space: SpaceRecord }) {
  const { t } = useTranslation("space");
  const { grant, isFree } = useApprovalLimits(space.id);
  // Unless isFree is set, the row says "always_ask" whatever the grant is. The key is built from
  // the value, so each possible grant needs a name in the translations.
  return <Hint>{t(`security.approvalGrant.${isFree ? grant : "always_ask"}.name`)}</Hint>;
}

const SUBAGENTS_SHOWN = 4;

function SubagentsPreview({ space: { id } }: { space: SpaceRecord }) {
  const { t } = useTranslation("space");
  const { data } = useQuery({
    queryKey: ["subagents", id],
    // The cache entry holds the bare array, not the response around it; other code using the same
    // key has to store the same shape.
    queryFn: async () => (await apiService.call(WORKSPACE.SUBAGENTS(id))).subagents,
  });
  // No hint while loading or when loading fails, so the row does not claim that there are no
  // subagents.
  if (!data) return null;
  const names = data.filter(({ is_enabled }) => is_enabled).map(({ name }) => name);
  if (names.length === 0) return <Hint>{t("profilePane.previewHints.subagents")}</Hint>;
  // Counts enabled subagents alone: with six enabled, four names are joined and the count is 2.
  // With four or fewer it is zero or negative and nothing is added.
  const more = names.length - SUBAGENTS_SHOWN;
  return (
    <Hint>
      {names.slice(0, SUBAGENTS_SHOWN).join(" · ")}
      {more > 0 && ` · ${t("profilePane.previewHints.rulesMore", { count: more })}`}
    </Hint>
  );
}

/**
 * A const arrow function works here although it stands last, because the previews use it while
 * rendering, after the module has loaded. isCut keeps a long rule on one line.
 */
const Hint = ({ isCut = false, children }: { isCut?: boolean; children: ReactNode }) => (
  <span className={`block text-sm text-muted ${isCut ? "truncate" : ""}`}>{children}</span>
);
