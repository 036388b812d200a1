import { SITE } from "#protocol/api/site.ts";
import { norvane } from "#src/bridge/host.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { SentenceError } from "#src/services/sentenceError.ts";
import type { TabContext } from "#src/shell/contextRegistry.ts";
import { resolveSpaceWorkingDir } from "#src/spaces/useSpaceStore.ts";
import { SITE_TEMPLATES } from "./siteTemplates.ts";
import { useCreateSiteDialogStore } from "./useCreateSiteDialogStore.ts";

/** The folder for sites in that of a workspace, where agents and other programs work on them, too. */
const SITES_FOLDER = "sites";
const FORM = { encoding: "utf-8", lineEnd: "\n", hasBom: false } as const;
const MOST_NAMES = 100;

/** Asks for a name and a template, and puts the files of that into a folder of their own. */
export async function createSite({ spaceId }: TabContext) {
  const organization_id = accounts().organizationId();
  const workFolder = resolveSpaceWorkingDir(spaceId);
  if (!organization_id || !spaceId || !workFolder)
    throw new SentenceError(i18n.t("context:site.needsFolder", "请先打开在这台电脑上的工作空间"));
  const wanted = await useCreateSiteDialogStore.getState().open();
  if (!wanted) return undefined;

  const folder = await makeFolder(workFolder, wanted.name);
  const root = `${workFolder}/${folder}`;
  const template = SITE_TEMPLATES.find(({ id }) => id === wanted.template) ?? SITE_TEMPLATES[0]!;
  const words = {
    intro: i18n.t("kivsite:template.intro", "用一句话介绍这里的内容。"),
    more: i18n.t("kivsite:template.more", "了解更多"),
    point: i18n.t("kivsite:template.point", "要点"),
  };
  try {
    for (const [path, text] of Object.entries(template.files(wanted.name, words))) {
      const written = await norvane()!.fileSystem!.writeText!(`${root}/${path}`, {
        ...FORM,
        text,
        version: null,
      });
      if (!written.success) throw notWritten(written);
    }
    const body = { organization_id, space_id: spaceId, name: wanted.name, folder };
    const { id, name } = await apiService.call(SITE.CREATE, { body });
    return { id, title: name };
  } catch (error) {
    await norvane()?.fileSystem?.trashEntries?.([root]);
    throw error;
  }
}

/** Makes a new folder, never one that is there already. */
async function makeFolder(workFolder: string, name: string): Promise<string> {
  const files = norvane()!.fileSystem!;
  // it may be there
  await files.createEntry!(`${workFolder}/${SITES_FOLDER}`, "folder");
  const base = folderNameOf(name);
  for (let count = 1; count <= MOST_NAMES; count++) {
    const folder = `${SITES_FOLDER}/${count === 1 ? base : `${base} ${count}`}`;
    const made = await files.createEntry!(`${workFolder}/${folder}`, "folder");
    if (made.success) return folder;
    if (made.code !== "EEXIST") throw notWritten(made);
  }
  throw new SentenceError(i18n.t("context:site.needsOtherName", "已有同名站点，请换一个名称"));
}

const notWritten = (answer: object) =>
  new SentenceError(failureText(answer, i18n.t("space:create.folderFailed", "工作目录准备失败，请稍后重试")));

/** What every system takes as the name of a folder. */
export const folderNameOf = (name: string): string =>
  name
    // oxlint-disable-next-line no-control-regex -- some systems refuse them
    .replace(/[\\/:*?"<>|\u0000-\u001f]+/g, "-")
    .slice(0, 60)
    .toWellFormed()
    .replace(/^[.\s]+|[.\s]+$/g, "") || "site";
