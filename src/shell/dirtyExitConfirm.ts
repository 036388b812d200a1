import { createStore } from "zustand";
import i18n from "#src/services/i18n.ts";
import { listed } from "#src/services/phrases.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { toast } from "#src/ui/toast.tsx";
import {
  discardResource,
  type SaveResult,
  saveResource,
  tabKeyOf,
  type UnsavedResource,
} from "./unsavedResources.ts";

/** Before unsaved work would be lost, the person sees what it is and decides: save it, discard it, or stay. */

export interface DirtyExitRequest {
  resources: readonly UnsavedResource[];
  reason: "app-quit" | "window-close" | "space-delete" | "tab-close" | "sign-out";
  spaceName?: string | undefined;
}

export type DirtyExitChoice = "save" | "discard" | "cancel";

export interface DirtyExitAnswer {
  choice: DirtyExitChoice;
  /** How saving went, one result for each resource of the request, when the person chose to save. */
  saveResults?: readonly SaveResult[];
}

interface DirtyExitState extends DirtyExitRequest {
  open: boolean;
  phase: "idle" | "awaiting" | "saving";
  progress: { done: number; total: number; title: string } | null;
}

interface Question {
  request: DirtyExitRequest;
  /** What an earlier answer has saved already. */
  saved: readonly SaveResult[];
  askers: { tabKeys: readonly string[]; resolve(answer: DirtyExitAnswer): void }[];
}

/** The first one is on the screen. */
const questions: Question[] = [];

export const dirtyExitConfirmStore = createStore<DirtyExitState>()(() => ({
  open: false,
  resources: [],
  reason: "window-close",
  phase: "idle",
  progress: null,
}));

/** Asks the person, and answers "cancel" also when something could not be saved, which they are told. */
export async function settleUnsavedWork(request: DirtyExitRequest): Promise<DirtyExitChoice> {
  const { choice, saveResults = [] } = await requestDirtyExitConfirm(request);
  if (choice === "discard") await Promise.all(request.resources.map(discardResource));
  const failed = saveResults.filter(({ isSaved }) => !isSaved);
  if (failed.length === 0) return choice;
  const staying = request.resources.filter((one) => failed.some(({ tabKey }) => tabKey === tabKeyOf(one)));
  const isTabInSight = request.reason === "tab-close";
  // no server and no network keeps a file of this computer from being saved: what does stands in its tab
  if (isTabInSight || staying.every(({ type }) => type === "file")) {
    const title = i18n.t("context:dirtyExitConfirm.tabStays", {
      name: listed(staying.map((one) => one.title)),
      defaultValue: "未能保存「{{name}}」，因此没有关闭",
    });
    const description = i18n.t("context:dirtyExitConfirm.seeWhy", "打开它就能看到原因。");
    toast.error(title, isTabInSight ? {} : { description });
    return "cancel";
  }
  const title =
    failed.length === saveResults.length
      ? i18n.t("context:dirtyExitConfirm.saveFailedToastTitleAll", "文档保存全部失败")
      : i18n.t("context:dirtyExitConfirm.saveFailedToastTitle", "部分文档保存失败");
  toast.error(title, {
    description: i18n.t("context:dirtyExitConfirm.saveFailedToastDesc", { count: failed.length }),
  });
  return "cancel";
}

/** A request shares the answer to a question that names all its resources; else it is asked after that one. */
export function requestDirtyExitConfirm(request: DirtyExitRequest): Promise<DirtyExitAnswer> {
  const byKey = new Map(request.resources.map((resource) => [tabKeyOf(resource), resource]));
  if (byKey.size === 0) return Promise.resolve({ choice: "discard" });
  const { promise, resolve } = Promise.withResolvers<DirtyExitAnswer>();
  const asker = { tabKeys: [...byKey.keys()], resolve };
  const covering = questions.find(({ request: { resources } }) => {
    const asked = new Set(resources.map(tabKeyOf));
    return asker.tabKeys.every((key) => asked.has(key));
  });
  if (covering) covering.askers.push(asker);
  else {
    questions.push({ request: { ...request, resources: [...byKey.values()] }, saved: [], askers: [asker] });
    if (questions.length === 1) showFirst();
  }
  return promise;
}

const markDirtyExitSaving = () => dirtyExitConfirmStore.setState({ phase: "saving" });

function setDirtyExitProgress(progress: DirtyExitState["progress"]): void {
  if (dirtyExitConfirmStore.getState().phase === "saving") dirtyExitConfirmStore.setState({ progress });
}

export function resolveDirtyExitConfirm(choice: DirtyExitChoice, saveResults?: readonly SaveResult[]): void {
  const question = questions.shift();
  if (!question) return;
  dirtyExitConfirmStore.setState(dirtyExitConfirmStore.getInitialState(), true);
  const results = saveResults && [...question.saved, ...saveResults];
  for (const { tabKeys, resolve } of question.askers)
    resolve({
      choice,
      ...(results && { saveResults: results.filter(({ tabKey }) => tabKeys.includes(tabKey)) }),
    });
  const saved = saveResults?.filter(({ isSaved }) => isSaved) ?? [];
  for (const waiting of questions) leaveOut(waiting, saved);
  showFirst();
}

/** The person's choice to save what the dialog lists. */
export async function saveListedResources(): Promise<void> {
  const question = questions[0];
  const { resources } = dirtyExitConfirmStore.getState();
  markDirtyExitSaving();
  const results: SaveResult[] = [];
  for (const resource of resources) {
    setDirtyExitProgress({ done: results.length, total: resources.length, title: resource.title });
    results.push(await saveResource(resource));
  }
  // the account may have ended meanwhile, and its questions with it
  if (questions[0] === question) resolveDirtyExitConfirm("save", results);
}

function showFirst(): void {
  const request = questions[0]?.request;
  if (!request) return;
  if (request.resources.length === 0) resolveDirtyExitConfirm("save", []);
  else dirtyExitConfirmStore.setState({ ...request, open: true, phase: "awaiting" });
}

function leaveOut(question: Question, saved: readonly SaveResult[]): void {
  const isSaved = (resource: UnsavedResource) => saved.some(({ tabKey }) => tabKey === tabKeyOf(resource));
  const { request } = question;
  const names = new Set(request.resources.map(tabKeyOf));
  question.saved = [...question.saved, ...saved.filter(({ tabKey }) => names.has(tabKey))];
  question.request = { ...request, resources: request.resources.filter((one) => !isSaved(one)) };
}

registerResetAction("dirty-exit-confirm", "reset", () => {
  while (questions.length > 0) resolveDirtyExitConfirm("cancel");
});
