import type { MaybeNorvane, NorvaneBridge } from "#protocol/host/bridge.ts";
import type { AllowedPathRequest, DroppedFolderAnswer, FolderNamed } from "#protocol/host/folders.ts";
import { element } from "./fileDialog/elements.ts";
import { folderTexts } from "./fileDialog/texts.ts";
import type { InvokeWithEnvelope } from "./invoke.ts";
import { askPerson } from "./question.ts";

type Naming = (...args: never[]) => Promise<FolderNamed>;

/**
 * Operations by which a workspace names its folder. A name alone opens nothing: where the host doesn't know the
 * folder, the person is asked here, because no page may answer for them by mistake.
 */
export function askAboutFolders(
  invoke: InvokeWithEnvelope,
  { space, workspace }: MaybeNorvane,
  showOpenDialog: NorvaneBridge["showOpenDialog"],
): Pick<MaybeNorvane, "space" | "workspace"> {
  const asking =
    <Operation extends Naming>(name: Operation | undefined) =>
    async (...args: Parameters<Operation>) => {
      const { success, unknownFolder } = await name!(...args);
      // whoever named it needn't wait for the person
      if (unknownFolder) void ask(invoke, unknownFolder).catch((error) => console.error("[bridge]", error));
      return { success };
    };
  const allowForAgents = (request: AllowedPathRequest) => invoke("fileDialog:allowForAgents", request);
  const openToAgents = async (request: AllowedPathRequest) => {
    const answer = await workspace!.appendSessionAllowedPath!(request);
    if (!answer.unknownFolder) return answer;
    if (!(await showQuestion(answer.unknownFolder))) return { success: false };
    await allowForAgents(request);
    return { success: true };
  };
  return {
    space: { ...space, setActive: asking(space?.setActive) },
    workspace: {
      ...workspace,
      notifyPathsChanged: asking(workspace?.notifyPathsChanged),
      appendSessionAllowedPath: openToAgents,
      async openDroppedFolder({ name, entries, ...place }): Promise<DroppedFolderAnswer> {
        const found = (await invoke("fileDialog:findDropped", { name, entries })) as string | null;
        const path = found ?? (await showOpenDialog({ properties: ["openDirectory"] }))[0];
        if (!path) return { path: null, isTooWide: false };
        const request = { ...place, path };
        // whoever shows a folder has said yes to it
        if (!found) await allowForAgents(request);
        const { success, error } = await openToAgents(request);
        return success ? { path } : { path: null, isTooWide: Boolean(error) };
      },
    },
  };
}

async function ask(invoke: InvokeWithEnvelope, folder: string) {
  const isAllowed = await showQuestion(folder);
  if (isAllowed) await invoke("fileDialog:choose", { kind: "open", paths: [folder] });
  if (isAllowed === false) await invoke("fileDialog:refuse", folder);
}

/**
 * Shows the question about a folder; answers nothing when the person left it open: it comes again with the next start.
 */
const showQuestion = (folder: string) =>
  askPerson({ ...folderTexts, content: element("p", { class: "path" }, folder) });
