import { setImmediate as nextTurn } from 'node:timers/promises';

const areas = [
  () => import('#main/db/index.ts'),
  () => import('#main/connections/index.ts'),
  () => import('#main/files/index.ts'),
  () => import('#main/knowledge/index.ts'),
  () => import('#main/tools/index.ts'),
  () => import('#main/documents/index.ts'),
  () => import('#main/runtime/index.ts'),
  () => import('#main/engine/index.ts'),
  () => import('#main/authoring/index.ts'),
  () => import('#main/rooms/index.ts'),
  () => import('#main/programs/inbox/index.ts'),
  () => import('#main/programs/rfp/index.ts'),
  () => import('#main/router/index.ts'),
];

/**
 * Loads what the rest of the start needs, from the lowest area up. Node loads in one go whatever a module names, and
 * the window's browser, which is starting meanwhile, would wait for all of it.
 */
export async function loadInTurns(): Promise<void> {
  for (const load of areas) {
    await load();
    await nextTurn();
  }
}
