/*
 * Names the failures of the apps code, each with an HTTP status and its text in Chinese and
 * English; catalogs.ts throws the package ones, instanceRoutes.ts the Nimlet ones.
 */
import { failuresOf } from "../core/failure.ts";

export const appFailure = failuresOf({
  NIMLET_CHANGED: {
    status: 409,
    zh: "这个 Nimlet 刚刚被修改，请重新查看后再安装",
    en: "This Nimlet has just been changed. Look at it again before you install it.",
  },
  NIMLET_FULL: {
    status: 413,
    zh: "这个 Nimlet 保存的内容过多",
    en: "This Nimlet keeps too much.",
  },
  PACKAGE_UNAVAILABLE: {
    status: 502,
    zh: "无法读取应用目录中的文件",
    en: "The catalog’s file can’t be read.",
  },
  PACKAGE_DIFFERS: {
    status: 502,
    zh: "下载的文件与应用目录中的记录不一致，未安装",
    en: "The file isn’t the one that the catalog announced, so nothing was installed.",
  },
});
