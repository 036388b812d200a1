/*
 * Tries to start a player once it can play, and keeps whether the browser refused or allowed it
 * only without sound. The state belongs to a key made of the source and the settings, and a new
 * key starts it afresh.
 */
import { type RefObject, useState } from "react";

export interface MediaAutoplayOptions {
  autoplay?: boolean;
  /** What is played. With another one, all begins anew. */
  src: string;
  /** Whether to try once more without sound, which browsers may allow. */
  allowMutedRetry?: boolean;
}

export interface MediaAutoplay {
  autoplayBlocked: boolean;
  autoplayMuted: boolean;
  onCanPlay: () => Promise<void>;
  onPlaying: () => void;
  retryPlay: (options?: { withSound?: boolean }) => Promise<void>;
}

const FRESH = { isBlocked: false, isMuted: false, wasTried: false };

/** Browsers play by themselves only what they like to; else the person is offered a button. */
export function useMediaAutoplay(
  media: RefObject<HTMLMediaElement | null>,
  { autoplay = false, src, allowMutedRetry = false }: MediaAutoplayOptions,
): MediaAutoplay {
  const key = `${autoplay} ${allowMutedRetry} ${src}`;
  const [kept, setKept] = useState({ key, ...FRESH });
  const state = kept.key === key ? kept : { key, ...FRESH };
  // Setting state while rendering makes React render again at once. The next time the keys agree,
  // so it doesn't loop.
  if (state !== kept) setKept(state);
  // An answer that comes late, for a source that has since been replaced, is dropped here.
  const change = (changes: Partial<typeof FRESH>) =>
    setKept((now) => (now.key === key ? { ...now, ...changes } : now));

  return {
    autoplayBlocked: state.isBlocked,
    autoplayMuted: state.isMuted,
    async onCanPlay() {
      if (!autoplay || state.wasTried) return;
      // Set before waiting, because `canplay` can fire again, for instance after seeking.
      change({ wasTried: true });
      if (await plays(media.current)) return change({ isBlocked: false });
      if (!allowMutedRetry || !media.current) return change({ isBlocked: true });
      change({ isMuted: true });
      change({ isBlocked: !(await plays(media.current, { muted: true })) });
    },
    onPlaying: () => change({ isBlocked: false }),
    async retryPlay({ withSound = false } = {}) {
      if (withSound) change({ isMuted: false });
      change({ isBlocked: !(await plays(media.current, withSound ? { muted: false } : {})) });
    },
  };
}

/**
 * Gives false for a missing player and for a refused start. The settings stay on the player either
 * way.
 */
async function plays(media: HTMLMediaElement | null, settings: { muted?: boolean } = {}): Promise<boolean> {
  if (!media) return false;
  Object.assign(media, settings);
  return media.play().then(
    () => true,
    () => false,
  );
}
