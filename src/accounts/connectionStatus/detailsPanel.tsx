/*
 * Lays out the details behind the connection indicator: the current notice in words, a row for
 * each service, and the client and server versions. The notice comes from the caller, while the
 * service rows and versions are read from their own hooks, so the panel follows changes there by
 * itself. Section supplies the list element that both kinds of rows need around them.
 */
import { useTranslation } from "react-i18next";
import { useVersionInfo } from "#src/realtime/versionInfo.ts";
import { Spinner } from "#src/ui/progress.tsx";
import { type ConnectionNotice, summaryOf } from "./connectionNotice.ts";
import { type ServiceStatus, useServices } from "./services.ts";
import { StatusDot } from "./statusDot.tsx";

/** Every connection with its state, and which versions work together. */
export function DetailsPanel({ notice }: { notice: ConnectionNotice }) {
  const { t } = useTranslation("common");
  // The labels serve as React keys below, so no two services may share one.
  const services = useServices(t);
  return (
    <div className="flex flex-col gap-3">
      <div>
        <h2 className="font-semibold">{t("ws.indicatorTitle", "连接状态")}</h2>
        <p className="text-muted">{summaryOf(notice, t)}</p>
      </div>
      <Section title={t("ws.serviceBreakdownTitle", "连接明细")}>
        {services.map((service) => (
          <ServiceRow key={service.label} {...service} />
        ))}
      </Section>
      <Versions />
    </div>
  );
}

function ServiceRow({ label, detail, tone }: ServiceStatus) {
  return (
    <div className="flex items-baseline gap-2">
      <StatusDot tone={tone} className="relative -top-px" />
      <dt className="shrink-0">{label}</dt>
      <dd className="ml-auto text-right text-balance text-muted">{detail}</dd>
    </div>
  );
}

function Versions() {
  const { t } = useTranslation("common");
  const info = useVersionInfo(true);
  // Empty when neither version nor hash is known: then a spinner shows during loading and a dash
  // afterwards. A server text that is already known stays visible while loading.
  const server = versionText(info.serverVersion, info.serverSourceSha);
  return (
    <Section title={t("ws.versionDetailsTitle", "版本信息")}>
      <VersionRow label={t("ws.clientVersion", "客户端")}>
        {versionText(info.clientVersion, info.clientSourceSha)}
      </VersionRow>
      <VersionRow label={t("ws.serverVersion", "服务端")}>
        {info.serverLoading && !server ? <Spinner size={12} /> : server || "–"}
      </VersionRow>
      <VersionRow label={t("ws.serverAddress", "服务端地址")}>{info.serverAddress}</VersionRow>
    </Section>
  );
}

/**
 * The value may shrink and break anywhere, so a long address wraps instead of widening the panel,
 * and its text can be selected.
 */
function VersionRow({ label, children }: { label: string; children: React.ReactNode }) {
  return (
    <div className="flex items-baseline gap-2">
      <dt className="shrink-0">{label}</dt>
      <dd className="ml-auto min-w-0 text-right break-all text-muted tabular-nums select-text">{children}</dd>
    </div>
  );
}

function Section({ title, children }: { title: string; children: React.ReactNode }) {
  return (
    <section className="border-t border-line pt-3">
      <h3 className="mb-1 text-xs text-faint">{title}</h3>
      <dl className="flex flex-col gap-1 text-sm">{children}</dl>
    </section>
  );
}

/**
 * "1.2.0" with "abc" gives "1.2.0 (abc)", without a hash just "1.2.0". Empty parts are dropped, so
 * no stray space or brackets remain.
 */
const versionText = (version: string, sourceSha: string) =>
  [version, sourceSha && `(${sourceSha})`].filter(Boolean).join(" ");
