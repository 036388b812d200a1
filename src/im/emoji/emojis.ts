/** Emojis that are offered for a reaction. */
export const QUICK_REACTION_EMOJIS: readonly string[] =
  "👍 ❤️ 😂 🎉 🔥 👀 🙏 👏 💯 ✅ 🤔 😅 😊 😍 😎 🥳 😭 😮 😢 😡 🤯 🙌 👌 🤝 💪 ✨ ⭐ 💡 🚀 🎯 👋 🤣".split(
    " ",
  );

export const DEFAULT_EMOJIS: readonly string[] =
  "👍 👎 🙏 👏 🙌 👌 🤝 💪 👋 😀 😃 😄 😁 😆 😅 😂 🤣 😊 😇 🙂 🙃 😉 😌 😍 🥰 😘 😋 😎 🤓 🧐 🤔 🤨 😐 😑 🙄 😏 😣 😥 😮 🤐 😯 😪 😫 🥱 😴 😛 😜 🤪 😝 🤤 😒 😓 😔 😕 🙁 😖 😞 😟 😤 😭 😢 😡 🤯 🥳 🤩 🥺 🤗 🤭 🫡 🫶 🤌 🤞 🌹 ❤️ 🧡 💛 💚 💙 💜 🖤 🤍 💯 ✅ ❌ ✨ ⭐ 🔥 🎉 🎊 🎯".split(
    " ",
  );

export const LIKE = QUICK_REACTION_EMOJIS[0]!;

const RECENT_EMOJI_LIMIT = 9;
const RECENT_KEY = "norvane.im.recent-emojis";

/** The emojis that somebody has chosen on this computer, the last one first. */
export function readRecentEmojis(): string[] {
  try {
    const kept: unknown = JSON.parse(localStorage.getItem(RECENT_KEY) ?? "[]");
    const emojis = Array.isArray(kept) ? kept.filter((emoji) => typeof emoji === "string") : [];
    return emojis.slice(0, RECENT_EMOJI_LIMIT);
  } catch {
    return [];
  }
}

export function keepRecentEmoji(recent: readonly string[], emoji: string): string[] {
  const next = [emoji, ...recent.filter((other) => other !== emoji)].slice(0, RECENT_EMOJI_LIMIT);
  try {
    localStorage.setItem(RECENT_KEY, JSON.stringify(next));
  } catch {
    // the picker that is open still knows it
  }
  return next;
}

/** One row of emojis, filled up with the usual ones. */
export const mostUsedEmojis = (recent: readonly string[]): string[] =>
  [...new Set([...recent, ...QUICK_REACTION_EMOJIS])].slice(0, RECENT_EMOJI_LIMIT);
