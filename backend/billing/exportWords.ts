/*
 * Holds the headings and labels of exported files in each language the app knows. The exports pick
 * a set by language, write a list of headings as the first line, and look up scenes by key for the
 * cells below. Headings are matched to cells by position alone, so their order here and the order
 * in which rows are written have to change together.
 */
import type { UsageScene } from "#protocol/api/billing.ts";
import type { CreditMove } from "#protocol/api/payment.ts";
import type { Language } from "#protocol/language.ts";

/** What stands in files: the columns for requests, members and movements of credits, and what these are for. */
interface ExportWords {
  /**
   * Nine headings, in the order of the cells that exportEvents writes: time, member, model, scene,
   * tokens read, those of them from the cache, tokens written, credits, task. The type checks
   * neither their number nor their order.
   */
  requests: string[];
  /**
   * Five headings for the cells of exportMembers: name, number of requests, tokens, credits, share
   * in percent.
   */
  members: string[];
  /**
   * Keyed by scene, so a scene added to the protocol fails to compile until it has a label.
   */
  scenes: Record<UsageScene, string>;
  /**
   * Five headings: time, type, description, credits, and the balance after the movement.
   */
  transactions: string[];
  /**
   * One label for each kind of movement, with the same check for missing keys. Freeze and unfreeze
   * are worded as reserving and releasing, since the credits are set aside and not yet spent.
   */
  moves: Record<CreditMove, string>;
}

/**
 * Being a Record over Language, this needs a full set of words for each language before it
 * compiles. It is built when the module loads and calls scenes, which stands further down; that
 * works because function declarations are hoisted, whereas a const arrow function there would
 * throw.
 */
