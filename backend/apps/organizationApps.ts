/*
 * Tells an organization which of the built-in editors it has switched on, and lets its admins
 * switch them. The editors themselves are fixed in OWN_APPS; only the ids that are off come from
 * the settings, so an app without a setting counts as on. admit settles the organization and the
 * role before anything else, and knownApp turns away unknown ids before switchApp is reached.
 */
import { APP, type AppCatalogEntry } from "#protocol/api/app.ts";
import type { Language } from "#protocol/language.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, localized, pathId, route } from "../core/http.ts";
import { admit } from "../organizations/rights.ts";
import { appsOff, switchApp } from "../resources/appSettings.ts";

/**
 * The labels of the tuple are for readers only; the position decides, so the name has to come
 * before the description.
 */
type Words = readonly [name: string, description: string];

interface OwnApp {
  id: string;
  icon: string;
  category: string;
  /**
   * Record asks for an entry in each Language, so a language added to that type won't compile
   * until every app has words for it.
   */
  words: Record<Language, Words>;
}

/** Norvane's own editors, which an organisation uses or not. What is there stays, and opens. */
export function organizationAppRoutes(backend: Backend) {
  const { api } = backend;

  api.get(route(APP.OF_ORGANIZATION, "id"), (c) => {
    const { id, role } = admit(backend, c);
    const off = appsOff(backend, id);
    // words is taken out of the rest, so the translations stay on the server and only the chosen
    // pair is sent. order is the position in OWN_APPS, counted from 0.
    const apps = OWN_APPS.map(({ words, ...app }, order): AppCatalogEntry => {
      const [name, description] = localized(c, words);
      // If off holds just "kivdata", that app gets installed: false and the other two get true.
      return { ...app, name, description, order, ...FROM_MARKET, installed: !off.includes(app.id) };
    });
    // Reading asks for no particular role; can_manage tells the client whether to offer the
    // switches.
    return answer<typeof APP.OF_ORGANIZATION>(c, { apps, can_manage: role === "owner" || role === "admin" });
  });

  api.post(route(APP.INSTALL, "id", "app"), (c) => {
    const { id } = admit(backend, c, "admin");
    // The arguments are worked out first, so an unknown app ends in NOT_FOUND before any setting
    // changes.
    switchApp(backend, id, knownApp(pathId(c, "app")), true);
    return answer<typeof APP.INSTALL>(c);
  });

  api.delete(route(APP.UNINSTALL, "id", "app"), (c) => {
    const { id } = admit(backend, c, "admin");
    // Only switching off reports the affected spaces; the install route above drops what switchApp
    // returns.
    const affected_spaces = switchApp(backend, id, knownApp(pathId(c, "app")), false);
    return answer<typeof APP.UNINSTALL>(c, { affected_spaces });
  });
}

/**
 * This and OWN_APPS stand below the routes that use them, which works because the handlers read
 * them on a request, after the module has loaded.
 */
const FROM_MARKET = { source: "marketplace", installable: true };

function knownApp(id: string): string {
  // Hands the id back so that the check can stand right inside the call to switchApp.
  if (!OWN_APPS.some((app) => app.id === id)) throw failure("NOT_FOUND");
  return id;
}

/**
 * The sequence here is the order clients receive. The ids are what the stored settings are
 * compared with, so a renamed id would no longer match a setting and would count as on.
 */
const OWN_APPS: readonly OwnApp[] = [
  {
    id: "kivdoc",
    icon: "document",
    category: "creation",
    words: {
      "zh-CN": ["文档", "与同事和 AI 分身一起撰写的富文本"],
      "zh-TW": ["文件", "與同事和 AI 分身一起撰寫的豐富文件"],
      en: ["Documents", "Rich texts that you write with colleagues and agents"],
      ja: ["ドキュメント", "同僚やエージェントと一緒に書くリッチテキスト"],
      ko: ["문서", "동료, 에이전트와 함께 쓰는 서식 있는 문서"],
      de: ["Dokumente", "Texte, die Sie mit Kollegen und Agenten schreiben"],
      fr: ["Documents", "Des textes riches à écrire avec vos collègues et vos agents"],
      es: ["Documentos", "Textos con formato que escribes con colegas y agentes"],
    },
  },
  {
    id: "kivdata",
    icon: "table",
    category: "data",
    words: {
      "zh-CN": ["表格", "带视图、表单和自动填写的智能表格"],
      "zh-TW": ["表格", "具備檢視、表單和自動填寫的智慧表格"],
      en: ["Tables", "Smart tables with views, forms, and fields that agents fill in"],
      ja: ["テーブル", "ビュー、フォーム、自動入力を備えたスマートテーブル"],
      ko: ["테이블", "보기, 양식, 자동 입력을 갖춘 스마트 테이블"],
      de: ["Tabellen", "Smarte Tabellen mit Ansichten, Formularen und Feldern, die Agenten ausfüllen"],
      fr: ["Tableaux", "Des tableaux intelligents avec vues, formulaires et champs remplis par les agents"],
      es: ["Tablas", "Tablas inteligentes con vistas, formularios y campos que rellenan los agentes"],
    },
  },
  {
    id: "kivslide",
    icon: "slides",
    category: "creation",
    words: {
      "zh-CN": ["演示文稿", "可放映、打印和导出的演示文稿"],
      "zh-TW": ["簡報", "可放映、列印和匯出的簡報"],
      en: ["Presentations", "Slides to show, print, and export"],
      ja: ["プレゼンテーション", "上映、印刷、書き出しができるスライド"],
      ko: ["프레젠테이션", "발표하고 인쇄하고 내보낼 수 있는 슬라이드"],
      de: ["Präsentationen", "Folien zum Zeigen, Drucken und Exportieren"],
      fr: ["Présentations", "Des diapositives à projeter, imprimer et exporter"],
      es: ["Presentaciones", "Diapositivas para proyectar, imprimir y exportar"],
    },
  },
];
