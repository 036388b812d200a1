import type { FolderNamed } from "#protocol/host/folders.ts";
import type { HostOperations } from "#protocol/host/operations.ts";
import { createCodeRootOperations, isCodeRoot } from "./agents/codeRoots.ts";
import { createAgentOperations } from "./agents/operations.ts";
import { createAnswerOperations } from "./agents/permissions/keptAnswers.ts";
import { createPluginOperations } from "./apps/plugins.ts";
import { createWorkspaceFolders } from "./agents/permissions/workspaceFolders.ts";
import { findBox, findBoxProblem } from "./processes/box.ts";
import type { Page } from "./bridge/connectedPages.ts";
import { createConnectorOperations } from "./connectors/operations.ts";
import { openExternal } from "./desktop/openExternal.ts";
import { createFileClipboard } from "./desktop/clipboard.ts";
import { createFileOpener } from "./desktop/openFile.ts";
import { awaitChoices } from "./files/awaitedChoices.ts";
import { createFileDialog } from "./files/fileDialog.ts";
import { createFileSystem } from "./files/fileSystem.ts";
import type { Owner } from "./files/grants.ts";
import { createOfficeOperations } from "./files/officePages.ts";
import { onlyWhereAllowed } from "./files/onlyWhereAllowed.ts";
import { createGitOperations } from "./git/operations.ts";
import { createStorageOperations } from "./storage/operations.ts";
import type { HostServices } from "./services.ts";

