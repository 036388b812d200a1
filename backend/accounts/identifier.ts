import { z } from "zod";

/** What people sign in with: an e-mail address or a mainland mobile number. */
export type Identifier = { email: string } | { phone: string };

const EMAIL = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;
const MAINLAND_MOBILE = /^1[3-9]\d{9}$/;

export const email = z.string().trim().toLowerCase().max(254).regex(EMAIL);
export const phone = z.string().trim().regex(MAINLAND_MOBILE);

/** Either, as the forms send it; equal identifiers come out as equal texts. */
export const identifier = z.union([email, phone]);

export const fieldOf = (text: string): Identifier => (text.includes("@") ? { email: text } : { phone: text });
