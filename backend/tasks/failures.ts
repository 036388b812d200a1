/*
 * Holds the wording for two kinds of failure around tasks. The first are refusals, which the
 * functions that change tasks throw by code when a rule forbids a step. The second are reasons for
 * a failed agent run: the task records look up the run's stored failure code, fall back to a
 * general sentence when there is no entry for it, and pick the reader's language. The stored code
 * itself never stands in the record's failure reason.
 */
import type { Language } from "#protocol/language.ts";
import type { ProjectTaskErrorCode } from "#protocol/api/projectTask.ts";
import { failuresOf } from "../core/failure.ts";

/**
 * Status 403 means that the wrong person asks, so trying again won't help them. The 409 ones
 * depend on the state of the task: the same request can succeed once it has been accepted,
 * reopened or configured, or its run has ended.
 */
export const taskFailure = failuresOf<ProjectTaskErrorCode>({
  NOT_RESPONSIBLE: {
    status: 403,
    zh: "只有该任务的负责人可以执行此操作",
    en: "Only the person who takes care of this task can do that.",
  },
  TASK_NOT_ACCEPTED: { status: 409, zh: "请先接受该任务", en: "Accept the task first." },
  TASK_NOT_CONFIGURED: {
    status: 409,
    zh: "请先为该任务选择 Agent 和工作空间",
    en: "Choose an agent and a workspace for this task first.",
  },
  TASK_RUN_ACTIVE: {
    status: 409,
    zh: "Agent 正在执行该任务，请等待其结束或先停止",
    en: "An agent is working on this task. Wait until it has finished, or stop it.",
  },
  TASK_CLOSED: {
    status: 409,
    zh: "该任务已结束，重新打开后才能继续",
    en: "This task is closed. Reopen it to go on.",
  },
});

/** What everybody in the project may read about a run that failed: nothing of its words. */
export const RUN_FAILURES: Readonly<Record<string, Record<Language, string>>> = {
  INTERRUPTED: {
    "zh-CN": "执行中断：Agent 所在的设备已离线",
    "zh-TW": "執行中斷：Agent 所在的裝置已離線",
    en: "It broke off: the device on which the agent works went offline.",
    ja: "中断されました。エージェントが動作するデバイスがオフラインになりました。",
    ko: "에이전트가 작업하는 기기가 오프라인이 되어 중단되었습니다.",
    de: "Abgebrochen: Das Gerät, auf dem der Agent arbeitet, ging offline.",
    fr: "Interrompu : l’appareil sur lequel travaille l’agent s’est déconnecté.",
    es: "Se interrumpió: el dispositivo en el que trabaja el agente se desconectó.",
  },
  NETWORK_ERROR: {
    "zh-CN": "无法连接到模型服务",
    "zh-TW": "無法連線到模型服務",
    en: "The model’s service couldn’t be reached.",
    ja: "モデルのサービスに接続できませんでした。",
    ko: "모델 서비스에 연결하지 못했습니다.",
    de: "Der Dienst des Modells war nicht erreichbar.",
    fr: "Le service du modèle est resté injoignable.",
    es: "No se pudo conectar con el servicio del modelo.",
  },
  SERVER_ERROR: {
    "zh-CN": "模型服务出错",
    "zh-TW": "模型服務發生錯誤",
    en: "The model’s service had a problem.",
    ja: "モデルのサービスで問題が発生しました。",
    ko: "모델 서비스에 문제가 발생했습니다.",
    de: "Der Dienst des Modells hatte ein Problem.",
    fr: "Le service du modèle a rencontré un problème.",
    es: "El servicio del modelo tuvo un problema.",
  },
  RATE_LIMITED: {
    "zh-CN": "模型服务繁忙",
    "zh-TW": "模型服務忙碌中",
    en: "The model’s service was too busy.",
    ja: "モデルのサービスが混み合っていました。",
    ko: "모델 서비스가 너무 바빴습니다.",
    de: "Der Dienst des Modells war überlastet.",
    fr: "Le service du modèle était trop sollicité.",
    es: "El servicio del modelo estaba saturado.",
  },
  USAGE_LIMIT: {
    "zh-CN": "负责人的用量额度已用完",
    "zh-TW": "負責人的用量額度已用完",
    en: "The usage limit of the person in charge was reached.",
    ja: "担当者の使用量が上限に達しました。",
    ko: "담당자의 사용량 한도에 도달했습니다.",
    de: "Das Nutzungslimit der zuständigen Person war erreicht.",
    fr: "La limite d’utilisation de la personne responsable a été atteinte.",
    es: "La persona responsable alcanzó su límite de uso.",
  },
};
/**
 * Stands in for a failure code that has no entry above, and for a run that failed without one: a
 * null code is looked up as an empty string, finds nothing and lands here. A new code therefore
 * works without an entry, just with less to say.
 */
export const ANY_FAILURE: Record<Language, string> = {
  "zh-CN": "Agent 未能完成执行",
  "zh-TW": "Agent 未能完成執行",
  en: "The agent couldn’t finish its work.",
  ja: "エージェントは作業を終えられませんでした。",
  ko: "에이전트가 작업을 끝내지 못했습니다.",
  de: "Der Agent konnte seine Arbeit nicht abschließen.",
  fr: "L’agent n’a pas pu terminer son travail.",
  es: "El agente no pudo terminar su trabajo.",
};
