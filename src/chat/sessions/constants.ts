/** Messages that come at once when a session is opened, and with each step upwards. */
export const FIRST_PAGE = 50;
export const OLDER_PAGE = 30;
