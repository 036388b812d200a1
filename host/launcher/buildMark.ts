/** In the folder of the built pages, as old as the build's beginning: what changed since is not in them. */
export const BUILD_MARK = ".built";
