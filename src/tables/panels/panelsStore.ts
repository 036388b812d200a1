import { createContext, use } from "react";
import { useStore } from "zustand";
import { createStore, type StoreApi } from "zustand/vanilla";
import type { FieldType } from "#protocol/tables/fieldTypes.ts";

/** Where something was pressed, in the window. */
export interface Point {
  x: number;
  y: number;
}

/** What the form of a field's settings is open for. */
export type FieldSettingsRequest =
  | { operator: "add" }
  | { operator: "edit"; fieldId: string }
  | {
      operator: "insert";
      referenceFieldId: string;
      insertPosition: "before" | "after";
      initialFieldType?: FieldType | undefined;
      initialFieldName?: string | undefined;
    };

interface PanelsState {
  /** What the form was opened for; null while it is closed. */
  request: (FieldSettingsRequest & { at: Point | undefined }) | null;
  isFilterOpen: boolean;
}

/**
 * Opens the settings of fields from wherever in a view they are needed. Each view has one of its own, so that of several
 * tables on the screen only the one in question answers.
 */
export interface FieldSettingsPanelStore extends StoreApi<PanelsState> {
  /** A new field, at the end. */
  openForAdd(at?: Point): void;
  openForEdit(fieldId: string, at?: Point): void;
  /** A new field beside another. */
  openForInsert(
    referenceFieldId: string,
    insertPosition: "before" | "after",
    at?: Point,
    preset?: { fieldType?: FieldType; fieldName?: string },
  ): void;
  close(): void;
  showFilter(isOpen: boolean): void;
}

export function createFieldSettingsPanelStore(): FieldSettingsPanelStore {
  const store = createStore<PanelsState>()(() => ({ request: null, isFilterOpen: false }));
  return {
    ...store,
    openForAdd: (at) => store.setState({ request: { operator: "add", at } }),
    openForEdit: (fieldId, at) => store.setState({ request: { operator: "edit", fieldId, at } }),
    openForInsert: (referenceFieldId, insertPosition, at, { fieldType, fieldName } = {}) =>
      store.setState({
        request: {
          operator: "insert",
          referenceFieldId,
          insertPosition,
          initialFieldType: fieldType,
          initialFieldName: fieldName,
          at,
        },
      }),
    close: () => store.setState({ request: null }),
    showFilter: (isFilterOpen) => store.setState({ isFilterOpen }),
  };
}

export const PanelsContext = createContext<FieldSettingsPanelStore | null>(null);

export function useFieldSettingsPanel(): FieldSettingsPanelStore {
  const store = use(PanelsContext);
  if (!store) throw new Error("there is no PanelsHost above");
  return store;
}

export const usePanels = <Selected>(selector: (state: PanelsState) => Selected): Selected =>
  useStore(useFieldSettingsPanel(), selector);
