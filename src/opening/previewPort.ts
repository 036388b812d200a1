let preview: ((address: string) => boolean) | undefined;

/** The room that shows files says whether it has taken an address of the web. */
export function registerPreview(open: (address: string) => boolean): void {
  preview = open;
}

export const openAsPreview = (address: string): boolean => preview?.(address) ?? false;
