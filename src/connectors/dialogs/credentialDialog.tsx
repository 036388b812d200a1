/*
 * Collects one key, or an id and a secret for app credentials, saves them into the connection and
 * then probes whether the service accepts them. The keys are put into the catalog entry's
 * transport first and then merged into the stored one, so the person's other settings survive.
 * Saving and probing run as one managed action, which reports thrown errors itself, while a probe
 * that answers with a failure is reported here. Whether a save has happened is kept apart from
 * whether the probe worked, and the parent learns it on closing.
 */
import { ExternalLink } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { McpCatalogEntry } from "#protocol/connectors/catalog.ts";
import { applyAppCredentials, applyCredentialToTransport } from "#protocol/connectors/credentials.ts";
import type { McpConnection, McpTransport } from "#protocol/connectors/records.ts";
import { norvane } from "#src/bridge/host.ts";
import { WritingDialog } from "#src/shell/writingDialog.tsx";
import { Button } from "#src/ui/button.tsx";
import { DialogFooter, DialogHeader, DialogTitle } from "#src/ui/dialog.tsx";
import { Field, Input } from "#src/ui/input.tsx";
import { toast } from "#src/ui/toast.tsx";
import { connectorErrorText } from "../data/errors.ts";
import { localMcp } from "../data/queries.ts";
import { runManagedAction } from "../flow/actions.ts";
import { serviceName } from "../data/serviceName.ts";

interface CredentialDialogProps {
  entry: McpCatalogEntry;
  connection: McpConnection;
  /** `isSaved`: the connector has some key now, whether it works or not. */
  onClose: (isSaved: boolean) => void;
  /** Called when the service has taken the keys. */
  onConnected: () => void;
}

const PROBE_MS = 120_000;

/** Asks for the keys of a service that gives them out by its own page. */
export function CredentialDialog({ entry, connection, onClose, onConnected }: CredentialDialogProps) {
  const { t } = useTranslation("space");
  // Decides between two fields and one, and with that which function puts the keys into the
  // transport.
  const isApp = entry.authKind === "app_credentials";
  const [key, setKey] = useState("");
  const [secret, setSecret] = useState("");
  const [isBusy, setIsBusy] = useState(false);
  const [isSaved, setIsSaved] = useState(false);
  // Blanks alone don't count as a key. Trimming serves this test only: the values are passed on as
  // typed.
  const isReady = key.trim() !== "" && (!isApp || secret.trim() !== "");

  const submit = async () => {
    // Enter in a field calls this directly, past the disabled state of the button, so both
    // conditions are checked again.
    if (!isReady || isBusy) return;
    setIsBusy(true);
    // Stays undefined when reading, saving or probing throws. `runManagedAction` has told the
    // person by then, so neither branch at the end applies.
    let answer: { ok: boolean; error?: string } | undefined;
    await runManagedAction(`edit:${connection.id}`, async () => {
      // Reads the stored connection at the time of submitting, so the merge starts from its
      // current transport and not from the one in the props.
      const { transport, ...known } = await localMcp().getConnectionDetail(connection.id);
      // Starts from the catalog's transport, which is the template for where this service's keys
      // belong.
      const keyed = isApp
        ? applyAppCredentials(entry.transport, key, secret)
        : applyCredentialToTransport(entry.transport, key);
      // Comes before the probe, which is given only the connection's id and none of the keys.
      // Saving also turns on a connection that was off. An empty description is left out of the
      // request.
      await localMcp().saveManualConnection({
        connectionId: known.id,
        name: known.name,
        ...(known.description && { description: known.description }),
        enabled: true,
        transport: withKeysOf(keyed, transport),
      });
      // Set between save and probe, so a failing or throwing probe still leaves the dialog
      // reporting saved keys. It also ends the dialog's claim to hold unsaved writing.
      setIsSaved(true);
      answer = await localMcp().probeConnection(connection.id, { timeoutMs: PROBE_MS });
    });
    setIsBusy(false);
    // Only a positive answer goes on to the parent. After a negative one the dialog stays open
    // with the fields filled, so the key can be corrected and sent again.
    if (answer?.ok) onConnected();
    else if (answer)
      toast.error(
        t("mcpConnections.marketplace.credentialDialog.probeFailed", "凭证已保存，但连接探测失败"),
        {
          description: connectorErrorText(answer.error),
        },
      );
  };
  return (
    <WritingDialog
      onClose={() => onClose(isSaved)}
      // the second key has taken the first one's place in the clipboard
      isWritten={!isSaved && secret !== ""}
      isBusy={isBusy}
      aria-describedby={undefined}
      className="max-w-[440px]"
    >
      <DialogHeader>
        <DialogTitle>
          {t("mcpConnections.marketplace.credentialDialog.title", "接入「{{name}}」", {
            name: serviceName(entry),
          })}
        </DialogTitle>
      </DialogHeader>
      <Field
        label={
          isApp ? t("mcpConnections.marketplace.credentialDialog.clientId", "应用 Client ID") : "API Key"
        }
        required
        aside={
          <Button
            variant="link"
            size="small"
            icon={<ExternalLink size={14} />}
            onClick={() => void norvane()?.openExternal?.(entry.credentialUrl)}
          >
            {t("mcpConnections.marketplace.credentialDialog.getKey", "去获取")}
          </Button>
        }
      >
        <Input
          type={isApp ? "text" : "password"}
          autoComplete="off"
          spellCheck={false}
          value={key}
          onChange={({ target }) => setKey(target.value)}
          onEnter={() => void submit()}
        />
      </Field>
      {isApp && (
        <Field
          label={t("mcpConnections.marketplace.credentialDialog.clientSecret", "应用 Client Secret")}
          required
        >
          <Input
            type="password"
            autoComplete="off"
            spellCheck={false}
            value={secret}
            onChange={({ target }) => setSecret(target.value)}
            onEnter={() => void submit()}
          />
        </Field>
      )}
      <DialogFooter>
        <Button disabled={isBusy} onClick={() => onClose(isSaved)}>
          {t("common:cancel", "取消")}
        </Button>
        <Button variant="primary" loading={isBusy} disabled={!isReady} onClick={() => void submit()}>
          {t("mcpConnections.marketplace.connectAction", "接入")}
        </Button>
      </DialogFooter>
    </WritingDialog>
  );
}

/** What the person has set besides stays. */
function withKeysOf(keyed: McpTransport, known: McpTransport): McpTransport {
  // The stored transport is the base and the new headers win. Stored headers {A: 1, B: 2} with a
  // new {A: 9} give {A: 9, B: 2}, and the stored address stays.
  if (keyed.kind === "http" && known.kind === "http")
    return { ...known, headers: { ...known.headers, ...keyed.headers } };
  // The same for a local program: its stored command and arguments stay, and only variables of the
  // same name are replaced.
  if (keyed.kind === "stdio" && known.kind === "stdio")
    return { ...known, env: { ...known.env, ...keyed.env } };
  // With different kinds there is no common place for keys, so the catalog's transport replaces
  // the stored one entirely.
  return keyed;
}
