import { MAX_SITE_FILES, SITE, SITE_INDEX, type SiteFile, type SiteRecord } from "#protocol/api/site.ts";
import { secretKindOfName } from "#protocol/secretNames.ts";
import { norvane } from "#src/bridge/host.ts";
import { apiService } from "#src/services/api.ts";
import { directUpload } from "#src/services/directUpload.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { SentenceError } from "#src/services/sentenceError.ts";
import { fileNameOf } from "#src/services/paths.ts";

const AT_ONCE = 4;

/** Copies what lies in the site's folder to where others may open it. Answers how the site stands then. */
export async function publishSite({ id, organization_id }: SiteRecord, root: string): Promise<SiteRecord> {
  const files = norvane()!.fileSystem!;
  const listed = await files.listFiles!(root);
  if (!listed.success)
    throw new SentenceError(failureText(listed, i18n.t("kivsite:pane.publishFailed", "发布失败")));
  const paths = publishedPaths(listed.files.split("\0"));
  if (!paths.includes(SITE_INDEX))
    throw new SentenceError(i18n.t("context:site.noIndex", "站点文件夹中没有 index.html"));
  if (listed.isCut || paths.length > MAX_SITE_FILES)
    throw new SentenceError(
      i18n.t("context:site.tooManyFiles", "站点最多可包含 {{count}} 个文件", { count: MAX_SITE_FILES }),
    );

  const uploaded: SiteFile[] = [];
  const waiting = [...paths];
  const uploadNext = async () => {
    for (let path = waiting.shift(); path !== undefined; path = waiting.shift()) {
      const { data } = await files.readBinaryFile!(`${root}/${path}`);
      // nobody misses an empty file
      if (data.byteLength === 0) continue;
      const { fileId } = await directUpload(new Blob([data as BlobPart]), fileNameOf(path), {
        folder: "kivsite",
        module: "kivsite",
        contextType: "site",
        organizationId: organization_id,
        // each copy has files of its own, which go with it
        enableInstantUpload: false,
      });
      uploaded.push({ path, file_id: fileId });
    }
  };
  await Promise.all(Array.from({ length: AT_ONCE }, uploadNext));
  return apiService.call(SITE.PUBLISH(id), { body: { files: uploaded } });
}

/**
 * The paths of a site's files that are published: without what is hidden, and what holds keys or passwords by its name.
 */
export const publishedPaths = (paths: readonly string[]): string[] =>
  paths.filter(
    (path) =>
      path !== "" &&
      path
        .split("/")
        .every((step) => !step.startsWith(".") && !step.includes("\\") && !secretKindOfName(step)),
  );
