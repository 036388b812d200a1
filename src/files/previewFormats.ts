import { FORMATS } from "./formats/formats.tsx";
import { LocalFilePreviewFormatRegistry } from "./formats/registry.ts";

/**
 * Whatever Norvane can show of files. Upper rooms register what they know how to draw; viewers load with their first
 * file.
 */
export const localFilePreviewRegistry = new LocalFilePreviewFormatRegistry(FORMATS);
