/*
 * Takes a connector from being added to being used by an agent, asking for whatever is missing on
 * the way. One state value says which dialog is open, and every step moves on by replacing it. New
 * and imported connectors are probed; a need found there leads to a folder, key or sign-in dialog,
 * and a working one to the choice of agents. Agent changes that must wait for a sign-in travel
 * inside the dialog's state and are applied once it succeeds. The hook returns the actions that
 * start a path and the dialog to render.
 */
import { type ReactNode, useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import { INTEGRATION } from "#protocol/api/connector.ts";
import {
  isBackendOAuth,
  isVendorPending,
  type McpCatalogEntry,
  needsCredentials,
} from "#protocol/connectors/catalog.ts";
import { findCatalogEntryForConnection, requiredAuthKind } from "#protocol/connectors/matching.ts";
import type { McpConnection, OrgMcpConnection } from "#protocol/connectors/records.ts";
import { serializeTransportJson } from "#protocol/connectors/transport.ts";
import { apiService } from "#src/services/api.ts";
import { createLogger } from "#src/services/log.ts";
import type { Agent } from "#src/spaces/useAgentStore.ts";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { toast } from "#src/ui/toast.tsx";
import { toastActionFailed } from "../data/errors.ts";
import { type ConnectorLists, localMcp, refreshConnectors } from "../data/queries.ts";
import { type PendingAgentAssignments, mirrorOf, personalFor } from "../data/relations.ts";
import { AgentsDialog } from "../dialogs/agentsDialog.tsx";
import { AuthorizationDialog } from "../dialogs/authorizationDialog.tsx";
import { CredentialDialog } from "../dialogs/credentialDialog.tsx";
import { ManualDialog } from "../dialogs/manualDialog.tsx";
import { EMPTY_FORM, type ManualConnectionForm } from "../dialogs/manualForm.ts";
import { NeedDialog } from "../dialogs/needDialog.tsx";
import { VendorGateDialog } from "../dialogs/vendorGateDialog.tsx";
import {
  applyAgentAssignments,
  carry,
  deleteConnection,
  moveBindings,
  openMirror,
  readConnection,
  runManagedAction,
} from "./actions.ts";
import { type Need, probe } from "./probe.ts";
import { shareConnection, unshareConnection } from "./sharing.ts";
import { serviceName } from "../data/serviceName.ts";

const log = createLogger("Connectors");

/** Something that its service must let in first. */
interface Authorization {
  connection: McpConnection;
  /** Whether the connector was made on the way here: whoever turns back wants none of it. */
  createdInFlow: boolean;
  /** The agents that get the connector afterwards. */
  pendingAgentAssignments: PendingAgentAssignments | undefined;
}

/**
 * The dialog states extend Authorization, so the whole state can be handed to finish, applyPending
 * or turnBack without being put together again.
 */
interface McpCredentialDialogState extends Authorization {
  kind: "credential";
  entry: McpCatalogEntry;
}

interface McpOAuthFlowState extends Authorization {
  kind: "authorization";
  /**
   * Undefined for a connector that matches no catalog entry; such a one can still be signed in to,
   * but is never asked for a key by authorize.
   */
  entry: McpCatalogEntry | undefined;
}

/**
 * One value of this union is open at a time, so setting a new one also closes the dialog before
 * it. Each member carries all that its dialog needs, apart from what the hook's own options give.
 */
type Open =
  | { kind: "manual"; form: ManualConnectionForm; source: McpConnection["source"]["kind"] }
  | { kind: "agents"; connection: McpConnection; isNew?: boolean }
  | McpCredentialDialogState
  | McpOAuthFlowState
  | { kind: "need"; connection: McpConnection; folder: string }
  | { kind: "vendor"; entry: McpCatalogEntry }
  | { kind: "delete"; connection: McpConnection }
  | { kind: "share"; connection: McpConnection }
  | { kind: "unshare"; shared: OrgMcpConnection };

interface FlowOptions extends ConnectorLists {
  /**
   * Null when there is no organization; flow.share then refuses before any dialog opens.
   */
  organizationId: string | null;
  /** The agent for whom the person chooses; without one for all that they manage. */
  agent: Agent | null;
  /**
   * The agents that count when the flow decides whether a connector is in use. Attachments to
   * others are ignored.
   */
  agents: readonly Agent[];
}

export type ConnectorFlow = ReturnType<typeof useConnectorFlow>["flow"];

/** What people do with connectors, and the dialogs that ask them something on the way. */
export function useConnectorFlow({ organizationId, agent, agents, connections, shared }: FlowOptions) {
  const { t } = useTranslation("space");
  const [open, setOpen] = useState<Open | null>(null);
  // Only empties the state. Paths that must also undo a connector made on the way go through
  // turnBack instead.
  const close = () => setOpen(null);

  // The entry points. Those that merely ask something set the state at once; the others work first
  // and open a dialog according to the outcome.
  const flow = {
    add: () => setOpen({ kind: "manual", form: EMPTY_FORM, source: "manual" }),
    configureAgents: (connection: McpConnection) => setOpen({ kind: "agents", connection }),
    remove: (connection: McpConnection) => setOpen({ kind: "delete", connection }),
    unshare: (each: OrgMcpConnection) => setOpen({ kind: "unshare", shared: each }),
    test: (connection: McpConnection) => probe(connection, askFor(connection)),

    async edit({ id }: McpConnection) {
      await runManagedAction(`edit:${id}`, async () => {
        // The form is filled from a fresh read, because the connector handed in serves only for
        // its id here. If the read fails, the lines below don't run and no form opens with partial
        // data.
        const {
          source,
          transport,
          name,
          description = "",
          enabled,
        } = await localMcp().getConnectionDetail(id);
        const form = {
          connectionId: id,
          name,
          description,
          enabled,
          jsonConfig: serializeTransportJson(transport),
        };
        setOpen({ kind: "manual", form, source: source.kind });
      });
    },

    share(connection: McpConnection) {
      // Both checks run before the dialog opens. The one for the organization is what the non-null
      // assertion in the share dialog below relies on.
      if (!organizationId)
        return toast.error(t("mcpConnections.shareToOrg.noOrganization", "当前不在组织中，无法共享"));
      if (connection.transportKind !== "http")
        return toast.error(t("mcpConnections.shareToOrg.httpOnly", "仅远程（HTTP）连接器可共享给组织"));
      setOpen({ kind: "share", connection });
    },

    async importCandidate(id: string) {
      // Declared outside the callback because the next step needs the result. It stays undefined
      // when the import throws, and then nothing is probed.
      let made: McpConnection | undefined;
      await runManagedAction(`import:${id}`, async () => {
        made = await localMcp().importCandidate(id, agent ? { attachToAgentId: agent.id } : {});
        // without one the person is asked next
        if (agent) toast.success(t("mcpConnections.importSuccessAgentScope", "已接入并挂到当前 Agent"));
      });
      if (made) await begin(made);
    },

    /** Sets up something from the list of known services. */
    async install(entry: McpCatalogEntry) {
      // Leaves before anything is saved, so closing the vendor dialog has nothing to undo.
      if (isVendorPending(entry)) return setOpen({ kind: "vendor", entry });
      let made: McpConnection | undefined;
      await runManagedAction(`import:${entry.id}`, async () => {
        const { transport, descriptionKey } = entry;
        const name = serviceName(entry);
        const description = t(`mcpConnections.catalog.${descriptionKey}`);
        made = await localMcp().saveManualConnection({ name, description, enabled: true, transport });
      });
      if (!made) return;
      // With a chosen agent the assignment is settled already, but it waits in the dialog state
      // until the service has let the connector in.
      const pendingAgentAssignments = agent ? { additions: [agent.id], removals: [] } : undefined;
      // This path marks the connector as made in the flow, so turning back deletes it. The agents
      // dialog below closes without deleting: there the connector stays even if no agent is
      // chosen.
      if (needsCredentials(entry) || agent)
        return authorize({ connection: made, createdInFlow: true, pendingAgentAssignments }, entry);
      setOpen({ kind: "agents", connection: made, isNew: true });
    },

    /** Who has reached the service by themselves goes on with that. */
    async openOrganization(each: OrgMcpConnection) {
      // The person's own connector wins over the organization's mirror. If only the mirror exists,
      // or neither does, openMirror supplies the one to go on with.
      const [mirror, personal] = [mirrorOf(each, connections), personalFor(each, connections)];
      let found = personal ?? mirror;
      const isDone = await runManagedAction(`org-mirror:${each.id}`, async () => {
        // Agents bound to the mirror are moved to the personal connector first, since that is the
        // one used from here on. A mirror without agents has nothing to move.
        if (personal && mirror && mirror.attachedAgentIds.length > 0) await moveBindings(mirror, personal);
        if (!personal) found = await openMirror(each);
        // Read again after the changes above, as the attached agents and the last probe looked at
        // below must not come from the older list.
        found = found && (await readConnection(found.id));
      });
      if (!isDone || !found) return;
      // Comes before begin, whose last step reads the attached agents again and asks for a choice
      // only if none of the person's agents is among them.
      if (agent) await carry(found, agent.id, true);
      // A last probe that succeeded is taken as enough and no new one is made. With a chosen agent
      // nothing more is asked then; without one the agents dialog opens.
      if (!found.lastProbe?.ok) await begin(found);
      else if (!agent) setOpen({ kind: "agents", connection: found });
    },
  };

  // Null while nothing is open, so callers can render it unconditionally.
  return { flow, dialogs: open && dialogFor(open) };

  /** Begins to use a connector: one that works is of use when some agent has it. */
  async function begin(connection: McpConnection) {
    // A failed probe needs no branch here: probe has by then either called askFor's callback,
    // which opens the next dialog, or shown an error.
    if (await probe(connection, askFor(connection), { isAsked: false })) await offerAgents(connection);
  }

  async function offerAgents({ id }: McpConnection) {
    // The connector in hand may date from before agents were attached, so the decision rests on a
    // new read.
    const latest = await readConnection(id);
    // Only the person's agents count. With agents a and b and a connector attached to c alone,
    // nobody carries it and the dialog opens; attached to b, the flow just closes.
    const isCarried = agents.some((each) => latest?.attachedAgentIds.includes(each.id));
    if (latest && !isCarried && agents.length > 0) setOpen({ kind: "agents", connection: latest });
    else close();
  }

  function askFor(connection: McpConnection) {
    // The probe doesn't wait for this callback, so a rejection inside ask has to be caught here or
    // nobody would handle it.
    return (need: Need) => void ask(connection, need).catch(toastActionFailed);
  }

  async function ask(connection: McpConnection, need: Need) {
    // The keys are looked up for a sign-in only; a folder need goes straight to its dialog. A
    // connector that was there before the flow is passed on as not created in it, so turning back
    // keeps it.
    const isSignIn = need.kind === "authorization";
    // a header that has no value yet waits for the person's key
    if (isSignIn && (await lacksKeys(connection))) await flow.edit(connection);
    else if (isSignIn)
      await authorize(
        { connection, createdInFlow: false, pendingAgentAssignments: undefined },
        findCatalogEntryForConnection(connection),
      );
    else setOpen({ kind: "need", connection, folder: need.detail });
  }

  /** Authorises Norvane by the service's page, or by a key where it has none for that. */
  async function authorize(authorization: Authorization, entry: McpCatalogEntry | undefined) {
    // Without an entry the answer is no at once. Whether the backend is set up is asked only for
    // an entry that needs no credentials but signs in through the backend, which spares the others
    // a request.
    const wantsKey =
      entry && (needsCredentials(entry) || (isBackendOAuth(entry) && !(await isGitHubSetUp())));
    if (wantsKey) setOpen({ kind: "credential", entry, ...authorization });
    else setOpen({ kind: "authorization", entry, ...authorization });
  }

  /**
   * Gives the connector to agents, and answers whether the dialog is done; else another one follows, or the person
   * tries again.
   */
  async function saveAgents(connection: McpConnection, changes: PendingAgentAssignments): Promise<boolean> {
    // When authorization is required, the changes aren't applied now: they go into the next
    // dialog's state and applyPending makes them after the sign-in. The answer is then false,
    // because that dialog has already replaced this one.
    const entry = findCatalogEntryForConnection(connection);
    // Removals count as much as additions: none added and one removed gives 1, so the changes are
    // kept. Only 0 and 0 becomes undefined, which below means done without a write.
    const pending = changes.additions.length + changes.removals.length > 0 ? changes : undefined;
    if (requiredAuthKind(connection, entry)) {
      await authorize({ connection, createdInFlow: false, pendingAgentAssignments: pending }, entry);
      return false;
    }
    if (!pending) return true;
    const isDone = await applyAgentAssignments(connection.id, pending);
    if (isDone) toast.success(t("mcpConnections.managedAgents.saveSuccess", "Agent 配置已保存"));
    return isDone;
  }

  /** Gives the connector to the chosen agents, and says how many of the person's agents have it now. */
  async function applyPending({
    connection: { id },
    pendingAgentAssignments: pending,
  }: Authorization): Promise<number> {
    if (pending) await applyAgentAssignments(id, pending);
    // The count comes from what is stored now, not from the changes asked for. With agents a, b
    // and c and a connector attached to b and x, the answer is 1. A connector that can't be found
    // counts as 0.
    const carriers = (await readConnection(id))?.attachedAgentIds ?? [];
    return agents.filter((each) => carriers.includes(each.id)).length;
  }

  function dialogFor(shown: Open): ReactNode {
    switch (shown.kind) {
      case "manual":
        return (
          <ManualDialog
            form={shown.form}
            source={shown.source}
            agentId={agent?.id ?? null}
            onClose={close}
            onSaved={(saved) => void begin(saved)}
          />
        );
      case "agents": {
        // The list's entry is preferred because it follows refreshes while the dialog is open. A
        // connector made a moment ago may not be in the list yet, so the one in the state stands
        // in.
        const latest = connections.find(({ id }) => id === shown.connection.id) ?? shown.connection;
        return (
          <AgentsDialog
            // after half a success it shows what is set now
            key={latest.attachedAgentIds.join()}
            connection={latest}
            agents={agents}
            hint={
              shown.isNew
                ? t(
                    "mcpConnections.marketplace.recommendedInstallSelectAgents",
                    "已接入本机。请选择 Agent 并保存，保存时将完成网页授权。",
                  )
                : undefined
            }
            onClose={close}
            onSave={(changes) => saveAgents(latest, changes)}
          />
        );
      }
      // Closing after a save only closes, since finish does the rest; closing without one turns
      // back, which may delete the connector.
      case "credential":
        return (
          <CredentialDialog
            entry={shown.entry}
            connection={shown.connection}
            onClose={(isSaved) => void (isSaved ? close() : turnBack(shown))}
            onConnected={() => void finish(shown)}
          />
        );
      // The pending agents are applied while the dialog is still open, and it receives the count.
      // Once it closes as done, agents are offered only if none of the person's has the connector.
      case "authorization":
        return (
          <AuthorizationDialog
            connection={shown.connection}
            entry={shown.entry}
            organizationId={organizationId}
            onClose={(isDone) => void (isDone ? offerAgents(shown.connection) : turnBack(shown))}
            onAuthorized={() => applyPending(shown)}
          />
        );
      case "need":
        return (
          <NeedDialog
            folder={shown.folder}
            connection={shown.connection}
            onClose={close}
            onMet={() => {
              // The dialog goes away before the new probe starts. If the probe finds another need,
              // ask opens a fresh dialog for it.
              close();
              void begin(shown.connection);
            }}
          />
        );
      case "vendor":
        return <VendorGateDialog open entry={shown.entry} onClose={close} />;
      case "delete":
        return (
          <ConfirmDialog
            open
            onOpenChange={close}
            variant="destructive"
            title={t("mcpConnections.deleteTitle", "删除「{{name}}」？", { name: shown.connection.name })}
            description={t(
              "mcpConnections.deleteHint",
              "它的密钥和登录会一起删除，所有 Agent 都不能再用它的工具。",
            )}
            confirmText={t("mcpConnections.deleteButton", "删除")}
            onConfirm={() => deleteConnection(shown.connection)}
          />
        );
      case "share":
        return (
          <ConfirmDialog
            open
            onOpenChange={close}
            title={t("mcpConnections.shareToOrg.title", "共享「{{name}}」给组织？", {
              name: shown.connection.name,
            })}
            description={t(
              "mcpConnections.shareToOrg.hint",
              "成员会看到名称和地址。密钥不会共享，每个人填写自己的。",
            )}
            confirmText={t("mcpConnections.shareToOrg.confirm", "共享")}
            onConfirm={() => shareConnection(shown.connection, organizationId!, shared)}
          />
        );
      case "unshare":
        return (
          <ConfirmDialog
            open
            onOpenChange={close}
            title={t("mcpConnections.removeFromOrg.title", "不再共享「{{name}}」？", {
              name: shown.shared.name,
            })}
            description={t("mcpConnections.removeFromOrg.hint", "已经在用的成员可以继续使用。")}
            confirmText={t("mcpConnections.removeFromOrg.unshareAction", "取消分享")}
            onConfirm={() => unshareConnection(shown.shared)}
          />
        );
    }
  }

  async function finish({ entry, ...authorization }: McpCredentialDialogState) {
    // The agents are set before the toast, which names their number, and before offerAgents, which
    // would otherwise still find the connector without them and ask again.
    const count = await applyPending(authorization);
    close();
    toast.success(
      t("mcpConnections.marketplace.credentialDialog.probeSuccess", "{{name}} 已连接", {
        name: serviceName(entry),
      }),
      {
        description:
          count > 0
            ? t(
                "mcpConnections.marketplace.oauthDialog.successAssigned",
                "{{name}} 已配置给 {{count}} 个 Agent。",
                {
                  name: serviceName(entry),
                  count,
                },
              )
            : t(
                "mcpConnections.marketplace.credentialDialog.probeSuccessHint",
                "可在「配置给 Agent」中启用。",
              ),
      },
    );
    await offerAgents(authorization.connection);
  }

  /** Removes what was made on the way to a sign-in when the person turns back. */
  async function turnBack({ connection, createdInFlow }: Authorization) {
    // Closes first, so the person doesn't wait for the deletion.
    close();
    if (!createdInFlow) return;
    // A failed deletion is only logged, and the refresh below runs either way, so the list shows
    // what is really there.
    await localMcp()
      .deleteConnection(connection.id)
      .catch((error) => log.warn("a connector that nobody wants stays:", error));
    await refreshConnectors();
  }
}

/**
 * Reads the detail, where the headers stand. One header without a value is enough for a yes, and
 * transports other than http always give no.
 */
async function lacksKeys({ id }: McpConnection): Promise<boolean> {
  const { transport } = await localMcp().getConnectionDetail(id);
  return transport.kind === "http" && Object.values(transport.headers ?? {}).includes("");
}

/**
 * A failed request shows a toast and counts as not set up, so authorize goes on with the key
 * dialog instead of stopping.
 */
async function isGitHubSetUp(): Promise<boolean> {
  try {
    return (await apiService.call(INTEGRATION.GITHUB)).is_set_up;
  } catch (error) {
    toastActionFailed(error);
    return false;
  }
}

/**
 * The set is rebuilt whenever the array itself is another one, even with equal contents. Callers
 * that want a stable set must pass a stable array.
 */
export const useIdsOf = (agents: readonly Agent[]) =>
  useMemo(() => new Set(agents.map(({ id }) => id)), [agents]);
