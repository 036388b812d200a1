/*
 * Supplies the wording of the file dialogs and of the permission questions about folders,
 * repository programs and connectors. Each entry is a function that hands a key and a Chinese
 * default to `t`, which asks the translator on `window` and uses the default where there is none.
 * `placeName` takes the same way for the folders it knows.
 */
import type { DialogPlace } from "#protocol/host/fileDialog.ts";

interface Translator {
  t: (key: string, text: string, values?: Record<string, string>) => string;
  language: string;
}

/** The pages' own translator. It is there before anything that could open a dialog. */
const translator = () => (window as { i18n?: Translator }).i18n;

/**
 * The default stands in when there is no translator or it gives null or undefined; an empty
 * translation is kept. Without a translator, `replaceQuestion("a.txt")` fills `{{name}}` and gives
 * 「a.txt」已存在，要替换它吗？. A placeholder without a value becomes empty. The replacement is a function,
 * so a file name with `$&` in it is put in literally.
 */
const t: Translator["t"] = (key, text, values = {}) =>
  translator()?.t(key, text, values) ?? text.replace(/{{(\w+)}}/g, (_, name) => values[name] ?? "");

export const language = () => translator()?.language ?? navigator.language;

/**
 * Functions rather than strings, because the translator is looked up at each call: a text read
 * while this module loads would keep the wording of that moment.
 */
export const texts = {
  saveTitle: () => t("common:fileDialog.saveTitle", "保存文件"),
  openTitle: () => t("common:fileDialog.openTitle", "打开文件"),
  folderTitle: () => t("common:fileDialog.folderTitle", "选择文件夹"),
  save: () => t("common:fileDialog.save", "保存"),
  open: () => t("common:fileDialog.open", "打开"),
  chooseFolder: () => t("common:fileDialog.chooseFolder", "选择"),
  cancel: () => t("common:fileDialog.cancel", "取消"),
  replace: () => t("common:fileDialog.replace", "替换"),
  replaceQuestion: (name: string) =>
    t("common:fileDialog.replaceQuestion", "「{{name}}」已存在，要替换它吗？", { name }),
  fileName: () => t("common:fileDialog.fileName", "文件名"),
  path: () => t("common:fileDialog.path", "位置"),
  up: () => t("common:fileDialog.up", "上一级文件夹"),
  newFolder: () => t("common:fileDialog.newFolder", "新建文件夹"),
  showHidden: () => t("common:fileDialog.showHidden", "显示隐藏文件"),
  places: () => t("common:fileDialog.places", "常用位置"),
  files: () => t("common:fileDialog.files", "文件"),
  allFiles: () => t("common:fileDialog.allFiles", "所有文件"),
  fileType: () => t("common:fileDialog.fileType", "文件类型"),
  empty: () => t("common:fileDialog.empty", "此文件夹为空"),
  unreadable: () => t("common:fileDialog.unreadable", "无法打开此文件夹"),
  folderNotCreated: () => t("common:fileDialog.folderNotCreated", "无法新建文件夹，请换一个名称或位置"),
  badName: () => t("common:fileDialog.badName", "文件名不能包含「/」或「\\」"),
};

/** Whether Norvane may work in a folder that a workspace names. */
export const folderTexts = {
  title: () => t("common:folderQuestion.title", "允许 Norvane 在此文件夹中工作吗？"),
  about: () =>
    t(
      "common:folderQuestion.about",
      "此工作空间使用下面的文件夹。允许后，Norvane 和智能体可以读取和修改其中的文件。你可以随时在设置中更改。",
    ),
  allow: () => t("common:folderQuestion.allow", "允许"),
  refuse: () => t("common:folderQuestion.refuse", "不允许"),
};

/** Whether git may start what a repository names. */
export const programTexts = {
  title: () => t("common:programQuestion.title", "允许此仓库运行它自带的程序吗？"),
  about: () =>
    t(
      "common:programQuestion.about",
      "Git 在执行此操作时会启动下面的程序，它们可以访问你的所有文件。只有信任这个仓库的来源时才允许。",
    ),
  allow: () => t("common:programQuestion.allow", "允许"),
  refuse: () => t("common:programQuestion.refuse", "不允许"),
};

/** Whether a connector's program may run without a box. */
export const connectorTexts = {
  title: () => t("common:connectorQuestion.title", "允许这个连接器运行程序吗？"),
  about: () =>
    t(
      "common:connectorQuestion.about",
      "这台电脑上没有沙箱，下面的程序可以访问你的所有文件。只有信任它的来源时才允许。",
    ),
  // Shares its keys with `programTexts`, so a changed translation of these two buttons shows in
  // both questions.
  allow: () => t("common:programQuestion.allow", "允许"),
  refuse: () => t("common:programQuestion.refuse", "不允许"),
};

export function placeName({ kind, name }: DialogPlace): string {
  switch (kind) {
    case "home":
      return t("common:fileDialog.home", "个人文件夹");
    case "desktop":
      return t("common:fileDialog.desktop", "桌面");
    case "documents":
      return t("common:fileDialog.documents", "文档");
    case "downloads":
      return t("common:fileDialog.downloads", "下载");
    default:
      // Any other kind has no translation and shows the name that came with the place.
      return name;
  }
}
