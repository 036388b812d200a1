/*
 * Constant labels for each supported language, with no logic of their own. Because the record is
 * keyed by Language, the type check fails when a language lacks its entry, and a lookup by a
 * Language needs no fallback.
 */
import type { Language } from "#protocol/language.ts";

/**
 * Each language needs all of these, since the record below is typed by them.
 */
interface StartingTexts {
  title: string;
  status: string;
  /**
   * Each language lists the same three stages in the same order: not started, under way, done. The
   * type string[] enforces neither the number nor the order, so a new translation has to keep both
   * by hand.
   */
  statuses: string[];
  date: string;
  /**
   * Labels a person in charge, not a table's owner_id.
   */
  person: string;
  view: string;
  /** The field by which records hang below others. */
  parent: string;
}

/** What the fields, choices and views are called that a table gets by itself; from then on these names are its people's. */
export const STARTING_TEXTS: Record<Language, StartingTexts> = {
  "zh-CN": {
    title: "名称",
    status: "状态",
    statuses: ["未开始", "进行中", "已完成"],
    date: "日期",
    person: "负责人",
    view: "表格视图",
    parent: "父记录",
  },
  "zh-TW": {
    title: "名稱",
    status: "狀態",
    statuses: ["未開始", "進行中", "已完成"],
    date: "日期",
    person: "負責人",
    view: "表格檢視",
    parent: "父記錄",
  },
  en: {
    title: "Name",
    status: "Status",
    statuses: ["Not started", "In progress", "Done"],
    date: "Date",
    person: "Owner",
    view: "Grid view",
    parent: "Parent record",
  },
  ja: {
    title: "名前",
    status: "ステータス",
    statuses: ["未着手", "進行中", "完了"],
    date: "日付",
    person: "担当者",
    view: "グリッドビュー",
    parent: "親レコード",
  },
  ko: {
    title: "이름",
    status: "상태",
    statuses: ["시작 전", "진행 중", "완료"],
    date: "날짜",
    person: "담당자",
    view: "표 보기",
    parent: "상위 레코드",
  },
  de: {
    title: "Name",
    status: "Status",
    statuses: ["Nicht begonnen", "In Arbeit", "Erledigt"],
    date: "Datum",
    person: "Zuständig",
    view: "Tabellenansicht",
    parent: "Übergeordneter Datensatz",
  },
  fr: {
    title: "Nom",
    status: "Statut",
    statuses: ["À faire", "En cours", "Terminé"],
    date: "Date",
    person: "Responsable",
    view: "Vue grille",
    parent: "Enregistrement parent",
  },
  es: {
    title: "Nombre",
    status: "Estado",
    statuses: ["Sin empezar", "En curso", "Hecho"],
    date: "Fecha",
    person: "Responsable",
    view: "Vista de cuadrícula",
    parent: "Registro principal",
  },
};
