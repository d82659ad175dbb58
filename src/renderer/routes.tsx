import type { RouteObject } from 'react-router';

/**
 * The screens there are. Each loads when it is first opened, and the navigation lists only what leads
 * to one of them.
 */
export const screens: RouteObject[] = [
  { path: '/', lazy: { Component: async () => (await import('./home/HomeScreen.tsx')).HomeScreen } },
  { path: '/jobs', lazy: { Component: async () => (await import('./runs/jobs/JobsScreen.tsx')).JobsScreen } },
  {
    path: '/jobs/:playbookId/runs?/:runId?',
    lazy: { Component: async () => (await import('./runs/jobs/JobScreen.tsx')).JobScreen },
  },
  {
    path: '/playbooks/run',
    lazy: { Component: async () => (await import('./runs/LegacyRunRedirect.tsx')).LegacyRunRedirect },
  },
  {
    path: '/settings',
    lazy: { Component: async () => (await import('./settings/SettingsScreen.tsx')).SettingsScreen },
  },
];