export const EXPORT_WORDS: Record<Language, ExportWords> = {
  "zh-CN": {
    requests: [
      "时间",
      "成员",
      "模型",
      "使用场景",
      "输入 tokens",
      "其中缓存",
      "输出 tokens",
      "credits",
      "任务",
    ],
    members: ["成员", "次数", "tokens", "credits", "占比 %"],
    scenes: scenes("主对话", "子 Agent", "记忆增强", "上下文压缩", "其他"),
    transactions: ["时间", "类型", "说明", "credits", "变动后余额"],
    moves: {
      recharge: "充值",
      consume: "消费",
      grant: "赠送",
      expire: "过期",
      refund: "退款",
      freeze: "预留",
      unfreeze: "释放",
    },
  },
  "zh-TW": {
    requests: [
      "時間",
      "成員",
      "模型",
      "使用情境",
      "輸入 tokens",
      "其中快取",
      "輸出 tokens",
      "credits",
      "任務",
    ],
    members: ["成員", "次數", "tokens", "credits", "占比 %"],
    scenes: scenes("主要對話", "子 Agent", "記憶增強", "上下文壓縮", "其他"),
    transactions: ["時間", "類型", "說明", "credits", "變動後餘額"],
    moves: {
      recharge: "儲值",
      consume: "支出",
      grant: "贈送",
      expire: "到期",
      refund: "退款",
      freeze: "預留",
      unfreeze: "釋放",
    },
  },
  en: {
    requests: [
      "Time",
      "Member",
      "Model",
      "Used for",
      "Tokens read",
      "From cache",
      "Tokens written",
      "Credits",
      "Task",
    ],
    members: ["Member", "Requests", "Tokens", "Credits", "Share %"],
    scenes: scenes("Main chat", "Sub-agent", "Memory enhancement", "Context compaction", "Other"),
    transactions: ["Time", "Type", "Description", "Credits", "Balance after"],
    moves: {
      recharge: "Top-up",
      consume: "Used",
      grant: "Grant",
      expire: "Expired",
      refund: "Refund",
      freeze: "Reserved",
      unfreeze: "Released",
    },
  },
  ja: {
    requests: [
      "日時",
      "メンバー",
      "モデル",
      "用途",
      "入力トークン",
      "うちキャッシュ",
      "出力トークン",
      "credits",
      "タスク",
    ],
    members: ["メンバー", "回数", "トークン", "credits", "割合 %"],
    scenes: scenes("メインのチャット", "サブエージェント", "記憶の強化", "コンテキストの圧縮", "その他"),
    transactions: ["日時", "種類", "説明", "credits", "取引後の残高"],
    moves: {
      recharge: "チャージ",
      consume: "利用",
      grant: "付与",
      expire: "期限切れ",
      refund: "返金",
      freeze: "確保",
      unfreeze: "解放",
    },
  },
  ko: {
    requests: ["시간", "멤버", "모델", "용도", "입력 토큰", "그중 캐시", "출력 토큰", "credits", "작업"],
    members: ["멤버", "횟수", "토큰", "credits", "비율 %"],
    scenes: scenes("기본 대화", "하위 에이전트", "기억 강화", "컨텍스트 압축", "기타"),
    transactions: ["시간", "유형", "설명", "credits", "거래 후 잔액"],
    moves: {
      recharge: "충전",
      consume: "사용",
      grant: "지급",
      expire: "만료",
      refund: "환불",
      freeze: "예약",
      unfreeze: "해제",
    },
  },
  de: {
    requests: [
      "Zeit",
      "Mitglied",
      "Modell",
      "Verwendet für",
      "Gelesene Tokens",
      "Davon Cache",
      "Geschriebene Tokens",
      "Credits",
      "Aufgabe",
    ],
    members: ["Mitglied", "Anfragen", "Tokens", "Credits", "Anteil %"],
    scenes: scenes("Hauptchat", "Sub-Agent", "Gedächtnis", "Zusammenfassen des Kontexts", "Anderes"),
    transactions: ["Zeit", "Art", "Beschreibung", "Credits", "Guthaben danach"],
    moves: {
      recharge: "Aufladung",
      consume: "Verbrauch",
      grant: "Gutschrift",
      expire: "Verfallen",
      refund: "Erstattung",
      freeze: "Reserviert",
      unfreeze: "Freigegeben",
    },
  },
  fr: {
    requests: [
      "Date",
      "Membre",
      "Modèle",
      "Usage",
      "Tokens lus",
      "Dont cache",
      "Tokens écrits",
      "Credits",
      "Tâche",
    ],
    members: ["Membre", "Requêtes", "Tokens", "Credits", "Part %"],
    scenes: scenes("Conversation principale", "Sous-agent", "Mémoire", "Condensation du contexte", "Autre"),
    transactions: ["Date", "Type", "Description", "Credits", "Solde après"],
    moves: {
      recharge: "Recharge",
      consume: "Dépense",
      grant: "Crédit offert",
      expire: "Expiration",
      refund: "Remboursement",
      freeze: "Réservation",
      unfreeze: "Libération",
    },
  },
  es: {
    requests: [
      "Fecha",
      "Miembro",
      "Modelo",
      "Uso",
      "Tokens leídos",
      "De la caché",
      "Tokens escritos",
      "Credits",
      "Tarea",
    ],
    members: ["Miembro", "Solicitudes", "Tokens", "Credits", "Porcentaje %"],
    scenes: scenes("Conversación principal", "Subagente", "Memoria", "Resumen del contexto", "Otros"),
    transactions: ["Fecha", "Tipo", "Descripción", "Credits", "Saldo resultante"],
    moves: {
      recharge: "Recarga",
      consume: "Gasto",
      grant: "Regalo",
      expire: "Caducado",
      refund: "Reembolso",
      freeze: "Reserva",
      unfreeze: "Liberación",
    },
  },
};

/**
 * Turns five labels into a record by their position, which spares each language the keys. All five
 * are plain strings, so two in the wrong order would compile and mislabel rows: the fourth,
 * "Context compaction" in English, has to be the one for compact. A new scene needs a parameter
 * here and a label in each of the calls above.
 */
function scenes(main_chat: string, sub_agent: string, memory: string, compact: string, other: string) {
  return { main_chat, sub_agent, memory, compact, other };
}
