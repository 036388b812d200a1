/** How the canvas can be zoomed, by whatever control. */
export const ZOOM_LEVELS = [0.25, 0.5, 0.75, 1, 1.5, 2, 3] as const;
const ZOOM_STEP = 0.1;
const MIN_ZOOM = 0.1;
const MAX_ZOOM = 5;

/**
 * Steps of 0.1 add up inexactly in floating point, so a zoom this close to a limit counts as
 * having reached it.
 */
const NEARLY = 0.0001;

export const canZoomIn = (zoom: number): boolean => zoom < MAX_ZOOM - NEARLY;
export const canZoomOut = (zoom: number): boolean => zoom > MIN_ZOOM + NEARLY;
/**
 * The last step is cut short: 4.95 becomes 5, not 5.05.
 */
export const zoomedIn = (zoom: number): number => Math.min(MAX_ZOOM, zoom + ZOOM_STEP);
export const zoomedOut = (zoom: number): number => Math.max(MIN_ZOOM, zoom - ZOOM_STEP);
export const isZoomedTo = (zoom: number, level: number): boolean => Math.abs(zoom - level) < 0.001;
