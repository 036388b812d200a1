import { createContext, use } from "react";
import type { SlideImageElement } from "#protocol/slides/model.ts";

/** Where a picture, film or font can be loaded; nothing for what mustn't load by itself, such as other sites. */
export type AssetAddress = (src: string) => string | undefined;

export const STORED_ASSET = "norvane-file://asset/";

/** The address of a picture whose source is its data: that stands for itself. */
export const dataAddress: AssetAddress = (src) => (/^(?:data:image\/|blob:)/i.test(src) ? src : undefined);

export type FormerPicture = Pick<SlideImageElement, "src" | "clip" | "altText">;

/**
 * Stores a picture and answers what an element names. Should the server refuse it, the one in whose place it came is there
 * again.
 */
export type UploadPicture = (file: File, instead?: FormerPicture) => Promise<string>;

/** The way to upload pictures, which the canvas hands to what it draws. */
export const PictureUpload = createContext<UploadPicture | undefined>(undefined);

/** `DeckScope` fills it in for the window, the hidden page for itself. */
export const SlideAssets = createContext<AssetAddress>(dataAddress);

export const useAssetAddress = (src: string | undefined): string | undefined => use(SlideAssets)(src ?? "");
