import { z } from "zod";

const EMAIL = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;
const MAINLAND_MOBILE = /^1[3-9]\d{9}$/;

export const email = z.string().trim().toLowerCase().max(254).regex(EMAIL);
export const phone = z.string().trim().regex(MAINLAND_MOBILE);

/** What people sign in with: either of them, as the forms send it. Equal ones come out as equal texts. */
export const identifier = z.union([email, phone]);

export const isEmail = (identifier: string) => identifier.includes("@");
