import { eq } from 'drizzle-orm';
import { getDb, programs } from '#main/db/index.ts';
import { PROGRAMS } from '../../definitions/builtInPrograms.ts';

/** In lower case. Those of archived programs stay taken, since they may be restored. */
function takenNamesAndHandles(workspaceId: string) {
  const { id, name, roomHandle } = programs;
  const stored = getDb()
    .select({ id, name, roomHandle })
    .from(programs)
    .where(eq(programs.workspaceId, workspaceId))
    .all();
  const all = [...PROGRAMS, ...stored];
  return {
    names: new Set(all.map((program) => program.name.toLowerCase())),
    handles: new Set(
      all.flatMap((program) => [program.roomHandle, `#${program.id}`]).map((handle) => handle.toLowerCase()),
    ),
  };
}

function firstFree(wanted: string, taken: ReadonlySet<string>, variant: (number: number) => string): string {
  let value = wanted;
  for (let number = 2; taken.has(value.toLowerCase()); number++) value = variant(number);
  return value;
}

/** Nothing is reserved: the answer holds only within the transaction that stores it. */
export function uniqueProgramNameAndHandle(workspaceId: string, name: string, roomHandle: string) {
  const { names, handles } = takenNamesAndHandles(workspaceId);
  return {
    name: firstFree(name, names, (number) => `${name.slice(0, 56)} ${number}`),
    roomHandle: firstFree(
      roomHandle,
      handles,
      (number) => `${roomHandle.slice(0, 22 - `${number}`.length)}-${number}`,
    ),
  };
}
