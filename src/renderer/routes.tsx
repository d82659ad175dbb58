import { matchPath, type RouteObject } from 'react-router';

/**
 * The screens there are. Each loads when it is first opened, and the navigation lists only what leads
 * to one of them.
 */
export const screens: RouteObject[] = [
  { path: '/', lazy: { Component: async () => (await import('./home/HomeScreen.tsx')).HomeScreen } },
];

/** Whether an address, with or without a query, leads to a screen. */
export const hasScreen = (address: string): boolean => {
  const [pathname = ''] = address.split('?');
  return screens.some(({ path }) => path !== undefined && matchPath(path, pathname) !== null);
};
