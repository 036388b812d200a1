/*
 * Shows the devices of the account as one of four states: loading, failed, empty or a list. The
 * panel owns the query and its refresh button, while DeviceList gets a plain array and decides
 * between the empty card and the rows. Every wording goes through the settings texts, with the
 * Chinese text as fallback.
 */
import { MonitorSmartphone, RefreshCw } from "lucide-react";
import { useTranslation } from "react-i18next";
import { type AccountDevice, useAccountDevicesQuery } from "#src/accounts/accountDevices.ts";
import { IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { LoadFailure } from "#src/ui/notices.tsx";
import { Card, ListCard, Page } from "#src/ui/page.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { DeviceRow } from "./devices/deviceRow.tsx";

/** The settings section with every installation on which the account is signed in. */
function AccountDevicesPanel() {
  const { t } = useTranslation("settings");
  // isLoading swaps the whole content for a spinner, while isFetching just disables and spins the
  // refresh button, so a list already on screen stays there during a refresh.
  const { data: devices, isLoading, isError, isFetching, refetch } = useAccountDevicesQuery();
  const refreshLabel = t("accountDevices.refresh", "刷新");
  // The order of the branches matters: isError is asked before the devices are used, so a failed
  // load shows the failure with its retry and not an empty list.
  return (
    <Page
      title={t("sections.accountDevices", "我的设备")}
      subtitle={t("accountDevices.subtitle", "查看当前账号已登录的设备和它们此刻是否在线。")}
      actions={
        <IconButton
          label={refreshLabel}
          title={refreshLabel}
          disabled={isFetching}
          onClick={() => void refetch()}
        >
          <RefreshCw size={14} aria-hidden className={cx(isFetching && "animate-spin")} />
        </IconButton>
      }
    >
      {isLoading ? (
        <Card>
          <p role="status" className="flex items-center justify-center gap-2 px-4 py-8 text-muted">
            <Spinner size={14} />
            {t("accountDevices.loading", "正在获取设备状态…")}
          </p>
        </Card>
      ) : isError ? (
        <LoadFailure
          title={t("accountDevices.errorTitle", "设备列表加载失败")}
          description={t("accountDevices.errorDescription", "暂时无法从设备控制面获取状态，请稍后重试。")}
          isRetrying={isFetching}
          onRetry={refetch}
        />
      ) : (
        <DeviceList devices={devices ?? []} />
      )}
    </Page>
  );
}

export default AccountDevicesPanel;

function DeviceList({ devices }: { devices: AccountDevice[] }) {
  const { t } = useTranslation("settings");
  // Reached only after a load that didn't fail, so an empty array really means that no device was
  // reported.
  if (devices.length === 0)
    return (
      <Card>
        <EmptyState
          className="py-8"
          icon={<MonitorSmartphone size={28} strokeWidth={1.5} aria-hidden />}
          title={t("accountDevices.emptyTitle", "还没有已登录设备")}
          description={t(
            "accountDevices.emptyDescription",
            "在执行设备上登录此账号后，设备会自动出现在这里。",
          )}
        />
      </Card>
    );
  // The count goes in as a number under the name count, which i18next also uses to choose plural
  // forms. Rows are keyed by device_id, so it has to be unique within the list.
  return (
    <ListCard
      title={t("accountDevices.listTitle", "已登录设备")}
      aside={t("accountDevices.listCount", { count: devices.length, defaultValue: "共 {{count}} 台" })}
    >
      {devices.map((device) => (
        <DeviceRow key={device.device_id} device={device} />
      ))}
    </ListCard>
  );
}
