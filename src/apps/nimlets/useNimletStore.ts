import { create } from "zustand";
import { registerStoreReset } from "#src/services/resets.ts";

/** What a Nimlet wants to touch for the first time. */
export interface NimletQuestion {
  nimletName: string;
  kind: "tables" | "automations";
  /** Of the table or automation. */
  name: string;
  answer(isAllowed: boolean): void;
}

interface NimletState {
  /** Whose panel shows, by the workspace. */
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

/** For as long as it shows. */
export function openPanel(spaceId: string): () => void {
  useNimletStore.setState(({ openPanels }) => ({ openPanels: [...openPanels, spaceId] }));
  return () =>
    useNimletStore.setState(({ openPanels }) => ({
      openPanels: openPanels.toSpliced(openPanels.indexOf(spaceId), 1),
    }));
}

/** One question at a time: the person would not know what they answer. */
export function askPerson(question: Omit<NimletQuestion, "answer">): Promise<boolean> {
  if (useNimletStore.getState().question) return Promise.resolve(false);
  return new Promise((resolve) => {
    const answer = (isAllowed: boolean) => {
      useNimletStore.setState({ question: null });
      resolve(isAllowed);
    };
    useNimletStore.setState({ question: { ...question, answer } });
  });
}
