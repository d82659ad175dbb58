import type { ComponentType } from 'react';
import { matchPath, matchRoutes, Outlet, type Params, type RouteObject } from 'react-router';
import { keepLoaded } from '#renderer/ui/lazyPart.tsx';
import type { api } from './procedures/index.ts';
import { useUIStore } from './uiStore.ts';

type Utils = ReturnType<typeof api.useUtils>;

/** The `handle` of a screen's route. */
export interface ScreenHandle {
  /** Asks for what the screen shows first. */
  readAhead: (utils: Utils, screen: { workspaceId: string; params: Params; query: string }) => void;
}

/** What was read ahead is new enough for a screen that otherwise reads everything anew. */
export const READ_AHEAD_MS = 2000;

let registered: readonly RouteObject[] = [];
let gate: ComponentType = Outlet;

/** Tells the frame which screens there are, before it is drawn: they stand above it, so it cannot ask. */
export function registerScreens(screens: readonly RouteObject[]): void {
  registered = screens.map((screen) => {
    const { lazy } = screen;
    if (typeof lazy !== 'object' || !lazy.Component) return screen;
    return { ...screen, lazy: { ...lazy, Component: keepLoaded(lazy.Component) } };
  });
}

export const registeredScreens = (): readonly RouteObject[] => registered;

/** For a screen that the owner is about to open: its data are read while it is drawn, not after. */
export function readScreenAhead(
  utils: Utils,
  { pathname = '', search = '' }: { pathname?: string; search?: string },
): void {
  const { route, params = {} } = matchRoutes([...registered], pathname)?.at(-1) ?? {};
  const workspaceId = useUIStore.getState().activeProjectId;
  (route?.handle as ScreenHandle | undefined)?.readAhead(utils, { workspaceId, params, query: search });
}

/** What may take the whole window in the frame's place. It draws an `Outlet` to let the frame through. */
export function registerGate(component: ComponentType): void {
  gate = component;
}

export const registeredGate = (): ComponentType => gate;

/** The path of the screen that an address, with or without a query, leads to. */
export function screenPathOf(address: string): string | undefined {
  const [pathname = ''] = address.split('?');
  // The set-up of a workflow is a screen of its own, not the workflow with the id "new".
  if (pathname === '/playbooks/new' || address === '/playbooks?new=true') {
    return registered.find(({ path }) => path === '/playbooks/new')?.path;
  }
  return registered.find(({ path }) => path !== undefined && matchPath(path, pathname) !== null)?.path;
}
