export const NIMLETS = "nimlets";
