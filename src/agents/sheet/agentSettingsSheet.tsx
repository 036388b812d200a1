/*
 * Draws the settings panel of one workspace and decides which section fills it. The open section
 * and session come from the sheet store. SECTIONS turns a section into its title and component,
 * and GROUPS gives the order for both the picker in the header and the rows under the first
 * section. Picking either one calls the store's open with the same space and session, which brings
 * the new section back through the store. Each section receives the space record and a canEdit
 * flag worked out here from the person's role and the remote viewer state.
 */
import { X } from "lucide-react";
import { type ComponentType, useEffect, useRef } from "react";
import { useTranslation } from "react-i18next";
import { ArchivedSessions } from "#src/chat/sessions/archivedSessions.tsx";
import type { TextKey } from "#src/locales/textKey.ts";
import {
  type AgentSettingsSection,
  useAgentSettingsSheetStore,
} from "#src/spaces/useAgentSettingsSheetStore.ts";
import { useRemoteViewerState } from "#src/spaces/useRemoteViewerState.ts";
import { type SpaceRecord, useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { IconButton } from "#src/ui/button.tsx";
import { rememberFocus } from "#src/ui/focus.ts";
import { typedKey } from "#src/ui/ime.ts";
import { StatusNotice } from "#src/ui/notices.tsx";
import { Select } from "#src/ui/select.tsx";
import { SpaceSkillsSection } from "#src/skills/spaceSkillsSection.tsx";
import { useHasEditorRole } from "../rights.ts";
import { AppsSection } from "./appsSection.tsx";
import { ContextManagementSection } from "./contextSection.tsx";
import { ExecutionLimitsSection } from "./limitsSection.tsx";
import { ProfileIdentitySection, ProfileRulesSection } from "./profileSections.tsx";
import { SectionRows } from "./sectionRows.tsx";
import { SecuritySection } from "./securitySection.tsx";
import { SubagentsSection } from "./subagentsSection.tsx";
import { useSheetAgent } from "./useSheetAgent.ts";
import { WorkingDirSection } from "./workingDirSection.tsx";

/**
 * The section files import this type with "import type", which is erased at build time, so they do
 * not import the sheet at runtime although the sheet imports them.
 */
export interface SectionProps {
  space: SpaceRecord;
  /**
   * False leaves a section readable but not changeable; each section has to apply it to its own
   * controls.
   */
  canEdit: boolean;
}

interface Section {
  title: TextKey;
  Content: ComponentType<SectionProps>;
}

/**
 * ArchivedSection and SkillsSection stand further down and can be named here because function
 * declarations are hoisted. As const arrow functions they would throw when this module loads.
 */
const SECTIONS: Partial<Record<AgentSettingsSection, Section>> = {
  "profile-identity": { title: "space:tabs.general", Content: ProfileIdentitySection },
  "working-dir": { title: "space:tabs.workingDir", Content: WorkingDirSection },
  extensions: { title: "space:appManagement.title", Content: AppsSection },
  archived: { title: "space:tabs.archived", Content: ArchivedSection },
  "profile-rules": { title: "space:profileRules.label", Content: ProfileRulesSection },
  security: { title: "space:tabs.agentSecurity", Content: SecuritySection },
  "execution-limits": { title: "space:tabs.executionLimits", Content: ExecutionLimitsSection },
  memory: { title: "space:tabs.contextManagement", Content: ContextManagementSection },
  subagents: { title: "space:tabs.subagents", Content: SubagentsSection },
  skills: { title: "space:tabs.skills", Content: SkillsSection },
};

/**
 * Each id listed here needs an entry in SECTIONS, since the header and the rows read its title
 * with a non-null assertion and would throw without one. An entry in SECTIONS that is missing here
 * still renders when opened, but has no option and no row.
 */
const GROUPS = [
  ["space:profilePane.groups.space", ["profile-identity", "working-dir", "extensions", "archived"]],
  [
    "space:profilePane.groups.agentBehavior",
    ["profile-rules", "security", "execution-limits", "memory", "subagents", "skills"],
  ],
] as const satisfies readonly (readonly [TextKey, readonly AgentSettingsSection[]])[];

/** The section that opens first: it leads to all others. */
const FIRST: AgentSettingsSection = "profile-identity";

/** The settings of one workspace, beside whatever the person works on: they can go on there. */
export default function AgentSettingsSheet({ spaceId }: { spaceId: string }) {
  const { t } = useTranslation("space");
  const { section, sessionId, open, close } = useAgentSettingsSheetStore();
  // Undefined when no workspace has this id: the frame, the picker and the close button still
  // show, while the name and the body stay empty.
  const space = useSpaceStore(({ spaces }) => spaces.find(({ id }) => id === spaceId));
  const remote = useRemoteViewerState(spaceId);
  // Both conditions must hold, so an editor also loses editing while the remote state blocks it.
  // The notice in the body depends on isRemoteViewer instead.
  const canEdit = useHasEditorRole() && !remote.blockSettingsEdit;
  // "device" has no entry in SECTIONS and opens the working directory. The picker and the content
  // key use the mapped value too, so the select shows a value it has an option for.
  const shown = section === "device" ? "working-dir" : section;
  // The empty object leaves title and Content undefined when no section is open or it has no
  // entry, which drops the picker and the body instead of failing on destructuring.
  const { title, Content } = (shown && SECTIONS[shown]) || {};
  const box = useRef<HTMLElement>(null);
  // Runs once per mount because of the empty dependency list, so moving to another section does
  // not pull focus back to the frame. rememberFocus has to come before the focus call, which
  // changes the focused element.
  useEffect(() => {
    const goBack = rememberFocus();
    box.current?.focus();
    return () => void goBack();
  }, []);

  // A dialog that is not modal: the page beside it stays usable. With tabIndex -1 the effect can
  // focus the frame without adding it to the tab order, and Escape then reaches the handler at
  // once.
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- Escape, as in every dialog
    <section
      ref={box}
      tabIndex={-1}
      role="dialog"
      aria-modal={false}
      aria-label={title ? t(title) : t("settingsSheet.title", "工作空间设置")}
      onKeyDown={(event) => {
        // A control inside that has handled Escape itself and called preventDefault keeps the
        // sheet open.
        if (typedKey(event) === "Escape" && !event.defaultPrevented) close();
      }}
      className="fixed top-10 right-0 bottom-0 z-(--layer-panel) flex w-[min(480px,100%)] animate-slide-in flex-col border-l border-line bg-surface shadow-floating outline-none [--from:100%_0]"
    >
      <header className="flex h-10 shrink-0 items-center gap-1 border-b border-line pr-2 pl-2">
        {title && shown && (
          <Select
            quiet
            aria-label={t("settingsSheet.title", "工作空间设置")}
            value={shown}
            onValueChange={(next) => open(next, spaceId, { sessionId })}
            options={GROUPS.map(([heading, sections]) => ({
              heading: t(heading),
              options: sections.map((value) => ({ value, label: t(SECTIONS[value]!.title) })),
            }))}
            className="font-semibold"
          />
        )}
        <span className="min-w-0 flex-1 truncate text-sm text-muted">{space?.name}</span>
        <IconButton label={t("common:close", "关闭")} onClick={close}>
          <X size={16} />
        </IconButton>
      </header>
      {space && Content && (
        <div className="flex min-h-0 flex-1 flex-col gap-4 overflow-y-auto p-4">
          {remote.isRemoteViewer && (
            <StatusNotice
              title={t("workingDir.elsewhereTitle", "这个工作空间不在本机运行")}
              description={t("settingsSheet.remote", {
                device: remote.controlDeviceName ?? t("device.unknown", "未知状态"),
                defaultValue: "请在「{{device}}」上更改这些设置。",
              })}
            />
          )}
          <Content key={shown} space={space} canEdit={canEdit} />
          {shown === FIRST && (
            <SectionRows
              space={space}
              groups={GROUPS.map(([heading, sections]) => ({
                heading: t(heading),
                sections: sections
                  .filter((id) => id !== FIRST)
                  .map((id) => ({ id, title: t(SECTIONS[id]!.title) })),
              }))}
              onOpen={(next) => open(next, spaceId, { sessionId })}
            />
          )}
        </div>
      )}
    </section>
  );
}

function ArchivedSection({ space }: SectionProps) {
  return <ArchivedSessions organizationId={space.organization_id} spaceId={space.id} />;
}

/**
 * Without an agent for the sheet the skills still render, with null as the agent id.
 */
function SkillsSection({ space }: SectionProps) {
  return <SpaceSkillsSection spaceId={space.id} agentId={useSheetAgent()?.id ?? null} />;
}
