import type { ComponentType } from 'react';
import { matchPath, Outlet, type RouteObject } from 'react-router';

let registered: readonly RouteObject[] = [];
let gate: ComponentType = Outlet;

/** Tells the frame which screens there are, before it is drawn: they stand above it, so it cannot ask. */
export function registerScreens(screens: readonly RouteObject[]): void {
  registered = screens;
}

export const registeredScreens = (): readonly RouteObject[] => registered;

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
