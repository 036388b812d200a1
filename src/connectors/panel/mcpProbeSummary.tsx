/*
 * Shows the outcome of the last probe as a badge, its time and the number of tools, resources and
 * prompts, with the error text below if it failed.
 */
import { useTranslation } from "react-i18next";
import type { McpProbeResult } from "#protocol/connectors/records.ts";
import { Badge } from "#src/ui/badge.tsx";
import { formatMoment } from "#src/ui/times.ts";
import { connectorErrorText } from "../data/errors.ts";

/** What came of the last try. */
export function McpProbeSummary({ probe }: { probe: McpProbeResult | undefined }) {
  const { t, i18n } = useTranslation("space");
  // Never probed is a case of its own and must not look like a failure.
  if (!probe)
    return (
      <p className="rounded-card border border-dashed border-line-strong p-3 text-muted">
        {t(
          "mcpConnections.connections.neverProbed",
          "This connection has not been probed yet. Run Probe once to confirm tools, resources, and prompts.",
        )}
      </p>
    );
  // The three lists are counted for failed probes too, so they must be arrays even then.
  const { ok, error, probedAt, tools, resources, prompts } = probe;
  // The error needs both a failed probe and an error value: a failure without one shows just the
  // badge and the counts.
  return (
    <div className="flex flex-col gap-1">
      <div className="flex flex-wrap items-center gap-2 text-sm text-muted">
        <Badge tone={ok ? "success" : "muted"}>
          {ok
            ? t("mcpConnections.connections.probeOkLabel", "Last probe succeeded")
            : t("mcpConnections.connections.probeFailedLabel", "Last probe failed")}
        </Badge>
        <span>{formatMoment(probedAt, i18n.language)}</span>
        <span>
          {t(
            "mcpConnections.connections.probeCounts",
            "tools {{tools}} · resources {{resources}} · prompts {{prompts}}",
            { tools: tools.length, resources: resources.length, prompts: prompts.length },
          )}
        </span>
      </div>
      {!ok && error && <p className="break-words text-danger">{connectorErrorText(error)}</p>}
    </div>
  );
}
