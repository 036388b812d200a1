let isHurried = false;

/** Has the work of somebody who is cut off travel by requests at once; else they wait for a minute first. */
export const hurry = (now = true): void => void (isHurried = now);

/** For `vi.mock`: what people wait for between two tries needn't be waited for in tests. */
export const quickCollab = async (original: () => Promise<object>) => ({
  ...(await original()),
  RECONNECTION: { delay: 20, minDelay: 20, factor: 1.5, maxDelay: 200, jitter: true },
  CONFIRMATION_MS: 100,
  CONFIRMED_NOTE_DELAY_MS: 20,
  get DISCONNECT_LIMIT_MS() {
    return isHurried ? 100 : 60_000;
  },
  RELEASE_DELAY_MS: 0,
  TYPING_PAUSE_MS: 20,
});
