import { ROOM_FIRST_RUN_PREFIX } from '#shared/schemas/roomObjective.ts';

const BASE_NAME_MAX = 80;
const NAMELESS = 'Run';

/** What a document with a run's output is named after: the task, else the playbook. */
export function runOutputBaseName({
  taskTitle,
  playbookName,
}: {
  taskTitle?: string | null | undefined;
  playbookName?: string | null | undefined;
}): string {
  const title = taskTitle?.trim() || playbookName?.trim() || NAMELESS;
  const task = title.startsWith(ROOM_FIRST_RUN_PREFIX.trim())
    ? title.slice(ROOM_FIRST_RUN_PREFIX.trim().length).trim() || NAMELESS
    : title;
  const [firstLine = ''] = task.split('\n');
  const name = firstLine.trim();
  return name.length > BASE_NAME_MAX ? `${name.slice(0, BASE_NAME_MAX).trimEnd()}…` : name;
}

/** A free name: the base name with the day, then with the run, then with a number. */
export function runOutputDocumentName(
  baseName: string,
  runId: string,
  now: Date,
  isTaken: (name: string) => boolean,
): string {
  const day = now.toLocaleDateString('en-US', { month: 'short', day: 'numeric', year: 'numeric' });
  const dated = `${baseName} — ${day}`;
  if (!isTaken(dated)) return dated;
  const numbered = `${dated} (${runId.slice(0, 8)})`;
  for (let copy = 1; ; copy++) {
    const name = copy === 1 ? numbered : `${numbered} ${copy}`;
    if (!isTaken(name)) return name;
  }
}
