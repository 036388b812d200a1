import { ChevronRight, Folder, type LucideIcon, MonitorSmartphone, Palette, UsersRound } from "lucide-react";
import { useTranslation } from "react-i18next";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { useIsServiceOffered } from "#src/accounts/organizationServiceSwitch.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { cx } from "#src/ui/className.ts";
import { Skeleton } from "#src/ui/skeleton.tsx";

/** Where a person stands after signing in: the workspace on this machine, and the ways on from here. */
export function Home() {
  const { t } = useTranslation("settings");
  const user = useAuthStore((state) => state.user);
  const organization = useOrganizationStore((state) => state.getEffectiveOrganization());
  const isTeam = organization?.type === "team";
  const hasDevices = useIsServiceOffered("daemon_control", organization?.id);
  return (
    <div className="flex h-full overflow-y-auto rounded-tl-sheet bg-surface px-6">
      <div className="m-auto flex w-full max-w-120 flex-col gap-6 py-10">
        <h1 className="text-2xl font-semibold text-balance">
          {t("home.greeting", "你好，{{name}}", { name: user?.nickname || user?.username })}
        </h1>
        <Workspace />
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
      </div>
    </div>
  );
}

/** The folder in which the organisation's work lies on this machine. */
function Workspace() {
  const workspace = useSpaceStore((state) => state.selectedSpace);
  return (
    <section className="flex items-center gap-3 rounded-sheet border border-line p-4">
      <Folder size={20} strokeWidth={1.5} aria-hidden className="shrink-0 text-muted" />
      {workspace ? (
        <div className="min-w-0">
          <h2 className="truncate font-semibold">{workspace.name}</h2>
          {/* a long path loses its beginning: the folder's own name comes last */}
          <p dir="rtl" className="truncate text-left text-sm text-muted" title={workspace.working_dir}>
            <bdi dir="ltr">{workspace.working_dir}</bdi>
          </p>
        </div>
      ) : (
        <div className="flex flex-col gap-2">
          <Skeleton width={120} />
          <Skeleton width={240} />
        </div>
      )}
    </section>
  );
}

interface SettingsLinkProps {
  icon: LucideIcon;
  category: "profile" | "organization";
  section: string;
  children: string;
  className?: string | undefined;
}

function SettingsLink({ icon: Icon, category, section, children, className }: SettingsLinkProps) {
  const open = async () => {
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
