export type { HiddenPage } from './hiddenPages.ts';
export { startAppWindows, type AppWindowsOptions, type RunningAppWindows } from './startAppWindows.ts';
