/** "@ada". Nothing for a name that nobody has chosen: it would only look like a secret. */
export const shownUsername = (username: string | null | undefined): string =>
  username && !/^user_[0-9a-z]{7,}$/.test(username) ? `@${username}` : "";
