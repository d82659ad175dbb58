import { LATER_PAPERS_CHARS, type LaterPapers, papersAfter } from '#main/knowledge/index.ts';
import { programRooms } from '#main/rooms/directory/index.ts';
import type { ToolExecutionContext } from '../registry/toolDefinition.ts';

/** What a turn was told, by its events, which all its calls share: several papers are often opened at once. */
const toldIn = new WeakMap<ToolExecutionContext['trace'], { ids: Set<string>; room: number }>();

/** Those that may have changed what these papers say, for an answer that rests on them. A turn is told each once. */
export function tellLaterPapers(
  paperIds: readonly string[],
  { workspaceId, task, trace }: ToolExecutionContext,
): LaterPapers {
  const access = task.roomScope && programRooms.getProgramRoomAccessSet(workspaceId, task.roomScope);
  const told = toldIn.get(trace) ?? { ids: new Set(trace.flatMap(idsLoaded)), room: LATER_PAPERS_CHARS };
  toldIn.set(trace, told);
  const later = papersAfter(
    workspaceId,
    paperIds,
    ({ id }) =>
      !told.ids.has(id) && (!access || programRooms.programRoomCanReadEntity(access, 'context_file', id)),
    told.room,
  );
  for (const { id, says } of later.papers) {
    told.ids.add(id);
    told.room -= says.length;
  }
  return later;
}

const idsLoaded = (event: ToolExecutionContext['trace'][number]): string[] =>
  event.type === 'context_loaded' ? event.items.flatMap(({ id }) => id ?? []) : [];
