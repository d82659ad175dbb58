export function rememberedBrowser(userDataDir: string): string;
export function rememberBrowser(userDataDir: string, browserPath: string): void;
