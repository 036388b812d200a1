/*
 * Shows the running version, offers a restart when an update is ready, lists technical details and
 * lets the person copy or export diagnostics. The update state comes from a shared store, which
 * the version card asks to look again when it appears. Version and system come from the host
 * bridge, while the server address and the build come from the values built into the app.
 */
import { useQuery } from "@tanstack/react-query";
import { useEffect } from "react";
import { useTranslation } from "react-i18next";
import { norvane } from "#src/bridge/host.ts";
import { buildEnvironment } from "#src/services/buildEnvironment.ts";
import { lookForUpdate, restartForUpdate, useUpdateStore } from "#src/shell/useUpdateStore.ts";
import { Button } from "#src/ui/button.tsx";
import { copyDiagnosticsToClipboard, exportDiagnostics } from "#src/ui/diagnostics.ts";
import { Logo } from "#src/ui/logo.tsx";
import { Card, Page, SettingsRow, TitledCard } from "#src/ui/page.tsx";

/** Which Norvane this is, whether a newer one waits, and what helps to find a fault. */
export default function UpdatePanel() {
  const { t } = useTranslation("settings");
  return (
    <Page title={t("update.title", "关于与更新")} subtitle={t("update.description")}>
      <Version />
      <TechnicalDetails />
      <Card>
        <SettingsRow
          title={t("diagnostics.title", "诊断信息")}
          hint={t("diagnostics.hint", "最近的错误和日志，可帮助查找问题。密码和密钥会被隐去。")}
        >
          <div className="flex gap-2">
            <Button onClick={() => void copyDiagnosticsToClipboard({})}>
              {t("diagnostics.copy", "复制")}
            </Button>
            <Button onClick={() => void exportDiagnostics()}>{t("diagnostics.export", "导出")}</Button>
          </div>
        </SettingsRow>
      </Card>
    </Page>
  );
}

function Version() {
  const { t } = useTranslation("settings");
  const { update, isRestarting } = useUpdateStore();
  // Passed as the effect itself, so whatever it returns is taken as the cleanup: it must return
  // nothing or a function, not a promise. The empty list runs it on mount and not on later
  // renders.
  useEffect(lookForUpdate, []);
  // The built-in version stands in until the host has answered, and stays if no answer comes.
  const { data: version = buildEnvironment.BUILD_APP_VERSION } = useQuery({
    queryKey: ["app-version"],
    queryFn: async () => norvane()?.updater?.getAppVersion?.(),
  });
  // The status line is rendered with or without an update, so that a screen reader notices its
  // text changing. An update without a version number gets a general text, and the restart button
  // appears in both cases.
  return (
    <Card className="flex flex-wrap items-center gap-4 p-4">
      <Logo size={40} />
      <div className="min-w-0 flex-1">
        <div className="text-lg font-semibold">Norvane</div>
        <div className="text-muted">{t("update.currentVersionWithValue", { version })}</div>
      </div>
      {update && (
        <Button variant="primary" loading={isRestarting} onClick={() => void restartForUpdate()}>
          {t("update.restartAndInstall", "重启并安装")}
        </Button>
      )}
      <p role="status" className="w-full text-sm text-muted">
        {update
          ? `${update.version ? t("update.newVersion", { version: update.version }) : t("update.readyToInstall")} · ${t("common:update.hint")}`
          : t("update.whenUpdated", "Norvane 的文件更新后，这里会提示你重新启动。")}
      </p>
    </Card>
  );
}

/**
 * The values are read anew on each render and need no state, as the bridge calls here are used
 * without waiting.
 */
function TechnicalDetails() {
  const { t } = useTranslation("settings");
  // Platform and architecture are joined after dropping missing ones, so a lone platform stands
  // without a separator. If both are missing the value is an empty string, and the filter at the
  // end removes the whole line. The address is cut down to its origin, without the path, and has
  // to be an absolute URL, since the constructor throws otherwise. The commit is shortened to its
  // first 12 characters.
  const details = [
    [t("update.serverAddress", "服务器地址"), new URL(buildEnvironment.BUILD_API_BASE_URL).origin],
    [
      t("update.system", "系统"),
      [norvane()?.getPlatform?.(), norvane()?.getArch?.()].filter(Boolean).join(" · "),
    ],
    [t("update.build", "构建"), buildEnvironment.BUILD_GIT_COMMIT.slice(0, 12)],
  ].filter(([, value]) => value);
  // The wrapper around each pair takes no box of its own, so that term and value become cells of
  // the two grid columns.
  return (
    <TitledCard title={t("update.technicalDetails", "技术信息")}>
      <dl className="grid grid-cols-[max-content_minmax(0,1fr)] gap-x-6 gap-y-1.5 px-4 py-3">
        {details.map(([name, value]) => (
          <div key={name} className="contents">
            <dt className="text-muted">{name}</dt>
            <dd className="truncate select-text">{value}</dd>
          </div>
        ))}
      </dl>
    </TitledCard>
  );
}
