import { create as createStoreHook } from 'zustand/react';
import type { StateCreator, StoreApi } from 'zustand/vanilla';

// Stands in for the library where test files share a page or a process, and with it the stores that belong to the whole window.
export * from 'zustand/vanilla';
export { useStore } from 'zustand/react';

const stores = new Set<Pick<StoreApi<unknown>, 'getInitialState' | 'setState'>>();

function keep(initializer: StateCreator<unknown>) {
  const store = createStoreHook(initializer);
  stores.add(store);
  return store;
}

export const create = ((initializer?: StateCreator<unknown>) =>
  initializer ? keep(initializer) : keep) as typeof createStoreHook;

export function resetStores(): void {
  for (const store of stores) store.setState(store.getInitialState(), true);
}
