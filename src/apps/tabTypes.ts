/**
 * Names the two tab types of the apps, shared so that registering and opening a tab use the same
 * string.
 */
export const NIMLETS = "nimlets";
export const LOCAL_APP = "localapp";
