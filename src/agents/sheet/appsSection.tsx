/*
 * Lists the organisation's installed apps with a switch for each in this workspace. Two queries
 * feed it: the catalogue, cached per organisation, and the workspace's list of disabled apps,
 * cached per workspace. A switch writes the new list into the cache first, then sends it, and
 * finally invalidates the settings so that the server's answer replaces the guess.
 */
import { useQuery, useQueryClient } from "@tanstack/react-query";
import { useTranslation } from "react-i18next";
import { APP } from "#protocol/api/app.ts";
import { type AppSettings, WORKSPACE } from "#protocol/api/workspace.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { LoadFailure } from "#src/ui/notices.tsx";
import { ListCard, SettingsRow } from "#src/ui/page.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { Switch } from "#src/ui/switch.tsx";
import { toast } from "#src/ui/toast.tsx";
import type { SectionProps } from "./agentSettingsSheet.tsx";

/** Which of the organisation's apps offer something new in this workspace. What is there stays and opens. */
export function AppsSection({ space: { id, organization_id }, canEdit }: SectionProps) {
  const { t } = useTranslation("space");
  const client = useQueryClient();
  // The query, the early cache write and the invalidation share this key; if one differed, the
  // switches would not follow a change.
  const settingsKey = ["space-app-settings", id];
  const catalog = useQuery({
    queryKey: ["organization-apps", organization_id],
    queryFn: () => apiService.call(APP.OF_ORGANIZATION(organization_id)),
  });
  const settings = useQuery({
    queryKey: settingsKey,
    queryFn: () => apiService.call(WORKSPACE.READ_APP_SETTINGS(id)),
  });
  // Checked before the data, so a failed refetch shows the failure even while older data is still
  // cached. Retrying asks for both again.
  if (catalog.error || settings.error)
    return (
      <LoadFailure
        title={t("appManagement.loadFailed", "应用加载失败")}
        onRetry={() => void Promise.all([catalog.refetch(), settings.refetch()])}
      />
    );
  if (!catalog.data || !settings.data) return <Spinner late />;
  // Apps in the catalogue that are not installed get no row; if none is left, the empty state
  // shows.
  const apps = catalog.data.apps.filter(({ installed }) => installed);
  const disabled = settings.data.disabled_apps;

  const change = async (appId: string, isOn: boolean) => {
    // The full list is sent, not the difference. With ["a", "b"] disabled, turning "a" on gives
    // ["b"], and turning "c" off gives ["a", "b", "c"].
    const disabled_apps = isOn ? disabled.filter((other) => other !== appId) : [...disabled, appId];
    // Moves the switch before the request ends, because checked is computed from this cache entry.
    client.setQueryData<AppSettings>(settingsKey, { apps: [], disabled_apps });
    try {
      await apiService.call(WORKSPACE.APP_SETTINGS(id), { method: "PUT", body: { disabled_apps } });
    } catch (error) {
      toast.error(failureText(error, t("appManagement.toggleFailed", "切换应用状态失败")));
    }
    // Runs after failure as well, since the error is caught above: the refetch then puts the
    // switch back to what the server holds.
    await client.invalidateQueries({ queryKey: settingsKey });
  };
  if (apps.length === 0)
    return (
      <EmptyState
        title={t("appManagement.empty", "暂无应用")}
        description={t(
          "appManagement.emptyDesc",
          "当前组织尚未安装任何应用，请前往组织设置的应用市场进行安装。",
        )}
      />
    );
  return (
    <ListCard title={t("appManagement.subtitle", "控制当前工作空间中哪些应用处于启用状态")}>
      {apps.map(({ id: appId, name, description }) => (
        <li key={appId}>
          <SettingsRow title={name} hint={description}>
            <Switch
              aria-label={name}
              checked={!disabled.includes(appId)}
              disabled={!canEdit}
              onCheckedChange={(isOn) => void change(appId, isOn)}
            />
          </SettingsRow>
        </li>
      ))}
    </ListCard>
  );
}
