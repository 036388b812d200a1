/*
 * Plain data for the last step of the sign-in: the route for Feishu's return path picks one
 * language and shows done or failed as the heading. goBack stands below it after a success; after
 * a failure the message of the error takes its place.
 */
import type { Language } from "#protocol/language.ts";

/**
 * The Record below demands these three texts for each Language, so a language added there doesn't
 * compile until it has an entry here.
 */
interface ReturnTexts {
  done: string;
  goBack: string;
  failed: string;
}

/** The texts of the page to which Feishu sends people back. */
export const RETURN_TEXTS: Record<Language, ReturnTexts> = {
  "zh-CN": { done: "已连接飞书", goBack: "请回到 Norvane 窗口继续。", failed: "未能连接飞书" },
  "zh-TW": { done: "已連接飛書", goBack: "請回到 Norvane 視窗繼續。", failed: "無法連接飛書" },
  en: {
    done: "Feishu is connected",
    goBack: "Go back to the Norvane window to continue.",
    failed: "Couldn’t connect Feishu",
  },
  ja: {
    done: "Feishuに接続しました",
    goBack: "Norvaneのウィンドウに戻って続けてください。",
    failed: "Feishuに接続できませんでした",
  },
  ko: {
    done: "Feishu에 연결했습니다",
    goBack: "Norvane 창으로 돌아가 계속하세요.",
    failed: "Feishu에 연결하지 못했습니다",
  },
  de: {
    done: "Feishu ist verbunden",
    goBack: "Kehren Sie zum Norvane-Fenster zurück, um fortzufahren.",
    failed: "Feishu konnte nicht verbunden werden",
  },
  fr: {
    done: "Feishu est connecté",
    goBack: "Revenez à la fenêtre de Norvane pour continuer.",
    failed: "Impossible de connecter Feishu",
  },
  es: {
    done: "Feishu está conectado",
    goBack: "Vuelve a la ventana de Norvane para continuar.",
    failed: "No se ha podido conectar Feishu",
  },
};
