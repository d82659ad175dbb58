import { SideEffectTypeSchema, isReadOnlySideEffect } from '#shared/schemas/toolContract.ts';
import { toolFacts, toolsWhere, type ToolClass } from '#shared/tools/index.ts';

/** Nothing for a value that is no known side effect. */
export function sideEffectToClass(value: unknown): ToolClass | undefined {
  const { data } = SideEffectTypeSchema.safeParse(value);
  if (!data) return undefined;
  return isReadOnlySideEffect(data) ? 'read' : 'write';
}

/** Tools of connections that are called by their bare names before their connection is asked. */
const CONNECTION_TOOLS: readonly (readonly [ToolClass, names: string])[] = [
  [
    'read',
    `tavily_search tavily_extract brave_web_search gmail_search gmail_read gmail_read_thread gmail_find_checked_reply
    gmail_list_labels calendar_list_events calendar_agenda drive_search drive_read_file`,
  ],
  [
    'write',
    'gmail_reply_checked gmail_mark_read gmail_mark_unread gmail_archive gmail_unarchive gmail_unsubscribe',
  ],
];

/** Settles the class of a tool, also of a connection's under its bare name, before its side effects are asked. */
export const SIDE_EFFECT_CLASS_OVERRIDES: ReadonlyMap<string, ToolClass> = new Map([
  ...toolsWhere(() => true).map((name) => [name, toolFacts(name)?.class ?? 'write'] as const),
  ...CONNECTION_TOOLS.flatMap(([toolClass, names]) =>
    names.split(/\s+/).map((name) => [name, toolClass] as const),
  ),
]);

/** Allowed beside every `read` tool while a task may change nothing. */
export const READ_ONLY_MODE_EXTRA_ALLOWED: ReadonlySet<string> = new Set(
  toolsWhere(({ isForReadOnlyWork }) => isForReadOnlyWork),
);
