export { BrowserStartError } from './browserStartError.ts';
export type { HiddenPage } from './hiddenPages.ts';
export { PageLoadError } from './openAppWindow.ts';
export { startAppWindows, type AppWindowsOptions, type RunningAppWindows } from './startAppWindows.ts';
