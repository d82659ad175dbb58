import { matchPath, type RouteObject } from 'react-router';

let registered: readonly RouteObject[] = [];

/** Tells the frame which screens there are, before it is drawn: they stand above it, so it cannot ask. */
export function registerScreens(screens: readonly RouteObject[]): void {
  registered = screens;
}

export const registeredScreens = (): readonly RouteObject[] => registered;

/** The path of the screen that an address, with or without a query, leads to. */
export function screenPathOf(address: string): string | undefined {
  const [pathname = ''] = address.split('?');
  return registered.find(({ path }) => path !== undefined && matchPath(path, pathname) !== null)?.path;
}

/** A section leaves this list when it joins those of the settings page. */
const LATER_SETTINGS = /^\/settings\?section=(connections|activity_log|plugins)\b/;

export const hasScreen = (address: string): boolean =>
  screenPathOf(address) !== undefined && !LATER_SETTINGS.test(address);
