import type { AccountUser } from "#protocol/api/auth.ts";
import type { CollabUser } from "#src/realtime/collabProvider.ts";
import { colorFromSeed } from "#src/ui/avatar.tsx";
import { useAuthStore } from "./authStore.ts";
import { useUserProfileCache } from "./userProfileCache.ts";

/** The person at this window, as others see them in what all edit together. */
export function ownCollabUser(): CollabUser {
  const user = useAuthStore.getState().user;
  if (!user) throw new Error("nobody is signed in");
  return collabUserOf(user);
}

/** By the name that they carry in the organisation, which may be another one than that of their account. */
export function collabUserOf({ id, nickname, username, avatar }: AccountUser): CollabUser {
  const nameHere = useUserProfileCache.getState().profiles[id]?.nickname;
  return { id, name: nameHere || nickname || username, color: colorFromSeed(id), avatar, type: "user" };
}
