import type { DesktopApi } from '#bridge/index.ts';

export type { DesktopApi } from '#bridge/index.ts';

declare global {
  interface Window {
    /** Absent where the page is shown without the application, in tests for example. */
    desktopApi?: DesktopApi;
  }
}
