/*
 * Fills the home surface with the chat panel of the selected space, or with a skeleton for as long
 * as no space is selected. The settings links stand in both states, as the panel's children in one
 * and below the skeleton in the other. The new-task button goes into the panel's header and gets
 * its space from there. A settings link holds nothing but a category and a section; its press
 * writes both into the settings store as the route.
 */
import {
  ChevronRight,
  type LucideIcon,
  MonitorSmartphone,
  Palette,
  SquarePen,
  UsersRound,
} from "lucide-react";
import { useTranslation } from "react-i18next";
import { useIsServiceOffered } from "#src/accounts/organizationServiceSwitch.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { ChatPanel } from "#src/chat/panel/chatPanel.tsx";
import { chatActions } from "#src/chat/runtime/chatActions.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { Skeleton } from "#src/ui/skeleton.tsx";

/** The conversation of the workspace on this machine; below a new task, the ways on from here. */
export function Home() {
  const workspace = useSpaceStore((state) => state.selectedSpace);
  return (
    <div className="flex h-full flex-col rounded-tl-sheet bg-surface">
      {workspace && (
        <ChatPanel
          spaceId={workspace.id}
          organizationId={workspace.organization_id}
          headerActions={<NewTaskButton spaceId={workspace.id} />}
        >
          <SettingsLinks />
        </ChatPanel>
      )}
      {!workspace && (
        <div className="m-auto flex w-full max-w-160 flex-col gap-3 px-5">
          <Skeleton width={160} />
          <SettingsLinks />
        </div>
      )}
    </div>
  );
}

/**
 * The space comes in as a prop and isn't read from the store again, so the draft starts in the
 * very space whose panel shows the button.
 */
function NewTaskButton({ spaceId }: { spaceId: string }) {
  const { t } = useTranslation("chat");
  return (
    <IconButton
      label={t("panel.newChat", "新任务")}
      onClick={() => chatActions().startDraftSessionForSpace(spaceId, true)}
    >
      <SquarePen size={16} />
    </IconButton>
  );
}

function SettingsLinks() {
  const { t } = useTranslation("settings");
  const organization = useOrganizationStore((state) => state.getEffectiveOrganization());
  const isTeam = organization?.type === "team";
  // Three answers are told apart. False drops the link, true shows it, and undefined passes the
  // test against false but then picks the invisible class, so the link below doesn't move when the
  // answer arrives.
  const hasDevices = useIsServiceOffered("daemon_control", organization?.id);
  return (
    <nav className="flex flex-col gap-0.5">
      {isTeam && (
        <SettingsLink icon={UsersRound} category="organization" section="teamMembers">
          {t("sections.organizationMembers", "成员管理")}
        </SettingsLink>
      )}
      {hasDevices !== false && (
        <SettingsLink
          icon={MonitorSmartphone}
          category="profile"
          section="accountDevices"
          // keeps its place while nobody knows
          className={hasDevices ? undefined : "invisible"}
        >
          {t("sections.accountDevices", "我的设备")}
        </SettingsLink>
      )}
      <SettingsLink icon={Palette} category="profile" section="language">
        {t("sections.language", "外观与语言")}
      </SettingsLink>
    </nav>
  );
}

interface SettingsLinkProps {
  icon: LucideIcon;
  category: "profile" | "organization";
  /**
   * A plain string, unlike the category, so the compiler doesn't catch a misspelt section.
   */
  section: string;
  children: string;
  className?: string | undefined;
}

function SettingsLink({ icon: Icon, category, section, children, className }: SettingsLinkProps) {
  const open = async () => {
    // Imported at the press and not at the top, so drawing the links doesn't need the settings
    // store. Later presses get the same module, and with it the same store.
    const { useSettingsSpaceStore } = await import("#src/shell/useSettingsSpaceStore.ts");
    useSettingsSpaceStore.getState().setRoute({ category, section });
  };
  return (
    <button
      type="button"
      onClick={() => void open()}
      className={cx(
        "group flex h-9 items-center gap-3 rounded-control px-4 text-left hover:bg-hover",
        className,
      )}
    >
      <Icon size={16} aria-hidden className="text-muted" />
      <span className="flex-1">{children}</span>
      <ChevronRight
        size={14}
        aria-hidden
        className="text-faint opacity-0 group-hover:opacity-100 group-focus-visible:opacity-100"
      />
    </button>
  );
}
