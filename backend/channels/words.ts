/*
 * Holds the fixed sentences for people on a chat platform, each in every language of `Language`,
 * and picks the one that fits a failed agent reply. A failure goes through KNOWN to a key of
 * CHANNEL_WORDS, and what comes out is the whole set of translations, from which the caller takes
 * a language. The `satisfies` clause makes a missing translation a type error, yet leaves the
 * exact keys known to the compiler, which KNOWN relies on.
 */
import type { AgentReplyFailure } from "#protocol/api/im.ts";
import type { Language } from "#protocol/language.ts";

/** What people read on the platform when no agent has written it. */
export const CHANNEL_WORDS = {
  stranger: {
    "zh-CN": "这个 Agent 只回答受邀的人。请向邀请你的人索取配对码，然后发送到这里。",
    "zh-TW": "這個 Agent 只回答受邀的人。請向邀請你的人索取配對碼，再傳送到這裡。",
    en: "This agent answers people who were invited. Ask whoever told you about it for a code, and send it here.",
    ja: "このエージェントは招待された人にだけ答えます。紹介してくれた人にコードを聞き、ここに送ってください。",
    ko: "이 에이전트는 초대받은 사람에게만 답합니다. 알려 준 사람에게 코드를 받아 여기로 보내세요.",
    de: "Dieser Agent antwortet nur eingeladenen Personen. Fragen Sie die Person, die ihn Ihnen genannt hat, nach einem Code und senden Sie ihn hierher.",
    fr: "Cet agent ne répond qu’aux personnes invitées. Demandez un code à la personne qui vous en a parlé et envoyez-le ici.",
    es: "Este agente solo responde a personas invitadas. Pide un código a quien te habló de él y envíalo aquí.",
  },
  welcome: {
    "zh-CN": "配对成功，现在可以开始提问了。",
    "zh-TW": "配對成功，現在可以開始提問了。",
    en: "You’re in. What would you like to know?",
    ja: "登録できました。何でも聞いてください。",
    ko: "연결되었습니다. 무엇이 궁금하세요?",
    de: "Es hat geklappt. Was möchten Sie wissen?",
    fr: "C’est fait. Que voulez-vous savoir ?",
    es: "Ya está. ¿Qué quieres saber?",
  },
  onlyText: {
    "zh-CN": "目前只能阅读文字消息。",
    "zh-TW": "目前只能閱讀文字訊息。",
    en: "Only text can be read here so far.",
    ja: "今のところ、読めるのはテキストだけです。",
    ko: "아직은 텍스트만 읽을 수 있습니다.",
    de: "Bisher kann hier nur Text gelesen werden.",
    fr: "Pour l’instant, seul le texte peut être lu ici.",
    es: "Por ahora aquí solo se puede leer texto.",
  },
  tooMany: {
    "zh-CN": "消息太多了，请稍后再试。",
    "zh-TW": "訊息太多了，請稍後再試。",
    en: "That’s a lot at once. Please try again later.",
    ja: "メッセージが多すぎます。しばらくしてからもう一度お試しください。",
    ko: "메시지가 너무 많습니다. 잠시 후 다시 시도하세요.",
    de: "Das ist viel auf einmal. Bitte versuchen Sie es später erneut.",
    fr: "Cela fait beaucoup à la fois. Réessayez plus tard.",
    es: "Son muchos mensajes a la vez. Inténtalo más tarde.",
  },
  away: {
    "zh-CN": "Agent 所在的电脑现在不在线，请稍后再试。",
    "zh-TW": "Agent 所在的電腦目前離線，請稍後再試。",
    en: "The computer on which this agent works is offline. Please try again later.",
    ja: "エージェントが動作するパソコンがオフラインです。しばらくしてからもう一度お試しください。",
    ko: "에이전트가 작업하는 컴퓨터가 오프라인입니다. 잠시 후 다시 시도하세요.",
    de: "Der Computer, auf dem dieser Agent arbeitet, ist offline. Bitte versuchen Sie es später erneut.",
    fr: "L’ordinateur sur lequel travaille cet agent est hors ligne. Réessayez plus tard.",
    es: "El ordenador en el que trabaja este agente está sin conexión. Inténtalo más tarde.",
  },
  notAllowed: {
    "zh-CN": "这需要得到允许，但没有人回应。请稍后再试。",
    "zh-TW": "這需要有人允許，但沒有人回應，請稍後再試。",
    en: "This needed somebody’s permission, and nobody answered. Please try again later.",
    ja: "これには許可が必要でしたが、応答がありませんでした。しばらくしてからもう一度お試しください。",
    ko: "허락이 필요했지만 아무도 응답하지 않았습니다. 잠시 후 다시 시도하세요.",
    de: "Dafür war eine Erlaubnis nötig, und niemand hat geantwortet. Bitte versuchen Sie es später erneut.",
    fr: "Une autorisation était nécessaire et personne n’a répondu. Réessayez plus tard.",
    es: "Hacía falta un permiso y nadie respondió. Inténtalo más tarde.",
  },
  noModel: {
    "zh-CN": "现在无法回答，请稍后再试。",
    "zh-TW": "現在無法回答，請稍後再試。",
    en: "No answer is possible right now. Please try again later.",
    ja: "今は答えられません。しばらくしてからもう一度お試しください。",
    ko: "지금은 답할 수 없습니다. 잠시 후 다시 시도하세요.",
    de: "Gerade ist keine Antwort möglich. Bitte versuchen Sie es später erneut.",
    fr: "Aucune réponse n’est possible pour le moment. Réessayez plus tard.",
    es: "Ahora mismo no es posible responder. Inténtalo más tarde.",
  },
  failed: {
    "zh-CN": "没能完成回答，请再试一次。",
    "zh-TW": "沒能完成回答，請再試一次。",
    en: "The answer couldn’t be finished. Please try again.",
    ja: "回答を終えられませんでした。もう一度お試しください。",
    ko: "답변을 끝내지 못했습니다. 다시 시도하세요.",
    de: "Die Antwort konnte nicht fertiggestellt werden. Bitte versuchen Sie es erneut.",
    fr: "La réponse n’a pas pu être terminée. Réessayez.",
    es: "No se pudo terminar la respuesta. Inténtalo de nuevo.",
  },
} satisfies Record<string, Record<Language, string>>;

/**
 * Gives the translations for a failure, not a single sentence. `device_offline` leads to the entry
 * `away`; an undefined reason, or one that KNOWN doesn't list, ends at `failed`, so there is
 * something to say in each case. KNOWN is declared further down, which works because it is read at
 * the time of the call: calling this while the module is still loading would throw.
 */
export const wordsOfFailure = (why: AgentReplyFailure | undefined) =>
  CHANNEL_WORDS[(why && KNOWN[why]) ?? "failed"];

/**
 * Reasons are spelled differently from the entries they lead to, `not_allowed` against
 * `notAllowed`, so a reason can't serve as the key itself. The type is partial on purpose: a new
 * reason compiles without an entry here and is answered with the general `failed`. The values are
 * checked against CHANNEL_WORDS, so renaming an entry there shows up here as a type error.
 */
const KNOWN: Partial<Record<AgentReplyFailure, keyof typeof CHANNEL_WORDS>> = {
  device_offline: "away",
  not_allowed: "notAllowed",
  model: "noModel",
};
