/*
 * Leads the person through a browser sign-in as a small state machine: a prompt, a wait, then
 * success or a failure that can be retried. An attempt first runs the GitHub step if the catalog
 * entry calls for it, then probes the connection with leave to open a sign-in window, and at last
 * lets the parent assign the waiting agents. The attempts share a counter in a ref, and closing
 * the dialog raises it, so late answers are dropped. Connector data is refreshed after an attempt,
 * whatever its outcome.
 */
import { CircleCheck, LogIn, TriangleAlert } from "lucide-react";
import { useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { isBackendOAuth, type McpCatalogEntry } from "#protocol/connectors/catalog.ts";
import type { McpConnection } from "#protocol/connectors/records.ts";
import { endpointHostLabel } from "#protocol/connectors/transport.ts";
import { Button } from "#src/ui/button.tsx";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "#src/ui/dialog.tsx";
import { connectorErrorText, connectorFailureText } from "../data/errors.ts";
import { localMcp, refreshConnectors } from "../data/queries.ts";
import { serviceName } from "../data/serviceName.ts";

interface AuthorizationDialogProps {
  connection: McpConnection;
  /** The service's entry; missing for one that nobody has listed. */
  entry: McpCatalogEntry | undefined;
  /**
   * Matters only for entries that `isBackendOAuth` picks out; for those, null ends the attempt as
   * a failed step before the host is called.
   */
  organizationId: string | null;
  /** `isDone`: the service lets the connector in. */
  onClose: (isDone: boolean) => void;
  /** Gives the agents what waited for this; answers how many have it. */
  onAuthorized: () => Promise<number>;
}

/**
 * The kind decides which data exists: a failure text only in `failed`, a number of agents only in
 * `success`. A retry goes from `failed` straight back to `authorizing`.
 */
type Step =
  | { kind: "prompt" | "authorizing" }
  | { kind: "failed"; detail: string }
  | { kind: "success"; agents: number };

/** How long the person has at the service's own page. */
const AUTHORIZATION_MS = 5 * 60_000;

/** Signs in to a service with the person's own browser. */
export function AuthorizationDialog({
  connection,
  entry,
  organizationId,
  onClose,
  onAuthorized,
}: AuthorizationDialogProps) {
  const { t } = useTranslation("space");
  const [step, setStep] = useState<Step>({ kind: "prompt" });
  // what comes back after the person has closed the dialog, or begun anew, counts no more
  const generation = useRef(0);
  const name = entry ? serviceName(entry) : connection.name;

  const authorize = async () => {
    // Each attempt remembers its own number. If the first attempt holds 1 and the person closes
    // the dialog, the counter becomes 2, and everything attempt 1 still wants to show is dropped.
    const own = ++generation.current;
    setStep({ kind: "authorizing" });
    const settle = (next: Step) => own === generation.current && setStep(next);
    try {
      // Both host calls below get the full 300,000 ms; the second doesn't receive just what the
      // first left over.
      const timeoutMs = AUTHORIZATION_MS;
      if (entry && isBackendOAuth(entry)) {
        // Thrown inside the `try`, so the missing organization shows up as a failed step like an
        // error from the host.
        if (!organizationId)
          throw new Error(t("mcpConnections.errors.noOrganization", "缺少组织信息，无法完成 GitHub 授权"));
        await localMcp().authorizeWithGitHub(connection.id, { organizationId, timeoutMs });
      }
      // Stops an attempt that was closed during the GitHub step before the probe can open a window
      // in the browser.
      if (own !== generation.current) return;
      const { ok, error } = await localMcp().probeConnection(connection.id, {
        timeoutMs,
        openOAuthWindow: true,
      });
      // Checked again before `onAuthorized`, because that call gives the connector to agents,
      // which a closed dialog must not do any more.
      if (own !== generation.current) return;
      // A probe can fail by its answer without throwing, so this case is handled here and thrown
      // errors in the `catch`.
      if (!ok) return void settle({ kind: "failed", detail: connectorErrorText(error) });
      // Success is shown once the agents have been served, since their number picks the text:
      // above 0 it is named, at 0 a hint tells where to enable the connector.
      settle({ kind: "success", agents: await onAuthorized() });
    } catch (error) {
      settle({ kind: "failed", detail: connectorFailureText(error) });
    } finally {
      // Runs after the early returns too, so the lists are read again even when the dialog no
      // longer cares about the result.
      await refreshConnectors();
    }
  };
  const close = () => {
    // Makes a running attempt stale, so whatever the cancelled probe answers can't change the
    // step. Cancelling is needed only while an attempt is under way, and the parent hears `true`
    // only when the dialog closes from the success step.
    generation.current++;
    if (step.kind === "authorizing") void localMcp().cancelProbe(connection.id);
    onClose(step.kind === "success");
  };
  const host = endpointHostLabel(connection);
  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && close()}>
      <DialogContent className="max-w-[440px]">
        <DialogHeader icon={ICONS[step.kind]}>
          <DialogTitle>
            {step.kind === "success"
              ? t("mcpConnections.marketplace.credentialDialog.probeSuccess", "{{name}} 已连接", { name })
              : t("mcpConnections.marketplace.oauthDialog.title", "登录「{{name}}」", { name })}
          </DialogTitle>
          <DialogDescription aria-live="polite">
            {step.kind === "prompt" &&
              t(
                "mcpConnections.marketplace.oauthDialog.prompt",
                "会在浏览器中打开 {{host}}。登录并同意后，这里会自动继续。",
                { host },
              )}
            {step.kind === "authorizing" &&
              t("mcpConnections.marketplace.oauthDialog.waiting", "请在浏览器中完成登录…")}
            {step.kind === "failed" && step.detail}
            {step.kind === "success" &&
              (step.agents > 0
                ? t("mcpConnections.marketplace.oauthDialog.successAssigned", { name, count: step.agents })
                : t(
                    "mcpConnections.marketplace.credentialDialog.probeSuccessHint",
                    "可在「配置给 Agent」中启用。",
                  ))}
          </DialogDescription>
        </DialogHeader>
        <DialogFooter>
          {step.kind === "success" ? (
            <Button variant="primary" onClick={close}>
              {t("common:close", "关闭")}
            </Button>
          ) : (
            <>
              <Button onClick={close}>{t("common:cancel", "取消")}</Button>
              <Button
                variant="primary"
                loading={step.kind === "authorizing"}
                onClick={() => void authorize()}
              >
                {step.kind === "failed"
                  ? t("common:retry", "重试")
                  : t("mcpConnections.marketplace.oauthDialog.open", "打开浏览器")}
              </Button>
            </>
          )}
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}

/**
 * Needs an icon for each kind of step, as the header looks it up by kind. It may stand below the
 * component because it is read at render time, when the module has been evaluated.
 */
const ICONS = {
  prompt: <LogIn />,
  authorizing: <LogIn />,
  failed: <TriangleAlert />,
  success: <CircleCheck />,
};
