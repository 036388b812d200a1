import type { CollabUser } from "#src/realtime/collabProvider.ts";
import { colorFromSeed } from "#src/ui/avatar.tsx";
import { useAuthStore } from "./authStore.ts";

/** The person at this window, as others see them in what all edit together. */
export function ownCollabUser(): CollabUser {
  const user = useAuthStore.getState().user;
  if (!user) throw new Error("nobody is signed in");
  const { id, nickname, username, avatar } = user;
  return { id, name: nickname || username, color: colorFromSeed(id), avatar, type: "user" };
}
