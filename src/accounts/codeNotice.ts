/** The message with a verification code. Whatever says that the code was used takes its place. */
export const CODE_NOTICE_ID = "verification-code";
