/**
 * Types the three functions that read, store and delete a remembered browser path.
 */
export function rememberedBrowser(userDataDir: string): string;
export function rememberBrowser(userDataDir: string, browserPath: string): void;
export function forgetBrowser(userDataDir: string): void;