/** What the host answers to one page. */
export function createOperations(host: HostServices, page: Page): HostOperations {
  let organizationId: string | null = null;
  const owner = async (): Promise<Owner> => ({ accountId: await host.auth.accountId(), organizationId });
  const nameFolder = async (folder: string | null): Promise<FolderNamed> => {
    const isQuestion = folder !== null && (await host.grants.isQuestion(await owner(), folder));
    if (isQuestion) await choices.ask(folder);
    return { success: true, ...(isQuestion && { unknownFolder: folder }) };
  };

  const { contents: _, ...checkpoints } = host.checkpoints;
  const workspaceFolders = createWorkspaceFolders({
    grants: host.grants,
    allowances: host.allowances,
    ownData: host.dataDir,
    ownerOfPage: owner,
    ceilingOf: (at, workspaceId) =>
      host.agents.ceilings.ofWorkspace(at.accountId, at.organizationId ?? "", workspaceId),
  });

  const choices = awaitChoices({
    ...createFileDialog(host.grants, owner, host.agentFolders),
    allowForAgents: workspaceFolders.allow,
  });

  const skills = host.skills.operationsFor(host.auth.accountId, page.signal);

  return {
    apiRequest: (request) => host.apiRequest(request, page.signal),
    openExternal,
    ...createFileOpener(host.grants, owner),

    agent: createCodeRootOperations({
      accounts: host.accounts,
      grants: host.grants,
      ownerOfPage: owner,
      isBusy: (sessionId) => host.agents.find(sessionId)?.state().busy === true,
    }),
    agentEngine: createAgentOperations({
      engine: host.agents,
      confirmations: host.confirmations,
      accounts: host.accounts,
      accountId: host.auth.accountId,
      page,
    }),
    agentSecurity: {
      getWorkspaceSnapshot: async (spaceId) => ({ snapshot: await workspaceFolders.snapshot(spaceId) }),
      async getCommandBox() {
        const problem = await findBoxProblem();
        const needs = problem === "box_program" ? "program" : "permission";
        return { isThere: (await findBox()) !== null, ...(problem && { needs }) };
      },
      ...createAnswerOperations(host.allowances, owner),
    },
    appCenter: host.localApps,
    auth: host.auth.operationsFor(page),
    browserEnv: host.webPages.environmentOperations,
    browserView: host.webPages.operationsFor(
      page,
      async (file) => (await host.grants.find(await owner(), file)) !== null,
    ),
    checkpoint: onlyWhereAllowed(checkpoints, host.grants, owner),
    content: {
      openSite: async (folder, organizationId) =>
        host.sites.open({ accountId: await host.auth.accountId(), organizationId }, folder),
    },
    clipboard: createFileClipboard(host.grants, owner),
    contextMenu: {
      async setLocale(language) {
        host.language.current = language;
      },
    },
    desktop: {
      getDeviceIdentity: host.identity,
      async openWindow(kind, conversationId = "") {
        const query = new URLSearchParams({ mode: kind, conversation: conversationId });
        host.windows?.open(kind === "im-detached" ? `/?${query}` : "/");
        return { success: host.windows !== undefined };
      },
      async showWindow() {
        host.windows?.show();
        return { success: host.windows !== undefined };
      },
    },
    diagnostics: { saveBundle: host.saveBundle },
    exitGuard: { sendResponse: async (response) => host.exitGuard.answer(response) },
    fileDialog: choices.operations,
    fileSystem: {
      ...createFileSystem(host.grants, owner, host.watching, page),
      ...createOfficeOperations(host.officePages, host.grants, owner),
    },
    folders: {
      list: async () => host.grants.list(await host.auth.accountId()),
      forget: async ({ folder, organizationId }) =>
        host.grants.forget({ accountId: await host.auth.accountId(), organizationId }, folder),
      history: host.describeHistory,
    },
    ...createGitOperations({
      ...host.repositories,
      grants: host.grants,
      ownerOfPage: owner,
      isInUse: (who, folder) => isCodeRoot(host.accounts, who, folder),
    }),
    hostLog: { readRecent: host.log.readRecent },
    import: host.imports,
    connectorPrograms: {
      read: async (id) => host.connectors.launchOf(await host.auth.accountId(), id),
      allow: async (id, launch) => host.connectors.allowLaunch(await host.auth.accountId(), id, launch),
    },
    localMcp: createConnectorOperations({
      connectors: host.connectors,
      grants: host.grants,
      requests: host.ownRequests,
      accountId: host.auth.accountId,
      openAddress: openExternal,
      signal: page.signal,
    }),
    network: {
      async recoverStack() {
        host.http.dropConnections();
        return { success: true };
      },
    },
    openaiCodex: host.planAccounts.operationsFor(host.auth.accountId),
    organization: {
      setSelected: async (organizationId) => host.tellSelectedOrganization(organizationId, page),
    },
    nimlets: {
      async refresh() {
        host.pageScripts.forget();
        await host.webPages.renewScripts();
      },
      tell: host.webPages.tellScript,
    },
    oss: { cancelPresignedObject: host.uploads.cancel },
    personalPlugins: createPluginOperations(
      {
        people: host.people,
        packages: host.packages,
        connectors: host.connectors,
        requests: host.ownRequests,
        accountId: host.auth.accountId,
      },
      skills,
    ),
    pty: host.terminals.operationsFor(page),
    rescueGame: host.rescueGames.operationsFor(host.auth.accountId),
    skill: skills,
    space: {
      setActive(spaceId, activeOrganizationId, workingDir) {
        organizationId = activeOrganizationId;
        if (spaceId) workspaceFolders.nameRoot(spaceId, workingDir);
        return nameFolder(workingDir);
      },
    },
    storageManager: createStorageOperations({
      dataDir: host.dataDir,
      states: host.states,
      async person() {
        const accountId = await host.auth.accountId();
        return { accountId, openEnvironments: host.webPages.openEnvironments(accountId) };
      },
    }),
    updater: host.updater.operations,
    workbench: host.workbench.operationsFor(page),
    workspace: {
      notifyPathsChanged({ spaceId, workingDir }) {
        workspaceFolders.nameRoot(spaceId, workingDir);
        return nameFolder(workingDir);
      },
      async appendSessionAllowedPath(request) {
        const answer = await workspaceFolders.request(request);
        if (answer.unknownFolder) await choices.ask(answer.unknownFolder);
        return answer;
      },
    },
  };
}
