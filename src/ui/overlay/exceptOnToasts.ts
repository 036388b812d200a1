/** The attribute of the element that holds the toasts. */
export const TOAST_MARK = "data-toast-viewport";

type OutsideEvent = CustomEvent<{ originalEvent: Event }>;

/** Toasts lie above dialogs and popovers: a press on one is no press outside, and closes nothing. */
export function exceptOnToasts<Outside extends OutsideEvent>(onInteractOutside?: (event: Outside) => void) {
  return (event: Outside) => {
    const { target } = event.detail.originalEvent;
    if (target instanceof Element && target.closest(`[${TOAST_MARK}]`)) event.preventDefault();
    else onInteractOutside?.(event);
  };
}
