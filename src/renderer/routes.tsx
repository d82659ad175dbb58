import type { RouteObject } from 'react-router';

/**
 * The screens there are. Each loads when it is first opened, and the navigation lists only what leads
 * to one of them.
 */
export const screens: RouteObject[] = [
  { path: '/', lazy: { Component: async () => (await import('./home/HomeScreen.tsx')).HomeScreen } },
];
