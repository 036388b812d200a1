/*
 * Shows the program's name and, once the query has answered, the user's nickname, or the username
 * where that is empty.
 */
import { useQuery } from "@tanstack/react-query";
import { norvane } from "#src/bridge/host.ts";

export default function AppLayout() {
  const { data: user } = useQuery({ queryKey: ["signed-in-user"], queryFn: readSignedInUser });
  return (
    <main className="grid h-full place-content-center text-center">
      <h1 className="text-xl font-semibold">Norvane</h1>
      {user && <p className="text-muted">{user.nickname || user.username}</p>}
    </main>
  );
}

/**
 * Null, because React Query takes undefined for a failure.
 */
const readSignedInUser = async () => (await norvane()?.auth?.get?.())?.userInfo ?? null;
