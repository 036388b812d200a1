import { create } from "zustand";
import { delay } from "#src/services/flow.ts";
import { registerStoreReset } from "#src/services/resets.ts";

/** What a Nimlet wants to touch for the first time. */
export interface NimletQuestion {
  nimletName: string;
  kind: "tables" | "automations";
  /** The name of the table or automation. */
  name: string;
  answer(isAllowed: boolean): void;
}

interface NimletState {
  /** The Nimlet whose panel shows, by the workspace. */
  selected: Readonly<Record<string, string | undefined>>;
  /** Workspaces whose panel is open somewhere: their Nimlets work. */
  openPanels: readonly string[];
  question: NimletQuestion | null;
}

export const useNimletStore = create<NimletState>()(() => ({
  selected: {},
  openPanels: [],
  question: null,
}));

registerStoreReset("nimlets", useNimletStore);

export const selectNimlet = (spaceId: string, instanceId: string | undefined): void =>
  useNimletStore.setState(({ selected }) => ({ selected: { ...selected, [spaceId]: instanceId } }));

/** Notes that a space's panel is open, for as long as it shows. */
export function openPanel(spaceId: string): () => void {
  useNimletStore.setState(({ openPanels }) => ({ openPanels: [...openPanels, spaceId] }));
  return () =>
    useNimletStore.setState(({ openPanels }) => ({
      openPanels: openPanels.toSpliced(openPanels.indexOf(spaceId), 1),
    }));
}

/** A press that was meant for the last question answers no other one. */
const PAUSE_MS = 500;

/** Ends also when the question goes with its account. Whoever asks waits until no other question shows. */
export async function askPerson(asked: Omit<NimletQuestion, "answer">): Promise<boolean> {
  const answered = await new Promise<boolean>((resolve) => {
    const question = { ...asked, answer: resolve };
    useNimletStore.setState({ question });
    const end = useNimletStore.subscribe((state) => {
      if (state.question === question) return;
      end();
      resolve(false);
    });
  });
  useNimletStore.setState({ question: null });
  await delay(PAUSE_MS);
  return answered;
}
